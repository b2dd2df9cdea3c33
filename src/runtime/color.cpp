#include "runtime/color.h"

#include <algorithm>

namespace runtime {

Rgb mix(Rgb from, Rgb to, double share) {
  share = share > 0 ? std::min(share, 1.0) : 0;
  Rgb mixed = 0;
  for (int shift : {16, 8, 0}) {
    const int start = (from >> shift) & 255, end = (to >> shift) & 255;
    mixed |= static_cast<Rgb>(start + (end - start) * share) << shift;
  }
  return mixed;
}

}  // namespace runtime
