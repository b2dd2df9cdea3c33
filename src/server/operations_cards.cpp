#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/card_rules.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/trophies.h"

using lobby::InventoryUnitCardSKU, lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Throws an error code for the client if the player can't have this deck.
static void expectAllowed(const lobby::DeckPreset& deck, const Player& player) {
  for (const auto& [id, copies] : deck.allIds()) {
    const auto* card = player.rules.items.find<lobby::InventoryCardSKU>(id);
    answerErrorUnless(card && player.ownsCard(id), "card_not_owned");
    answerErrorUnless(card->tier <= player.league() + 1, "card_of_higher_league");
    answerErrorUnless(copies <= card->limit + player.itemValue(id, ItemKey::LIMIT_BONUS), "too_many_copies");
  }
  answerErrorUnless(deck.unit_cards_num() <= lobby::DeckPreset::MAX_UNIT_CARDS &&
                        deck.total_base_cards_num() <= lobby::DeckPreset::MAX_BASE_CARDS &&
                        deck.special_cards_num() <= lobby::DeckPreset::MAX_EXTRA_SPECIAL_CARDS,
                    "too_many_cards");
}

// Saves the player's decks. The client shows the same message for all errors.
static Record saveDecks(const Request& request) {
  Player& player = request.player();
  for (const std::string number : {"1", "2", "3"}) {
    const Record& sent = request[("deck_preset" + number).c_str()];
    if (sent.is_null()) continue;
    const std::string text = toText(sent);  // such as "wolf:2;yeti:1": cards with their number of copies
    lobby::DeckPreset deck(player.rules.items);
    deck.deserialize(text);
    // In a deck, "wolf:2;wolf:2" becomes "wolf:2". The order may change, too, so the lengths are compared.
    const std::string sortedText = deck.serialize();
    const bool isAnyListedTwice = sortedText.size() != text.size();
    answerErrorUnless(!isAnyListedTwice, "card_twice");
    expectAllowed(deck, player);
    player.user()["deck" + number] = sortedText;
  }
  if (const Record& current = request["curr_deck_preset"]; !current.is_null()) {
    rejectUnless(toUnsigned(current) < 3, "no such deck");
    player.user()[UserKey::CURR_DECK_PRESET] = toUnsigned(current);
  }
  return Record::object();
}

// Returns the catalogue's entry for the card that this field of the request names. Throws a Refusal if the
// player doesn't own the card, or if it is of a different kind.
template <class Kind>
static const Kind& ownCard(const Request& request, const char* field) {
  const std::string id = toText(request[field]);
  const Kind* card = request.game.rules.items.find<Kind>(id);
  rejectUnless(card && request.player().ownsCard(id), "no such card");
  return *card;
}

// Returns a card's entry in the player's record. Base cards only get one when something about them changes.
static Record& entryOf(Player& player, const std::string& card) {
  Record& entry = player.user()[UserKey::INV_ITEMS]["items"][card];
  if (toUnsigned(member(entry, ItemKey::AMOUNT)) == 0) entry[ItemKey::AMOUNT] = 1;
  return entry;
}

// Not set if the player doesn't have the building
static std::optional<std::uint32_t> buildingLevel(const Player& player, const std::string& building) {
  if (player.amountOf(building) == 0) return std::nullopt;
  return player.itemValue(building, ItemKey::LEVEL);
}

// Upgrades

// Whether this is the player's first upgrade, in a lesson. It always succeeds.
static bool isLesson(const Request& request) {
  const Player& player = request.player();
  const bool hasFinishedLesson = player.amountOf(lobby::TutorialStages::STAGE_COMPLEX) > 0;
  return request["tutorial"] == true && !hasFinishedLesson &&
         std::ranges::none_of(request.game.rules.items.unit_cards, [&](const std::string& card) {
           return player.itemValue(card, ItemKey::LEVEL) > 0;
         });
}

// The obelisk of the player's clan makes catalysts stronger.
static std::uint32_t catalystBonus(const Player& player) {
  const char* obelisk = lobby::ClanBuildingType::OBELISK;
  const auto level = player.clanBuildingLevel(obelisk);
  const std::int32_t bonus = level ? player.rules.variables.buildingValue(obelisk, *level) : 0;
  return static_cast<std::uint32_t>(std::max(bonus, 0));
}

