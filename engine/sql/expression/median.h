#pragma once

#include <cstdint>
#include <span>

#include "engine/base/function_ref.h"

namespace nx {

// The middle one of some numbers, or the mean of the two in the middle. There is at least one.

// For a few. Changes their order.
double MedianOf(std::span<double> numbers);

// Hands all numbers out, piece by piece.
using NumberPieces = FunctionRef<void(FunctionRef<void(std::span<const double>)>)>;
// For any count. Goes through them a few times, takes little memory and minds the deadline.
double MedianOf(uint64_t count, NumberPieces pieces);

}  // namespace nx
