#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/tutorial_stages.h"

using runtime::Record, runtime::toInteger, runtime::toText;

namespace server {

// Pays the player for a lesson. Two devices of the player may both report it; only the first is paid.
static Record finalizeTutorial(const Request& request) {
  Player& player = request.player();
  const auto* lesson = lobby::TutorialStages::find(toText(request["sku_id"]));
  rejectUnless(lesson, "no such stage");
  const bool isPaid = player.amountOf(lesson->id) > 0;
  if (isPaid) return {{"softcurrency", player.total("softcurrency")}, {"softcurrency_gain", 0}};
  player.addItem(lesson->id);  // marks it as paid

  const int steps = std::clamp(toInteger(request["steps_done"]), -1, lesson->steps);  // -1 if it was skipped
  const int rewardedSteps = steps + 1;  // the end of a lesson is rewarded like another step
  const int reward = rewardedSteps * request.game.rules.variables.TUTORIAL_STEP_REWARD;
  const auto coins = static_cast<std::uint32_t>(reward);
  return {{"softcurrency", player.gain("softcurrency", coins)}, {"softcurrency_gain", coins}};
}

static constexpr OperationRow lessonRows[] = {
    {"misc: finalize_tutorial", finalizeTutorial},
};
const std::span<const OperationRow> lessonOperations = lessonRows;

}  // namespace server
