// Selects the icon to show in a symbol that contains the icons of all military ranks.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

inline void fillupRankIcon(Symbol& stack, std::uint32_t rank) {
  for (int i = 0; i < stack.numChildren(); ++i) {
    stack.childAt(i).visible = i == static_cast<int>(rank);
  }
}

}  // namespace lobby