// One attempt to upgrade a card. It may fail, and then also lower the card's level.
static Record upgrade(const Request& request, const lobby::InventoryCardSKU& card, const char* currency,
                      bool isLesson = false) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = request.game.rules.variables;
  const std::uint32_t level = player.itemValue(card.id, ItemKey::LEVEL);
  const lobby::CardUpgrade attempt =
      lobby::cardUpgrade(variables, card, level, buildingLevel(player, lobby::workshopOf(card)));
  rejectUnless(attempt.price > 0, "no upgrade is possible");

  Record answer{{currency, player.pay(currency, attempt.price)}};
  const bool isCatalysed = request["use_catalyst"] == true;
  std::uint32_t chance = attempt.chance;
  if (isCatalysed) {
    answer["catalysts"] = player.pay("catalysts", attempt.catalysts);
    chance = lobby::catalysedChance(variables, chance, catalystBonus(player));
  }

  const auto happens = [&](std::uint32_t percent) { return request.game.randomBelow(100) < percent; };
  const bool isSafe = isCatalysed || player.vip() || level == 0;
  std::uint32_t newLevel = level;
  if (isLesson || happens(chance)) {
    newLevel = level + 1;
    request.game.chat.publishNews(player, lobby::ChatMessage::TYPE_CARDUPGRADE, {card.id, newLevel});
  } else if (!isSafe && happens(attempt.downgrade_chance)) {
    newLevel = level - 1;
  }
  if (newLevel != level) {
    answer["new_level"] = newLevel;
    entryOf(player, card.id)[ItemKey::LEVEL] = newLevel;
  }
  player.increment(StatisticKey::CARD_UPGRADE_ATTEMPTS);
  if (!isLesson) maybeFindTrophyChest(request.game, player, "card_upgrade", answer);
  return answer;
}

static bool isUnit(const lobby::InventoryCardSKU& card) {
  return dynamic_cast<const InventoryUnitCardSKU*>(&card) != nullptr;
}

static Record upgradeUnit(const Request& request) {
  return upgrade(request, ownCard<InventoryUnitCardSKU>(request, "id"), "softcurrency", isLesson(request));
}

// Support cards are weapons and spells. Units have the same base class, but a request of their own.
static Record upgradeSupport(const Request& request) {
  const auto& card = ownCard<lobby::InventoryElementalAffectedCardSKU>(request, "id");
  rejectUnless(!isUnit(card), "units are upgraded by unit_card.upgrade");
  return upgrade(request, card, "scrolls");
}

static Record unlockSkill(const Request& request) {
  Player& player = request.player();
  const auto& card = ownCard<InventoryUnitCardSKU>(request, "id");
  const std::uint32_t tomes = toUnsigned(request["tomes"]);
  rejectUnless(player.itemValue(card.id, ItemKey::SKILL) == 0, "the card's skill is already unlocked");
  rejectUnless(tomes <= card.tier, "too many tomes");
  const std::uint32_t price = request.game.rules.variables.UnitCardSkillUnlockEmeraldsPrice(card.tier, tomes);
  Record answer{{"tomes", player.pay("tomes", tomes)}, {"hardcurrency", player.pay("hardcurrency", price)}};
  entryOf(player, card.id)[ItemKey::SKILL] = 1;
  player.increment(StatisticKey::UNIT_SKILLS_UNLOCKED);
  return answer;
}

// Limits, scrolls for golden cards

// Lets the player have one more copy of a card in each deck. This is possible once for each card.
static Record increaseLimit(const Request& request) {
  Player& player = request.player();
  const auto& card = ownCard<lobby::InventoryElementalAffectedCardSKU>(request, "card_id");
  rejectUnless(!isUnit(card) || !card.tierless(), "the player can have only one of this card");
  rejectUnless(player.itemValue(card.id, ItemKey::LIMIT_BONUS) == 0, "the card's limit was already raised");
  const std::uint32_t runes = player.pay("runes", lobby::raiseLimitPrice(card));
  entryOf(player, card.id)[ItemKey::LIMIT_BONUS] = 1;
  return {{"limit_bonus", 1}, {"runes", runes}};
}

