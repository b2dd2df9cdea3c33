// The tutorial's lessons. A player who has completed or skipped one owns an item with its id.
#pragma once

#include <string_view>

namespace lobby {

struct TutorialStages {
  static constexpr char STAGE_FIRST_DUEL[] = "tut_fd", STAGE_BUILD_MINE[] = "tut_goldmine",
                        STAGE_COMPLEX[] = "tut_complex";
  struct Stage {
    const char* id;
    int steps;  // number of steps; each one has its own reward
  };
  static constexpr Stage ALL_STAGES[] = {{STAGE_FIRST_DUEL, 15}, {STAGE_BUILD_MINE, 8}, {STAGE_COMPLEX, 46}};

  static constexpr const Stage* find(std::string_view id) {  // null if unknown
    for (const Stage& stage : ALL_STAGES) {
      if (stage.id == id) return &stage;
    }
    return nullptr;
  }
};

}  // namespace lobby
