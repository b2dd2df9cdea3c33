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
  for (const Run& run : runs) {
    if (position < std::max(run.count, 1))
      return run.prefix + (run.count ? std::to_string(position + 1) : "");
    position -= std::max(run.count, 1);
  }
  return "";
}

void MainFunnel::NewStage(const std::string& id) {
  const double now = clock_.milliseconds();
  if (lastReportTime_ < 0) lastReportTime_ = now;
  const int next = options_.main_funnel_stage + 1;
  if (next < 0 || next >= MainFunnelStages::count || id != MainFunnelStages::name(next)) return;
  options_.main_funnel_stage = next;
  track_.FunnelEvent(id, static_cast<std::int32_t>(now - lastReportTime_));
  lastReportTime_ = now;
}

}  // namespace platform
