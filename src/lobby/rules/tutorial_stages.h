// The lessons. Who has passed one, or skipped it, owns an item of this name.
#pragma once

namespace lobby {

struct TutorialStages {
  static constexpr char STAGE_FIRST_DUEL[] = "tut_fd", STAGE_BUILD_MINE[] = "tut_goldmine",
                        STAGE_COMPLEX[] = "tut_complex";
  static constexpr const char* ALL_STAGES[] = {STAGE_FIRST_DUEL, STAGE_BUILD_MINE, STAGE_COMPLEX};
};

}  // namespace lobby
