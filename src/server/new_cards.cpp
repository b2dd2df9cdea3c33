#include "server/new_cards.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/user_keys.h"
#include "server/game.h"

using lobby::ItemKey, lobby::UserKey;

namespace server {

std::vector<std::string> drawBooster(Game& game, const std::string& booster) {
  const auto& [cardCount, possibleCards] = game.rules.variables.boosters.at(booster);
  std::vector<std::string> cards;
  while (cards.size() < cardCount) {
    const std::size_t drawn = game.randomBelow(possibleCards.size());
    cards.push_back(possibleCards.at(drawn));
  }
  return cards;
}

bool giveShards(Game& game, Player& player, const std::string& card, std::uint32_t amount) {
  const std::string shards = lobby::AllItemsDatabase::ExtractShardId(card);
  player.addItem(shards, amount);
  const bool isComplete = player.amountOf(shards) >= game.rules.variables.CONQUEST_CARD_SHARDS_REQUIRED;
  if (!isComplete) return false;

  // The skill of such a card is unlocked from the beginning.
  player.user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
  game.chat.publishNews(player, lobby::ChatMessage::TYPE_SHARDCARD, {card});
  return true;
}

}  // namespace server
