#pragma once

#include <cstdint>
#include <span>

namespace karst {

// Next number in (0, 1) of a Lehmer generator; the state stays in 1..2147483646 (a state of 0 stays 0 and
// gives 0).
double uniformRandom(std::int32_t& state);

// A number in (0, 1) that depends on the digits of x after the point alone, so that models can feed it back.
double randomFrom(double x);

// Fills `out` with n points of d coordinates each, point after point: stratified uniform samples in (0, 1).
void fillStratified(int n, int d, std::span<double> out, std::int32_t& state);

}  // namespace karst
