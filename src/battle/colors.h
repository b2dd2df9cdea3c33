// Pure colours for anything that must stand out
#pragma once

#include "runtime/color.h"

namespace battle {

inline constexpr runtime::Rgb white = 0xFFFFFF, red = 0xFF0000, green = 0x00FF00, yellow = 0xFFFF00;

}  // namespace battle