// Throws a Refusal during a duel. The golden cards in it are used up afterwards, so they can't be used now.
static void demandIdleCards(const Request& request) {
  rejectUnless(!request.game.duels.fights(request.sender), "the player is in a duel");
}

// Turns one or all copies of a golden card into scrolls.
static Record dissipate(const Request& request) {
  Player& player = request.player();
  demandIdleCards(request);
  const auto& card = ownCard<lobby::InventorySpecialCardSKU>(request, "card_id");
  rejectUnless(!player.hasBlack(card.id), "black cards can't be turned into scrolls");
  const std::uint32_t copies = request["all"] == true ? player.amountOf(card.id) : 1;
  for (std::uint32_t i = 0; i < copies; ++i) player.removeItem(card.id);
  const std::uint32_t scrolls = copies * request.game.rules.number("rules.scrolls_per_card");
  return {
      {"cards_dissipated", copies}, {"scrolls_gain", scrolls}, {"scrolls", player.gain("scrolls", scrolls)}};
}

// Fusing

// Throws a Refusal if the level of the laboratory or the base card is too low for a card of this tier.
static void demandLevels(const Player& player, std::uint32_t tier, const std::string& baseCard) {
  const char* lab = lobby::BuildingType::ALCHEMYLAB;
  const auto labLevel = buildingLevel(player, lab);
  const auto highestTier = labLevel ? player.rules.variables.buildingValue(lab, *labLevel) : -1;
  rejectUnless(static_cast<std::int32_t>(tier) <= highestTier, "the laboratory's level is too low");
  const std::uint32_t neededLevel = tier > 0 ? tier - 1 : 0;  // of the base card, as clients show it
  rejectUnless(player.ownsCard(baseCard) && player.itemValue(baseCard, ItemKey::LEVEL) >= neededLevel,
               "the base card is too weak");
}

// Makes a new card from a base card, which the player keeps, and golden cards, which are used up.
static Record fuse(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  const std::string id = toText(request["desired_sku"]);
  const auto* card = rules.items.find<InventoryUnitCardSKU>(id);
  const auto recipe = rules.variables.fusing_recipes.find(id);
  rejectUnless(card && recipe != rules.variables.fusing_recipes.end(), "no such recipe");
  const auto& [baseCard, goldenCard] = recipe->second;
  rejectUnless(toText(request["recipe"]) == baseCard + "+" + goldenCard, "the recipe doesn't match the card");
  rejectUnless(!player.ownsCard(id), "the player already has this card");

  // Advanced recipes have to be found in the dungeon, and need more golden cards.
  const bool isAdvanced = card->subtier > lobby::CardSubtierType::SUBTIER_FUSE1;
  const auto foundRecipes = runtime::split(toText(member(player.user(), UserKey::FUSE2_RECIPES)), ";");
  rejectUnless(!isAdvanced || runtime::holds(foundRecipes, id), "the player doesn't know this recipe yet");
  demandLevels(player, card->tier, baseCard);
  std::uint32_t usedCards = card->tier * (isAdvanced ? rules.variables.FUSE2_RESOURCES_MOD : 1);
  if (player.hasBlack(goldenCard)) usedCards = 0;  // a black card is a golden one that is never used up
  rejectUnless(player.amountOf(goldenCard) >= usedCards, "too few golden cards");

  demandIdleCards(request);
  const std::uint32_t coins = player.pay("softcurrency", lobby::fusingPrice(rules.variables, *card));
  for (std::uint32_t i = 0; i < usedCards; ++i) player.removeItem(goldenCard);
  player.addItem(id);
  player.increment(StatisticKey::CARDS_FUSED);
  return {{"coins", coins}};
}

static constexpr OperationRow cardRows[] = {
    {"deck.save", saveDecks},
    {"unit_card.upgrade", upgradeUnit},
    {"support_card.upgrade", upgradeSupport},
    {"unit_card.unlock_skill", unlockSkill},
    {"card.increase_limit", increaseLimit},
    {"card.dissipate", dissipate},
    {"fuse.card", fuse},
};
const std::span<const OperationRow> cardOperations = cardRows;

}  // namespace server
