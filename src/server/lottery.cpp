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
  const auto addFused = [&](std::uint32_t firstTier, std::uint32_t lastTier) {
    for (std::uint32_t tier = firstTier; tier <= lastTier; ++tier) {
      for (const std::string& card : items.cards_by_tier.at(tier).units) {
        const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
        const bool isSimple = kind->subtier <= lobby::CardSubtierType::SUBTIER_FUSE1;
        if (kind->fused && isSimple && !player.ownsCard(card)) cards.push_back(card);
      }
    }
  };
  if (prize == "fused_unit_reachable") addFused(1, player.league() + 1);
  if (prize == "fused_unit_top") addFused(lobby::CardTierType::TIER5, lobby::CardTierType::TIER5);
  if (prize == "conquest_card") {
    for (const std::string& card : items.cards_by_tier[0].units) {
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

// Draws the prizes, one of which the next spin wins.
static Record drawSlots(Game& game, Player& player) {
  const Record& prizes = game.rules.value("rules.lottery.prizes");
  std::vector<std::pair<std::string, Record>> cards, others;
  for (const auto& [prize, entry] : prizes.items()) {
    if (const Record& amount = member(entry, "amount"); !amount.is_null()) {
      others.emplace_back(prize, amount);
      continue;
    }
    std::vector<std::string> choice = cardsFor(player, prize);
    std::erase_if(choice, [&](const std::string& card) {  // no card is offered twice
      return std::ranges::any_of(cards, [&](const auto& slot) { return slot.second == card; });
    });
    if (!choice.empty()) cards.emplace_back(prize, choice[game.pick(choice.size())]);
  }
  const auto shuffle = [&](auto& slots) {
    for (std::size_t i = slots.size(); i > 1; --i) std::swap(slots[i - 1], slots[game.pick(i)]);
  };
  shuffle(others);
  // This only shortens the list, because Rules checks that there are enough prizes without cards.
  others.resize(lotterySlotCount - std::min(lotterySlotCount, cards.size()));
  cards.insert(cards.end(), others.begin(), others.end());
  shuffle(cards);
  Record slots = Record::object();
  for (const auto& [prize, value] : cards) slots[prize] = value;
  player.record["lottery_slots"] = slots;
  return slots;
}

static bool owns(const Player& player, const std::string& prize, const std::string& card) {
  return prize == "black_card" ? player.hasBlack(card) : player.ownsCard(card);
}

// Prizes stay the same until the next spin. Otherwise players could request new ones until they like them.
// Only cards that the player has got in the meantime are replaced.
Record prepareLotterySlots(Game& game, Player& player) {
  const Record& prizes = game.rules.value("rules.lottery.prizes");
  Record slots = member(player.record, "lottery_slots");
  if (slots.size() != lotterySlotCount) return drawSlots(game, player);
  const auto isTaken = [&](const Record& value) {
    return std::ranges::any_of(slots, [&](const Record& other) { return other == value; });
  };
  Record kept = Record::object();
  for (const auto& [prize, value] : slots.items()) {
    if (!prizes.contains(prize)) return drawSlots(game, player);  // the rules have changed
    if (!value.is_string() || !owns(player, prize, toText(value))) {
      kept[prize] = value;
      continue;
    }
    std::vector<std::string> others = cardsFor(player, prize);
    std::erase_if(others, isTaken);
    if (others.empty()) return drawSlots(game, player);
    kept[prize] = others[game.pick(others.size())];
  }
  player.record["lottery_slots"] = kept;
  return kept;
}

// Adds the prize to the player's record: a card, a resource, or another value.
static void givePrize(Game& game, Player& player, const std::string& prize, const Record& value,
                      Record& answer) {
  if (value.is_string()) {
    const std::string card = toText(value);
    if (prize == "black_card") {
      player.blacken(card, answer);
    } else if (player.ownsCard(card)) {
      return;  // the player has got it since the prizes were drawn
    } else {
      player.user()[UserKey::INV_ITEMS]["items"][card] = {{ItemKey::AMOUNT, 1}, {ItemKey::SKILL, 1}};
    }
    game.chat.publishNews(player, lobby::ChatMessage::TYPE_LOTTERYBIGWIN, {value});
    return;
  }
  // A prize begins with the name of its resource, which may be singular: "coins_big" or "rune".
  for (const lobby::Resource& resource : lobby::resources) {
    if (resource.name.starts_with(prize.substr(0, prize.find('_')))) {
      player.gain(resource.name, toUnsigned(value));
    }
  }
  static constexpr std::pair<std::string_view, const char*> fields[] = {{"tickets", UserKey::LOTTERY_TICKETS},
                                                                        {"expts", UserKey::EXPTS_EXTRA}};
  for (const auto& [name, field] : fields) {
    Record& number = player.user()[field];
    if (prize.starts_with(name)) increase(number, toUnsigned(value));
  }
}

Record spinLottery(Game& game, Player& player) {
  const std::uint32_t price = game.rules.variables.LOTTERY_SPIN_PRICE;
  const Record slots = member(player.record, "lottery_slots");
  demand(slots.size() == lotterySlotCount, "the player hasn't seen the prizes yet");
  Record& tickets = player.user()[UserKey::LOTTERY_TICKETS];
  demand(toUnsigned(tickets) >= price, "not enough tickets");
  tickets = toUnsigned(tickets) - price;
  player.paid[lobby::ResourceType::LOTTERYTICKETS] += price;

  const auto chanceOf = [&](const std::string& prize) {
    return game.rules.number("rules.lottery.prizes." + prize + ".chance");
  };
  std::uint32_t all = 0;
  for (const auto& [prize, value] : slots.items()) all += chanceOf(prize);
  std::uint32_t roll = game.pick(all);
  auto won = slots.items().begin();
  for (; roll >= chanceOf(won.key()); ++won) roll -= chanceOf(won.key());
  Record answer{{"prize_type", won.key()},
                {"prize_value", won.value()},
                {"gain", won.value().is_string() ? 1u : toUnsigned(won.value())}};
  givePrize(game, player, won.key(), won.value(), answer);
  answer["tickets"] = player.user()[UserKey::LOTTERY_TICKETS];
  answer["slots"] = drawSlots(game, player);
  for (const lobby::Resource& resource : lobby::resources)
    answer[resource.total_key] = player.total(resource.name);
  return answer;
}

}  // namespace server
