#pragma once

namespace karst::nimba {

// Needed on each thread while it calls BLAS or LAPACK, or a solver that stands on them.
//
// Keeps their work on the calling thread: OpenMP's threads would change the last digits of results, and a
// forked process waits for them forever. Claims the library's working memory, too: it allocates that when it
// first needs some, and tries again without end if there is none. Throws std::bad_alloc instead.
class AlgebraScope {
 public:
  AlgebraScope();
  ~AlgebraScope();
  AlgebraScope(const AlgebraScope&) = delete;
  AlgebraScope& operator=(const AlgebraScope&) = delete;

 private:
  int threads_ = 1;  // of the caller's own parallel regions
};

}  // namespace karst::nimba
