#pragma once

#include "scenario.h"

namespace duel {

// Read once for all tests of this program
inline const Library& library() {
  static const Library shared(APPLICATION_FOLDER);
  return shared;
}

}  // namespace duel
