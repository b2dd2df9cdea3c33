#include "server/operations.h"

#include <nlohmann/json.hpp>

#include "lobby/data/enums.h"

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// What he can't have any more comes in emeralds.
static Record collectDailyBonus(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const Record slot = member(player.session(), "dailybonus_slot");
  demand(!slot.is_null(), "no bonus today");
  player.session().erase("dailybonus_slot");
  player.record["bonuses"] = toUnsigned(slot) + 1;
  const auto& [kind, amount] = game.rules.variables.dailybonus_tab.at(toUnsigned(slot));
  if (kind == "SOFTCURRENCY") {
    return {{"softcurrency_gain", amount}, {"softcurrency", player.gain("softcurrency", amount)}};
  }
  if (kind == "LOYALTY_CARD_SHARDS") {
    for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
      const auto* unit = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
      if (unit->subtier != lobby::CardSubtierType::SUBTIER_LOYALTY || player.ownsCard(card)) continue;
      if (player.giveShards(card, amount)) {
        game.chat.tell(player, lobby::ChatMessage::TYPE_SHARDCARD, {card});
      }
      return {{"card_id", card}, {"shards_gain", amount}};
    }
  }
  return {{"hardcurrency_gain", amount}, {"hardcurrency", player.gain("hardcurrency", amount)}};
}

static Record collectQuest(const Request& request) { return request.player().collect(toText(request["id"])); }

static constexpr OperationRow eventRows[] = {
    {"misc: consume_quest_reward", collectQuest},
    {"misc: collect_dailybonus", collectDailyBonus},
};
const std::span<const OperationRow> eventOperations = eventRows;

}  // namespace server
