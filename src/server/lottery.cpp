#include "server/lottery.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Cards for this prize that the player doesn't own
static std::vector<std::string> cardsFor(const Player& player, const std::string& prize) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  std::vector<std::string> cards;
  const auto addFusedUnits = [&](std::uint32_t tier) {
    for (const std::string& card : items.cards_by_tier.at(tier).units) {
      const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
      // Higher subtiers are made by a second fusion.
      const bool isFusedOnce = kind->fused && kind->subtier <= lobby::CardSubtierType::SUBTIER_FUSE1;
      if (isFusedOnce && !player.ownsCard(card)) cards.push_back(card);
    }
  };
  if (prize == "fused_unit_reachable") {
    const std::uint32_t highestTier = player.league() + 1;  // leagues count from 0, tiers from 1
    for (std::uint32_t tier = 1; tier <= highestTier; ++tier) addFusedUnits(tier);
  }
  if (prize == "fused_unit_top") addFusedUnits(lobby::CardTierType::TIER5);
  if (prize == "conquest_card") {
    for (const std::string& card : items.cards_by_tier[0].units) {  // those without a tier
      if (!player.ownsCard(card)) cards.push_back(card);
    }
  }
  if (prize == "black_card") {
    for (const std::string& card : items.special_cards) {
      if (!player.hasBlack(card)) cards.push_back(card);
    }
  }
  return cards;
}

using LotterySlots = std::vector<std::pair<std::string, Record>>;  // names and values of prizes

// Draws the prizes, one of which the next spin wins.
static Record drawSlots(Game& game, Player& player) {
  const auto shuffle = [&](LotterySlots& slots) {
    for (std::size_t i = slots.size(); i > 1; --i) std::swap(slots[i - 1], slots[game.randomBelow(i)]);
  };
  LotterySlots cardSlots, amountSlots;
  for (const auto& [prize, entry] : game.rules.value("rules.lottery.prizes").items()) {
    if (const Record& amount = member(entry, "amount"); !amount.is_null()) {
      amountSlots.emplace_back(prize, amount);
      continue;
    }
    std::vector<std::string> cards = cardsFor(player, prize);
    const auto isOffered = [&](const std::string& card) {
      return std::ranges::any_of(cardSlots, [&](const auto& slot) { return slot.second == card; });
    };
    std::erase_if(cards, isOffered);
    if (!cards.empty()) cardSlots.emplace_back(prize, cards[game.randomBelow(cards.size())]);
  }

  // Random other prizes fill the remaining slots. Rules checks that there are enough of them.
  shuffle(amountSlots);
  amountSlots.resize(lotterySlotCount - std::min(lotterySlotCount, cardSlots.size()));

  LotterySlots slots = std::move(cardSlots);
  slots.insert(slots.end(), amountSlots.begin(), amountSlots.end());
  shuffle(slots);
  Record record = Record::object();
  for (const auto& [prize, value] : slots) record[prize] = value;
  player.record["lottery_slots"] = record;
  return record;
}

static bool ownsPrize(const Player& player, const std::string& prize, const Record& value) {
  if (!value.is_string()) return false;  // not a card
  return prize == "black_card" ? player.hasBlack(toText(value)) : player.ownsCard(toText(value));
}

// Prizes stay the same until the next spin. Otherwise players could request new ones until they like them.
// Only cards that the player has got in the meantime are replaced.
Record prepareLotterySlots(Game& game, Player& player) {
  const Record& prizes = game.rules.value("rules.lottery.prizes");
  const Record slots = member(player.record, "lottery_slots");
  if (slots.size() != lotterySlotCount) return drawSlots(game, player);
  const auto isOffered = [&](const std::string& card) {
    return std::ranges::any_of(slots, [&](const Record& value) { return value == card; });
  };
  Record updatedSlots = Record::object();
  for (const auto& [prize, value] : slots.items()) {
    if (!prizes.contains(prize)) return drawSlots(game, player);  // the rules have changed
    if (!ownsPrize(player, prize, value)) {
      updatedSlots[prize] = value;
      continue;
    }
    std::vector<std::string> otherCards = cardsFor(player, prize);
    std::erase_if(otherCards, isOffered);
    if (otherCards.empty()) return drawSlots(game, player);
    updatedSlots[prize] = otherCards[game.randomBelow(otherCards.size())];
  }
  player.record["lottery_slots"] = updatedSlots;
  return updatedSlots;
}

static void giveCardPrize(Game& game, Player& player, const std::string& prize, const std::string& card,
                          Record& answer) {
  if (prize == "black_card") {
    player.blacken(card, answer);
  } else if (player.ownsCard(card)) {
    return;  // the player has got it since the prizes were drawn
  } else {
    player.user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
  }
  game.chat.publishNews(player, lobby::ChatMessage::TYPE_LOTTERYBIGWIN, {card});
}

static void giveAmountPrize(Player& player, const std::string& prize, std::uint32_t amount) {
  // A prize begins with the name of its resource, which may be singular: "coins_big" or "rune".
  const std::string resourcePrefix = prize.substr(0, prize.find('_'));
  for (const lobby::Resource& resource : lobby::resources) {
    if (resource.name.starts_with(resourcePrefix)) player.gain(resource.name, amount);
  }
  // These aren't resources, but have fields of their own.
  static constexpr std::pair<std::string_view, const char*> fields[] = {{"tickets", UserKey::LOTTERY_TICKETS},
                                                                        {"expts", UserKey::EXPTS_EXTRA}};
  for (const auto& [name, field] : fields) {
    if (prize.starts_with(name)) increase(player.user()[field], amount);
  }
}

// Draws a prize. The rules set the chance of each as a weight.
static std::string drawPrize(Game& game, const Record& slots) {
  const auto weightOf = [&](const std::string& prize) {
    return game.rules.number("rules.lottery.prizes." + prize + ".chance");
  };
  std::uint32_t totalWeight = 0;
  for (const auto& [prize, value] : slots.items()) totalWeight += weightOf(prize);
  std::uint32_t roll = game.randomBelow(totalWeight);
  auto slot = slots.items().begin();
  while (roll >= weightOf(slot.key())) {
    roll -= weightOf(slot.key());
    ++slot;
  }
  return slot.key();
}

Record spinLottery(Game& game, Player& player) {
  const std::uint32_t price = game.rules.variables.LOTTERY_SPIN_PRICE;
  const Record slots = member(player.record, "lottery_slots");
  rejectUnless(slots.size() == lotterySlotCount, "the player hasn't seen the prizes yet");
  Record& tickets = player.user()[UserKey::LOTTERY_TICKETS];
  rejectUnless(toUnsigned(tickets) >= price, "not enough tickets");
  tickets = toUnsigned(tickets) - price;
  player.spent[lobby::ResourceType::LOTTERYTICKETS] += price;

  const std::string prize = drawPrize(game, slots);
  const Record& value = slots[prize];
  const bool isCard = value.is_string();
  Record answer{{"prize_type", prize}, {"prize_value", value}, {"gain", isCard ? 1u : toUnsigned(value)}};
  if (isCard) {
    giveCardPrize(game, player, prize, toText(value), answer);
  } else {
    giveAmountPrize(player, prize, toUnsigned(value));
  }
  answer["tickets"] = player.user()[UserKey::LOTTERY_TICKETS];
  answer["slots"] = drawSlots(game, player);
  for (const lobby::Resource& resource : lobby::resources) {
    answer[resource.total_key] = player.total(resource.name);
  }
  return answer;
}

}  // namespace server
