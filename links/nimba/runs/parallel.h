#pragma once

#include <functional>

namespace karst::nimba {

// Calls `work` once for every number below `count`, on up to so many threads. Thread 0 is the caller's. What
// the work throws comes out at the end.
//
// The threads live as long as the call. Those of OpenMP wait for more with busy loops, which takes the cores
// from others where there is much to do between two calls.
void inParallel(int count, int threads, const std::function<void(int number, int thread)>& work);

}  // namespace karst::nimba
