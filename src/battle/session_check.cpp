#include "battle/session_check.h"

#include "battle/checked_reader.h"
#include "battle/mode_traits.h"
#include "bridge/session.h"

namespace battle {

namespace {

void checkCards(const CheckedReader& reader, const std::string& key, const bridge::CardCounts& cards) {
  constexpr int mostCopies = 1000;
  for (const auto& cardsOfKind : cards) {
    for (const auto& card : cardsOfKind) {
      // A negative count is accepted, and means that there are no copies.
      reader.inRange(key + ", " + card.id, card.count, -mostCopies, mostCopies);
    }
  }
}

// Grinds are what upgrades have added to a card's corners.
void checkGrinds(const CheckedReader& reader, const std::string& key, const bridge::Grinds& grinds) {
  for (const auto& grindsOfKind : grinds) {
    for (const auto& [id, corners] : grindsOfKind) {
      for (const int upgrade : corners) reader.inRange(key + ", " + id, upgrade, 0, mostUpgrade);
    }
  }
}

void checkUnitHand(const CheckedReader& reader, const std::string& key,
                   const std::vector<std::string>& hand) {
  for (const std::string& card : hand) {
    const bool isUnit = bridge::kindOf(card) == bridge::UNITS;
    if (!isUnit) reader.fail(key, card + " is no unit");
  }
}

}  // namespace

void checkSession(const bridge::Session& session) {
  const CheckedReader reader("session");
  constexpr int longestTurn = 7 * 24 * 3600;  // a week, in seconds
  reader.inRange("my_hp", session.my_hp, 0, mostHealth);
  reader.inRange("enemy_hp", session.enemy_hp, 0, mostHealth);
  reader.inRange("turn_timeout", session.turn_timeout, 0, longestTurn);
  checkCards(reader, "my_cards", session.my_cards);
  checkGrinds(reader, "my_grinds", session.my_grinds);
  checkCards(reader, "enemy_cards", session.enemy_cards);
  checkGrinds(reader, "enemy_grinds", session.enemy_grinds);
  const bool mustHoldUnits = modeTraits(session.gameMode).has(UNIT_HANDS);
  if (mustHoldUnits) {
    checkUnitHand(reader, "my_hand", session.my_hand);
    checkUnitHand(reader, "enemy_hand", session.enemy_hand);
  }
}

}  // namespace battle
