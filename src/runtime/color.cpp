/*
 * Blends two packed colours channel by channel, with the share limited to 0 to 1.
 */
#include "runtime/color.h"

#include <algorithm>

namespace runtime {

Rgb mix(Rgb from, Rgb to, double share) {
  const bool isPositive = share > 0;  // false for NaN, too
  share = isPositive ? std::min(share, 1.0) : 0;

  Rgb mixed = 0;
  for (const int shift : {16, 8, 0}) {  // red, green, blue
    const int start = (from >> shift) & 255;
    const int end = (to >> shift) & 255;
    const double channel = start + (end - start) * share;
    // The cast rounds down: halfway from 0 to 255 is 127.5, stored as 127.
    mixed |= static_cast<Rgb>(channel) << shift;
  }
  return mixed;
}

}  // namespace runtime
