#pragma once

namespace karst {

// Part of x before the point, toward zero; a value within some 14 digits of the next whole number is that
// number.
double wholePart(double x);
// Largest whole number not above x, with the same tolerance: @INT.
double wholeBelow(double x);

// x to n decimal digits (n within -14..14, below 0 tens and hundreds): half away from zero, away from it,
// toward it.
double roundToDecimals(double x, double n);
double roundAwayFromZero(double x, double n);
double roundTowardZero(double x, double n);

// x - y * floor(x / y), with the sign of y; y is not 0.
double modulo(double x, double y);
// i counted round and round from 1 to n.
double wrapped(double i, double n);

// Nearest, next higher and next lower whole number, held within the engine's integers of +-2147483640.
double nearestInteger(double x);
double integerAbove(double x);
double integerBelow(double x);

}  // namespace karst
