#include "platform/main_funnel.h"

namespace platform {

std::string MainFunnelStages::name(int position) {
  if (position == 0) return APPMAIN;
  if (position == 1) return INIT;
  if (position == 2) return INIT_DONE;

  // The other stages are numbered, such as "TUTFD_1" to "TUTFD_15".
  struct Group {
    const char* prefix;
    int count;
  };
  static constexpr Group groups[] = {{TUTORIAL_FIRSTDUEL_PREFIX, FIRST_DUEL_STAGES},
                                     {TUTORIAL_COMPLEX_PREFIX, COMPLEX_STAGES},
                                     {LEAGUE_PREFIX, LEAGUES}};
  int positionInGroup = position - 3;  // without the three stages above
  for (const Group& group : groups) {
    const bool isInGroup = positionInGroup < group.count;
    if (isInGroup) return group.prefix + std::to_string(positionInGroup + 1);
    positionInGroup -= group.count;  // continues with the next group
  }
  return "";
}

void MainFunnel::NewStage(const std::string& id) {
  const double now = clock_.milliseconds();
  const bool isFirstCall = lastReportTime_ < 0;
  if (isFirstCall) lastReportTime_ = now;

  const int nextStage = options_.main_funnel_stage + 1;  // the last reported stage is stored on the device
  const bool exists = nextStage >= 0 && nextStage < MainFunnelStages::count;
  if (!exists) return;
  const bool isNext = id == MainFunnelStages::name(nextStage);
  if (!isNext) return;

  options_.main_funnel_stage = nextStage;
  const double duration = now - lastReportTime_;
  track_.FunnelEvent(id, static_cast<std::int32_t>(duration));
  lastReportTime_ = now;
}

}  // namespace platform
