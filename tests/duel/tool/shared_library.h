#pragma once

#include "scenario.h"
#include "tests/folders.h"

namespace duel {

// Loaded once for the whole program
inline const Library& library() {
  static const Library shared(applicationFolder());
  return shared;
}

}  // namespace duel
