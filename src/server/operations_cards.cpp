// Decks, and everything that changes single cards: upgrades, skills, limits, scrolls and fusing.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/card_rules.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/operations.h"
#include "server/trophies.h"

using lobby::InventoryUnitCardSKU, lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Decks

// Throws a CodedRefusal if the player can't have this deck.
static void demandAllowedDeck(const lobby::DeckPreset& deck, const Player& player) {
  using lobby::DeckPreset;
  const std::uint32_t highestTier = lobby::highestTierIn(player.league());
  for (const auto& [id, copies] : deck.allIds()) {
    const auto* card = player.rules.items.find<lobby::InventoryCardSKU>(id);
    answerErrorUnless(card && player.ownsCard(id), "card_not_owned");
    answerErrorUnless(card->tier <= highestTier, "card_of_higher_league");
    const std::uint32_t mostCopies = card->limit + player.itemValue(id, ItemKey::LIMIT_BONUS);
    answerErrorUnless(copies <= mostCopies, "too_many_copies");
  }
  // Base cards are units, spells and weapons.
  answerErrorUnless(deck.unit_cards_num() <= DeckPreset::MAX_UNIT_CARDS, "too_many_cards");
  answerErrorUnless(deck.total_base_cards_num() <= DeckPreset::MAX_BASE_CARDS, "too_many_cards");
  answerErrorUnless(deck.special_cards_num() <= DeckPreset::MAX_EXTRA_SPECIAL_CARDS, "too_many_cards");
}

// Saves a deck under this key, such as "deck1". `text` lists its cards with their number of copies, such as
// "wolf:2;yeti:1".
static void saveDeck(Player& player, const std::string& key, const std::string& text) {
  lobby::DeckPreset deck(player.rules.items);
  deck.deserialize(text);
  const auto listedCards = std::ranges::count(text, ':');
  const auto differentCards = std::ssize(deck.allIds());
  answerErrorUnless(listedCards == differentCards, "card_twice");
  demandAllowedDeck(deck, player);
  player.user()[key] = deck.serialize();
}

// Saves those of the player's three decks that the request contains, and which of them is the current one.
// The client shows the same message for all errors.
static Record saveDecks(const Request& request) {
  Player& player = request.player();
  for (const std::string number : {"1", "2", "3"}) {
    const std::string field = "deck_preset" + number;
    const Record& deck = request[field.c_str()];
    if (!deck.is_null()) saveDeck(player, "deck" + number, toText(deck));
  }

  const Record& current = request["curr_deck_preset"];
  if (!current.is_null()) {
    const std::uint32_t index = toUnsigned(current);  // from 0
    rejectUnless(index < 3, "no such deck");
    player.user()[UserKey::CURR_DECK_PRESET] = index;
  }
  return Record::object();
}

// Cards that the player owns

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
  const bool isNew = toUnsigned(member(entry, ItemKey::AMOUNT)) == 0;
  if (isNew) entry[ItemKey::AMOUNT] = 1;
  return entry;
}

// Not set if the player doesn't have the building
static std::optional<std::uint32_t> buildingLevel(const Player& player, const std::string& building) {
  const bool isBuilt = player.amountOf(building) > 0;
  if (!isBuilt) return std::nullopt;
  return player.itemValue(building, ItemKey::LEVEL);
}

// Upgrades

// Whether this is the player's first upgrade, in a lesson. It always succeeds.
static bool isUpgradeOfLesson(const Request& request) {
  const Player& player = request.player();
  const bool hasFinishedLesson = player.amountOf(lobby::TutorialStages::STAGE_COMPLEX) > 0;
  if (request["tutorial"] != true || hasFinishedLesson) return false;
  for (const std::string& card : request.game.rules.items.unit_cards) {
    const bool wasUpgraded = player.itemValue(card, ItemKey::LEVEL) > 0;
    if (wasUpgraded) return false;
  }
  return true;
}

// The obelisk of the player's clan makes catalysts stronger. Returns what it adds to the chance, in percent.
static std::uint32_t catalystBonus(const Player& player) {
  const char* obelisk = lobby::ClanBuildingType::OBELISK;
  const std::optional<std::uint32_t> level = player.clanBuildingLevel(obelisk);
  if (!level) return 0;
  const std::int32_t bonus = player.rules.variables.buildingValue(obelisk, *level);
  return static_cast<std::uint32_t>(std::max(bonus, 0));
}

// An attempt to upgrade a card, for which the player has paid
struct UpgradeAttempt {
  std::uint32_t level;  // the card's present one
  lobby::CardUpgrade odds;
  bool canLoseLevel;
};

