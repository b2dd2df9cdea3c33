#include "platform/main_funnel.h"

#include <algorithm>

namespace platform {

std::string MainFunnelStages::name(int position) {
  struct Run {
    const char* prefix;
    int count;  // number of stages; 0 for a single one without a number
  };
  static constexpr Run runs[] = {{APPMAIN, 0},
                                 {INIT, 0},
                                 {INIT_DONE, 0},
                                 {TUTORIAL_FIRSTDUEL_PREFIX, FIRST_DUEL_STAGES},
                                 {TUTORIAL_COMPLEX_PREFIX, COMPLEX_STAGES},
                                 {LEAGUE_PREFIX, LEAGUES}};
  int positionInRun = position;
  for (const Run& run : runs) {
    const int length = std::max(run.count, 1);
    if (positionInRun < length) {
      const bool isNumbered = run.count > 0;
      return run.prefix + (isNumbered ? std::to_string(positionInRun + 1) : "");
    }
    positionInRun -= length;
  }
  return "";
}

void MainFunnel::NewStage(const std::string& id) {
  const double now = clock_.milliseconds();
  const bool isFirstCall = lastReportTime_ < 0;
  if (isFirstCall) lastReportTime_ = now;

  const int nextStage = options_.main_funnel_stage + 1;
  const bool exists = nextStage >= 0 && nextStage < MainFunnelStages::count;
  if (!exists || id != MainFunnelStages::name(nextStage)) return;
  options_.main_funnel_stage = nextStage;
  track_.FunnelEvent(id, static_cast<std::int32_t>(now - lastReportTime_));
  lastReportTime_ = now;
}

}  // namespace platform
