#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/tutorial_stages.h"

using runtime::Record, runtime::toInteger, runtime::toText;

namespace server {

// Two devices of the player may both report a lesson; only the first is paid.
static Record finalizeTutorial(const Request& request) {
  Player& player = request.player();
  const auto* stage = lobby::TutorialStages::find(toText(request["sku_id"]));
  rejectUnless(stage, "no such stage");
  const bool isPaid = player.amountOf(stage->id) > 0;
  if (isPaid) return {{"softcurrency", player.total("softcurrency")}, {"softcurrency_gain", 0}};
  player.addItem(stage->id);
  const int steps = std::clamp(toInteger(request["steps_done"]), -1, stage->steps);  // -1 if it was skipped
  // The end of a lesson is rewarded like another step.
  const int reward = (steps + 1) * request.game.rules.variables.TUTORIAL_STEP_REWARD;
  const auto coins = static_cast<std::uint32_t>(reward);
  return {{"softcurrency", player.gain("softcurrency", coins)}, {"softcurrency_gain", coins}};
}

static constexpr OperationRow lessonRows[] = {
    {"misc: finalize_tutorial", finalizeTutorial},
};
const std::span<const OperationRow> lessonOperations = lessonRows;

}  // namespace server
