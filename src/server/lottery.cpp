#include "server/lottery.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "server/counters.h"

using lobby::ItemKey, lobby::ResourceType, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// The rules list the possible prizes. Some are an amount of a resource, such as "coins_big". The others are a
// card that the player doesn't own.

// Adds the tier's units that are made by a fusion and that the player doesn't own.
static void addMissingFusedUnits(const Player& player, std::uint32_t tier, std::vector<std::string>& cards) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  for (const std::string& card : items.cards_by_tier.at(tier).units) {
    const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
    // Higher subtiers are made by a second fusion.
    const bool isFusedOnce = kind->fused && kind->subtier <= lobby::CardSubtierType::SUBTIER_FUSE1;
    if (isFusedOnce && !player.ownsCard(card)) cards.push_back(card);
  }
}

// Returns the cards that the player can win as this prize.
static std::vector<std::string> cardsFor(const Player& player, const std::string& prize) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  std::vector<std::string> cards;
  if (prize == "fused_unit_reachable") {
    const std::uint32_t highestTier = lobby::highestTierIn(player.league());
    for (std::uint32_t tier = 1; tier <= highestTier; ++tier) addMissingFusedUnits(player, tier, cards);
  }
  if (prize == "fused_unit_top") addMissingFusedUnits(player, lobby::CardTierType::TIER5, cards);
  if (prize == "conquest_card") cards = player.missingTierlessUnits();  // conquest cards have no tier
  if (prize == "black_card") {
    for (const std::string& card : items.special_cards) {
      if (!player.hasBlack(card)) cards.push_back(card);
    }
  }
  return cards;
}

// Names of prizes, each with its amount or card
using LotterySlots = std::vector<std::pair<std::string, Record>>;

// Whether the card is one of the prizes already
static bool isOffered(const LotterySlots& slots, const std::string& card) {
  for (const auto& [prize, value] : slots) {
    if (value == card) return true;
  }
  return false;
}

// Draws a card for each prize that is a card. Skips a prize if the player can't win another card as this one.
static LotterySlots drawCardSlots(Game& game, const Player& player) {
  LotterySlots slots;
  for (const auto& [prize, rule] : game.rules.value("rules.lottery.prizes").items()) {
    const bool isCard = member(rule, "amount").is_null();
    if (!isCard) continue;
    std::vector<std::string> cards = cardsFor(player, prize);
    std::erase_if(cards, [&](const std::string& card) { return isOffered(slots, card); });
    if (cards.empty()) continue;
    const std::string& card = cards[game.randomBelow(cards.size())];
    slots.emplace_back(prize, card);
  }
  return slots;
}

// Returns all prizes that are an amount.
static LotterySlots allAmountSlots(const Game& game) {
  LotterySlots slots;
  for (const auto& [prize, rule] : game.rules.value("rules.lottery.prizes").items()) {
    const Record& amount = member(rule, "amount");
    if (!amount.is_null()) slots.emplace_back(prize, amount);
  }
  return slots;
}

static void shuffleSlots(Game& game, LotterySlots& slots) {
  for (std::size_t end = slots.size(); end > 1; --end) {
    const std::size_t drawn = game.randomBelow(end);
    std::swap(slots[end - 1], slots[drawn]);
  }
}

// Draws the twelve prizes that the player sees before the next spin, which wins one of them.
static Record drawSlots(Game& game, Player& player) {
  LotterySlots slots = drawCardSlots(game, player);

  // Random amounts fill the remaining slots. Rules checks that there are enough of them.
  LotterySlots amountSlots = allAmountSlots(game);
  shuffleSlots(game, amountSlots);
  const std::size_t remaining = lotterySlotCount - std::min(lotterySlotCount, slots.size());
  amountSlots.resize(remaining);
  slots.insert(slots.end(), amountSlots.begin(), amountSlots.end());
  shuffleSlots(game, slots);

  Record record = Record::object();
  for (const auto& [prize, value] : slots) record[prize] = value;
  player.record["lottery_slots"] = record;
  return record;
}

// Whether the prize is a card that the player owns. `value` is the card's id, or the amount of another prize.
static bool ownsPrize(const Player& player, const std::string& prize, const Record& value) {
  const bool isCard = value.is_string();
  if (!isCard) return false;
  const std::string card = toText(value);
  if (prize == "black_card") return player.hasBlack(card);
  return player.ownsCard(card);
}

