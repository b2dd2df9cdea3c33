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
  demand(stage, "no such stage");
  if (player.itemNumber(stage->id) > 0)
    return {{"softcurrency", player.total("softcurrency")}, {"softcurrency_gain", 0}};
  player.give(stage->id);
  const int done = std::clamp(toInteger(request["steps_done"]), -1, stage->steps);  // -1 if it was skipped
  const auto reward =
      static_cast<std::uint32_t>((done + 1) * request.game.rules.variables.TUTORIAL_STEP_REWARD);
  return {{"softcurrency", player.gain("softcurrency", reward)}, {"softcurrency_gain", reward}};
}

static constexpr OperationRow lessonRows[] = {
    {"misc: finalize_tutorial", finalizeTutorial},
};
const std::span<const OperationRow> lessonOperations = lessonRows;

}  // namespace server