// Pays for an attempt, also with catalysts if the request says so. Adds to the answer how much is left.
// `currency` is "softcurrency" or "scrolls".
static UpgradeAttempt payUpgrade(const Request& request, const lobby::InventoryCardSKU& card,
                                 const char* currency, Record& answer) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = request.game.rules.variables;
  const std::uint32_t level = player.itemValue(card.id, ItemKey::LEVEL);
  const std::optional<std::uint32_t> workshopLevel = buildingLevel(player, lobby::workshopOf(card));
  lobby::CardUpgrade odds = lobby::cardUpgrade(variables, card, level, workshopLevel);
  rejectUnless(odds.price > 0, "no upgrade is possible");

  answer[currency] = player.pay(currency, odds.price);
  const bool usesCatalysts = request["use_catalyst"] == true;
  if (usesCatalysts) {
    answer["catalysts"] = player.pay("catalysts", odds.catalysts);
    odds.chance = lobby::catalysedChance(variables, odds.chance, catalystBonus(player));
  }
  const bool isProtected = usesCatalysts || player.vip();
  return {.level = level, .odds = odds, .canLoseLevel = !isProtected && level > 0};
}

// Returns the card's level after the attempt, which may fail, and then also lower the level.
static std::uint32_t drawNewLevel(Game& game, const UpgradeAttempt& attempt) {
  const std::uint32_t level = attempt.level;
  const bool isSuccess = game.randomBelow(100) < attempt.odds.chance;
  if (isSuccess) return level + 1;
  if (!attempt.canLoseLevel) return level;
  const bool losesLevel = game.randomBelow(100) < attempt.odds.downgrade_chance;
  return losesLevel ? level - 1 : level;
}

// Counts the attempt, saves the card's new level if it has changed, and publishes a success in the chat.
static void finishUpgrade(const Request& request, const std::string& card, const UpgradeAttempt& attempt,
                          std::uint32_t newLevel, Record& answer) {
  Player& player = request.player();
  const std::uint32_t lowestPublishedLevel = request.game.rules.number("rules.chat.upgrade_news_from");
  if (newLevel > attempt.level && newLevel >= lowestPublishedLevel) {
    request.game.chat.publishNews(player, lobby::ChatMessage::TYPE_CARDUPGRADE, {card, newLevel});
  }
  if (newLevel != attempt.level) {
    answer["new_level"] = newLevel;
    entryOf(player, card)[ItemKey::LEVEL] = newLevel;
  }
  player.increment(StatisticKey::CARD_UPGRADE_ATTEMPTS);
}

static Record upgrade(const Request& request, const lobby::InventoryCardSKU& card, const char* currency) {
  Record answer;
  const UpgradeAttempt attempt = payUpgrade(request, card, currency, answer);
  const std::uint32_t newLevel = drawNewLevel(request.game, attempt);
  finishUpgrade(request, card.id, attempt, newLevel, answer);
  maybeFindTrophyChest(request.game, request.player(), "card_upgrade", answer);
  return answer;
}

static Record upgradeInLesson(const Request& request, const lobby::InventoryCardSKU& card) {
  Record answer;
  const UpgradeAttempt attempt = payUpgrade(request, card, "softcurrency", answer);
  finishUpgrade(request, card.id, attempt, /*newLevel=*/attempt.level + 1, answer);
  return answer;
}

static bool isUnit(const lobby::InventoryCardSKU& card) {
  return dynamic_cast<const InventoryUnitCardSKU*>(&card) != nullptr;
}

static Record upgradeUnit(const Request& request) {
  const auto& card = ownCard<InventoryUnitCardSKU>(request, "id");
  if (isUpgradeOfLesson(request)) return upgradeInLesson(request, card);
  return upgrade(request, card, "softcurrency");
}

// Support cards are weapons and spells. Units have the same base class, but a request of their own.
static Record upgradeSupport(const Request& request) {
  const auto& card = ownCard<lobby::InventoryElementalAffectedCardSKU>(request, "id");
  rejectUnless(!isUnit(card), "units are upgraded by unit_card.upgrade");
  return upgrade(request, card, "scrolls");
}

// Unlocks the skill of a unit for tomes, and for emeralds in place of missing tomes.
static Record unlockSkill(const Request& request) {
  Player& player = request.player();
  const auto& card = ownCard<InventoryUnitCardSKU>(request, "id");
  // A skill costs one tome for each tier of the card. The player may have fewer.
  const std::uint32_t tomes = toUnsigned(request["tomes"]);
  const bool isUnlocked = player.itemValue(card.id, ItemKey::SKILL) > 0;
  rejectUnless(!isUnlocked, "the card's skill is already unlocked");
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
  const bool isTierlessUnit = isUnit(card) && card.tierless();
  rejectUnless(!isTierlessUnit, "the player can have only one of this card");
  const bool wasRaised = player.itemValue(card.id, ItemKey::LIMIT_BONUS) > 0;
  rejectUnless(!wasRaised, "the card's limit was already raised");
  const std::uint32_t runesLeft = player.pay("runes", lobby::raiseLimitPrice(card));
  entryOf(player, card.id)[ItemKey::LIMIT_BONUS] = 1;
  return {{"limit_bonus", 1}, {"runes", runesLeft}};
}

