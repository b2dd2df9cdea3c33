// Reports the first steps of a new player to analytics. Each step is reported once per device, and only after
// the previous one.
#pragma once

#include <string>

#include "platform/options_manager.h"
#include "platform/track.h"
#include "runtime/clock.h"

namespace platform {

struct MainFunnelStages {
  static constexpr char APPMAIN[] = "APPMAIN", INIT[] = "INIT", INIT_DONE[] = "INIT_DONE";
  // The names of a tutorial's stages consist of this prefix and a number from 1.
  static constexpr char TUTORIAL_FIRSTDUEL_PREFIX[] = "TUTFD_", TUTORIAL_COMPLEX_PREFIX[] = "TUTCX_";
  static constexpr int FIRST_DUEL_STAGES = 15, COMPLEX_STAGES = 58;
  // The names of the stages for leagues above the first consist of this prefix and a number.
  static constexpr char LEAGUE_PREFIX[] = "LG_";
  static constexpr int LEAGUES = 4;

  static constexpr int count = 3 + FIRST_DUEL_STAGES + COMPLEX_STAGES + LEAGUES;
  static std::string name(int position);  // of the stage at this position, from 0; "" after the last stage
};

class MainFunnel {
 public:
  MainFunnel(Track& track, OptionsManager& options, const runtime::Clock& clock)
      : track_(track), options_(options), clock_(clock) {}

  // Called when the player reaches a stage. Reports it if it follows the last reported one, otherwise ignores
  // it.
  void NewStage(const std::string& id);

 private:
  Track& track_;
  OptionsManager& options_;
  const runtime::Clock& clock_;
  double lastReportTime_ = -1;  // in milliseconds; -1 before the first call of `NewStage`
};

}  // namespace platform
