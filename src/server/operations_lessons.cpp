#include "server/operations.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "lobby/rules/tutorial_stages.h"

using runtime::Record, runtime::toInteger, runtime::toText;

namespace server {

static Record finalizeTutorial(const Request& request) {
  using Stages = lobby::TutorialStages;
  static const std::map<std::string, int> steps = {
      {Stages::STAGE_FIRST_DUEL, 15}, {Stages::STAGE_BUILD_MINE, 8}, {Stages::STAGE_COMPLEX, 46}};
  Player& player = request.player();
  const auto stage = steps.find(toText(request["sku_id"]));
  demand(stage != steps.end() && player.itemNumber(stage->first) == 0, "no such stage to finish");
  player.give(stage->first);
  const int done = std::clamp(toInteger(request["steps_done"]), -1, stage->second);  // -1: it was skipped
  const int reward = (done + 1) * request.game.rules.variables.TUTORIAL_STEP_REWARD;
  return {{"softcurrency", player.gain("softcurrency", static_cast<std::uint32_t>(reward))}};
}

static constexpr OperationRow lessonRows[] = {
    {"misc: finalize_tutorial", finalizeTutorial},
};
const std::span<const OperationRow> lessonOperations = lessonRows;

}  // namespace server
