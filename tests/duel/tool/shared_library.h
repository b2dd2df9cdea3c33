// For tests, which define APPLICATION_FOLDER.
#pragma once

#include "scenario.h"

namespace duel {

// Read once for the whole program
inline const Library& library() {
  static const Library shared(APPLICATION_FOLDER);
  return shared;
}

}  // namespace duel
