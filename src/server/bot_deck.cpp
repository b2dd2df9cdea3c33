#include "server/bot_deck.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "core/numbers.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "server/game.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

// The percentage of skills that bots get. The rule {"mmr": [300, 700], "percent": [40, 100]} means 40% for
// players with a rating up to 300, 100% from 700, and 70% for 500.
static std::uint32_t botsSkillPercent(const Rules& rules, const Player& player) {
  const Record& rule = rules.value("rules.duel.computers_skills");
  const double lowestRating = toNumber(rule["mmr"][0]);
  const double highestRating = toNumber(rule["mmr"][1]);
  const double lowestPercent = toNumber(rule["percent"][0]);
  const double highestPercent = toNumber(rule["percent"][1]);

  const double rating = toNumber(member(player.user(), UserKey::RATING_ELO));
  const double percent = core::remap(rating, lowestRating, highestRating, lowestPercent, highestPercent);
  return static_cast<std::uint32_t>(percent);
}

// What a card of a bot's deck replaces: sums over all copies of one or more of the player's cards
struct ReplacedCards {
  std::uint32_t copies = 0, levels = 0, copiesWithSkill = 0;
};
using BotsCards = std::map<std::string, ReplacedCards>;  // by the bot's card

// Draws an unfused card, if possible one that the bot doesn't have yet.
static std::string drawUnfusedCard(Game& game, const lobby::ItemIds& cards, const BotsCards& botsCards) {
  std::vector<std::string> newCards, cardsInDeck;
  for (const std::string& card : cards) {
    const bool isFused = game.rules.items.find<lobby::InventoryCardSKU>(card)->fused;
    if (isFused) continue;
    if (botsCards.contains(card)) {
      cardsInDeck.push_back(card);
    } else {
      newCards.push_back(card);
    }
  }
  const std::vector<std::string>& choices = newCards.empty() ? cardsInDeck : newCards;
  return choices[game.randomBelow(choices.size())];
}

// Returns the cards that may replace one of the player's cards: those of the same kind and tier. Cards
// without a tier are replaced by those of the league's highest tier. Returns null for golden cards, which
// bots don't have.
static const lobby::CatalogueList* replacementsFor(const std::string& card, const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  std::uint32_t tier = items.find<lobby::InventoryCardSKU>(card)->tier;
  if (tier == 0) tier = lobby::highestTierIn(player.league());
  const lobby::CategorizedCardSet& cardsOfTier = items.cards_by_tier[tier];
  if (runtime::holds(items.unit_cards, card)) return &cardsOfTier.units;
  if (runtime::holds(items.spell_cards, card)) return &cardsOfTier.spells;
  if (runtime::holds(items.weapon_cards, card)) return &cardsOfTier.weapons;
  return nullptr;
}

// Draws a replacement for each of the player's cards, and sums up what each of the bot's cards replaces.
static BotsCards drawBotsCards(Game& game, const Player& player) {
  BotsCards botsCards;
  const lobby::DeckPreset playersDeck = player.deck();
  for (const auto& [card, copies] : playersDeck.allIds()) {
    const lobby::CatalogueList* replacements = replacementsFor(card, player);
    if (!replacements) continue;
    const std::string botsCard = drawUnfusedCard(game, *replacements, botsCards);
    ReplacedCards& sums = botsCards[botsCard];
    sums.copies += copies;
    sums.levels += player.itemValue(card, ItemKey::LEVEL) * copies;
    const bool hasSkill = player.itemValue(card, ItemKey::SKILL) > 0;
    if (hasSkill) sums.copiesWithSkill += copies;
  }
  return botsCards;
}

// Returns the highest level to which players can upgrade this card.
static std::uint32_t highestLevelOf(const std::string& card, const Rules& rules) {
  const bool isUnit = runtime::holds(rules.items.unit_cards, card);
  if (isUnit) return lobby::altarMaxLevel(rules.variables);
  const std::uint32_t tier = rules.items.find<lobby::InventoryCardSKU>(card)->tier;
  return lobby::supportCardMaxLevel(tier);
}

BotDeck::BotDeck(Game& game, const Player& opponent) : cards(game.rules.items) {
  const std::uint32_t skillPercent = botsSkillPercent(game.rules, opponent);
  for (const auto& [card, replaced] : drawBotsCards(game, opponent)) {
    cards.appendCard(card, replaced.copies);
    const std::uint32_t averageLevel = replaced.levels / replaced.copies;
    const std::uint32_t level = std::min(averageLevel, highestLevelOf(card, game.rules));
    if (level > 0) levels[card] = level;
    // If 1 of 2 replaced copies had a skill, and `skillPercent` is 60, the chance is 60 of 200, which is 30%.
    const bool hasSkill = game.randomBelow(100 * replaced.copies) < replaced.copiesWithSkill * skillPercent;
    if (hasSkill) skilledCards.push_back(card);
  }
}

}  // namespace server