// Returns the prizes for the next spin. They stay the same until then: otherwise players could request new
// ones until they like them. Only cards that the player has got since they were drawn are replaced.
Record prepareLotterySlots(Game& game, Player& player) {
  const Record& prizes = game.rules.value("rules.lottery.prizes");
  const Record slots = member(player.record, "lottery_slots");  // prizes with their amount or card
  const bool areDrawn = slots.size() == lotterySlotCount;
  if (!areDrawn) return drawSlots(game, player);

  Record updatedSlots = Record::object();
  // Whether the card is among the previous prizes, or has just replaced one of them
  const auto isTaken = [&](const std::string& card) {
    const auto isThisCard = [&](const Record& value) { return value == card; };
    return std::ranges::any_of(slots, isThisCard) || std::ranges::any_of(updatedSlots, isThisCard);
  };
  for (const auto& [prize, value] : slots.items()) {
    const bool isInRules = prizes.contains(prize);
    if (!isInRules) return drawSlots(game, player);  // the rules have changed since
    const bool canStay = !ownsPrize(player, prize, value);
    if (canStay) {
      updatedSlots[prize] = value;
      continue;
    }

    // Replaces the card by another one that the player lacks.
    std::vector<std::string> otherCards = cardsFor(player, prize);
    std::erase_if(otherCards, isTaken);
    if (otherCards.empty()) return drawSlots(game, player);  // then all prizes are drawn again
    updatedSlots[prize] = otherCards[game.randomBelow(otherCards.size())];
  }
  player.record["lottery_slots"] = updatedSlots;
  return updatedSlots;
}

// Gives the player a card, and publishes this as news. A black card may add scrolls to the answer.
static void giveCardPrize(Game& game, Player& player, const std::string& prize, const std::string& card,
                          Record& answer) {
  if (prize == "black_card") {
    player.blacken(card, answer);
  } else {
    if (player.ownsCard(card)) return;  // the player has got it since the prizes were drawn
    // One copy of the card, whose skill is unlocked already
    player.user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
  }
  game.chat.publishNews(player, lobby::ChatMessage::TYPE_LOTTERYBIGWIN, {card});
}

// Gives the player a prize that is an amount of a ResourceType.
static void giveAmountPrize(Player& player, const std::string& resource, std::uint32_t amount) {
  if (resource == ResourceType::LOTTERYTICKETS) {
    increase(player.user()[UserKey::LOTTERY_TICKETS], amount);
  } else if (resource == ResourceType::EXPLORATIONPOINTS) {
    increase(player.user()[UserKey::EXPTS_EXTRA], amount);
  } else {
    player.gain(resource, amount);
  }
}

// Draws one of the player's prizes, and returns its name. The rules set the chance of each as a weight.
static std::string drawPrize(Game& game, const Record& slots) {
  const auto weightOf = [&](const std::string& prize) {
    return game.rules.number("rules.lottery.prizes." + prize + ".chance");
  };
  std::uint32_t totalWeight = 0;
  for (const auto& [prize, value] : slots.items()) totalWeight += weightOf(prize);

  // With the weights 3 and 12, the first prize wins with a roll of 0 to 2, and the second one with 3 to 14.
  std::uint32_t roll = game.randomBelow(totalWeight);
  for (const auto& [prize, value] : slots.items()) {
    const std::uint32_t weight = weightOf(prize);
    if (roll < weight) return prize;
    roll -= weight;
  }
  throw std::logic_error("no prize of the lottery has a chance");
}

static void payForSpin(Player& player) {
  const std::uint32_t price = player.rules.variables.LOTTERY_SPIN_PRICE;
  Record& tickets = player.user()[UserKey::LOTTERY_TICKETS];
  rejectUnless(toUnsigned(tickets) >= price, "not enough tickets");
  tickets = toUnsigned(tickets) - price;
  player.spent[ResourceType::LOTTERYTICKETS] += price;
}

Record spinLottery(Game& game, Player& player) {
  const Record slots = member(player.record, "lottery_slots");
  rejectUnless(slots.size() == lotterySlotCount, "the player hasn't seen the prizes yet");
  payForSpin(player);

  const std::string prize = drawPrize(game, slots);
  const Record& value = slots[prize];
  const bool isCard = value.is_string();
  const std::uint32_t amount = isCard ? 1 : toUnsigned(value);
  Record answer{{"prize_type", prize}, {"prize_value", value}, {"gain", amount}};
  if (isCard) {
    giveCardPrize(game, player, prize, toText(value), answer);
  } else {
    const Record& resource = game.rules.value("rules.lottery.prizes." + prize + ".resource");
    giveAmountPrize(player, toText(resource), amount);
  }

  answer["tickets"] = player.user()[UserKey::LOTTERY_TICKETS];
  answer["slots"] = drawSlots(game, player);  // for the next spin
  for (const lobby::Resource& resource : lobby::resources) {
    answer[resource.total_key] = player.total(resource.name);
  }
  return answer;
}

}  // namespace server