// Throws a Refusal during a duel. The golden cards in it are used up afterwards, so they can't be used now.
static void demandIdleCards(const Request& request) {
  const bool isInDuel = request.game.runningDuels.fights(request.sender);
  rejectUnless(!isInDuel, "the player is in a duel");
}

// Turns one or all copies of a golden card into scrolls.
static Record dissipate(const Request& request) {
  Player& player = request.player();
  demandIdleCards(request);
  const auto& card = ownCard<lobby::InventorySpecialCardSKU>(request, "card_id");
  rejectUnless(!player.hasBlack(card.id), "black cards can't be turned into scrolls");
  const bool meansAll = request["all"] == true;
  const std::uint32_t copies = meansAll ? player.amountOf(card.id) : 1;
  for (std::uint32_t i = 0; i < copies; ++i) player.removeItem(card.id);

  const std::uint32_t scrolls = copies * request.game.rules.number("rules.scrolls_per_card");
  const std::uint32_t totalScrolls = player.gain("scrolls", scrolls);
  return {{"cards_dissipated", copies}, {"scrolls_gain", scrolls}, {"scrolls", totalScrolls}};
}

// Fusing

// Throws a Refusal if the level of the laboratory or the base card is too low for a card of this tier.
static void demandLevels(const Player& player, std::uint32_t tier, const std::string& baseCard) {
  const char* laboratory = lobby::BuildingType::ALCHEMYLAB;
  const std::optional<std::uint32_t> level = buildingLevel(player, laboratory);
  std::int32_t highestTier = -1;  // without a laboratory
  if (level) highestTier = player.rules.variables.buildingValue(laboratory, *level);
  rejectUnless(static_cast<std::int32_t>(tier) <= highestTier, "the laboratory's level is too low");

  // For a card of tier 3, for example, the base card must have level 2. Clients show the same level.
  const std::uint32_t neededLevel = tier > 0 ? tier - 1 : 0;
  const bool isStrongEnough = player.itemValue(baseCard, ItemKey::LEVEL) >= neededLevel;
  rejectUnless(player.ownsCard(baseCard) && isStrongEnough, "the base card is too weak");
}

// Advanced recipes have to be found in the dungeon, and need more golden cards.
static bool isAdvancedRecipe(const InventoryUnitCardSKU& fusedCard) {
  return fusedCard.subtier > lobby::CardSubtierType::SUBTIER_FUSE1;
}

// Whether the player has found the recipe for this card in the dungeon
static bool hasFoundRecipe(const Player& player, const std::string& fusedCard) {
  const std::string joined = toText(member(player.user(), UserKey::FUSE2_RECIPES));
  const std::vector<std::string> found = runtime::split(joined, ";");
  return runtime::holds(found, fusedCard);
}

// Returns how many copies of the golden card are used up when the player fuses `card`.
static std::uint32_t goldenCardsForFusing(const Player& player, const InventoryUnitCardSKU& card,
                                          const std::string& goldenCard) {
  if (player.hasBlack(goldenCard)) return 0;  // a black card is a golden one that is never used up
  if (!isAdvancedRecipe(card)) return card.tier;
  return card.tier * player.rules.variables.FUSE2_RESOURCES_MOD;
}

// Makes a new card from a base card, which the player keeps, and golden cards, which are used up.
static Record fuse(const Request& request) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = request.game.rules.variables;
  const std::string id = toText(request["desired_sku"]);
  const auto* card = request.game.rules.items.find<InventoryUnitCardSKU>(id);
  const auto recipe = variables.fusing_recipes.find(id);
  rejectUnless(card && recipe != variables.fusing_recipes.end(), "no such recipe");
  const auto& [baseCard, goldenCard] = recipe->second;
  const std::string expectedRecipe = baseCard + "+" + goldenCard;
  rejectUnless(toText(request["recipe"]) == expectedRecipe, "the recipe doesn't match the card");
  rejectUnless(!player.ownsCard(id), "the player already has this card");
  const bool isKnown = !isAdvancedRecipe(*card) || hasFoundRecipe(player, id);
  rejectUnless(isKnown, "the player doesn't know this recipe yet");
  demandLevels(player, card->tier, baseCard);
  const std::uint32_t usedCards = goldenCardsForFusing(player, *card, goldenCard);
  rejectUnless(player.amountOf(goldenCard) >= usedCards, "too few golden cards");
  demandIdleCards(request);  // a duel may use up the same golden cards

  const std::uint32_t coinsLeft = player.pay("softcurrency", lobby::fusingPrice(variables, *card));
  for (std::uint32_t i = 0; i < usedCards; ++i) player.removeItem(goldenCard);
  player.addItem(id);
  player.increment(StatisticKey::CARDS_FUSED);
  return {{"coins", coinsLeft}};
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
