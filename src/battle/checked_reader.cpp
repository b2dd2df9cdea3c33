#include "battle/checked_reader.h"

#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "battle/mode_traits.h"
#include "bridge/session.h"

namespace battle {

void CheckedReader::fail(const std::string& key, const std::string& fault) const {
  throw std::runtime_error(source_ + ", " + key + ": " + fault);
}

// Returns the value, or throws an error if it isn't from `least` to `most`.
int CheckedReader::inRange(const std::string& key, std::int64_t value, int least, int most) const {
  const bool isInRange = value >= least && value <= most;
  if (isInRange) return static_cast<int>(value);
  fail(key, std::to_string(value) + " is not from " + std::to_string(least) + " to " + std::to_string(most));
}

int CheckedReader::integer(const std::string& key, const std::string& text, int least, int most) const {
  std::int64_t value = 0;
  const char* end = text.data() + text.size();
  const auto [endOfNumber, error] = std::from_chars(text.data(), end, value);
  const bool isWholeNumber = error == std::errc() && endOfNumber == end;  // nothing may follow the number
  if (!isWholeNumber) fail(key, "\"" + text + "\" is no whole number");
  return inRange(key, value, least, most);
}

int CheckedReader::integer(const std::string& key, const runtime::Record& value, int least, int most) const {
  const bool isListOrRecord = value.is_structured();
  if (isListOrRecord) fail(key, "no number");

  // Numbers that don't fit into an integer are replaced by one that makes `inRange` fail.
  const double number = runtime::toNumber(value);
  const bool isConvertible = number > -1e15 && number < 1e15;
  std::int64_t wholeNumber = std::int64_t{most} + 1;
  if (isConvertible) wholeNumber = static_cast<std::int64_t>(number);  // truncates fractions
  return inRange(key, wholeNumber, least, most);
}

double CheckedReader::number(const std::string& key, const std::string& text) const {
  double value = 0;
  const char* end = text.data() + text.size();
  const auto [endOfNumber, error] = std::from_chars(text.data(), end, value);
  const bool isNumber = error == std::errc() && endOfNumber == end;  // nothing may follow the number
  const bool isUsable = isNumber && std::isfinite(value);            // "inf" and "nan" are read, too
  if (!isUsable) fail(key, "\"" + text + "\" is no number");
  return value;
}

std::string CheckedReader::text(const std::string& key, const runtime::Record& value) const {
  const bool isListOrRecord = value.is_structured();
  if (isListOrRecord) fail(key, "no text");
  return runtime::toText(value);
}

static void checkCards(const CheckedReader& reader, const std::string& key, const bridge::CardCounts& cards) {
  constexpr int mostCopies = 1000;
  for (const auto& cardsOfKind : cards) {
    for (const auto& card : cardsOfKind) {
      // A negative count is accepted, and means that there are no copies.
      reader.inRange(key + ", " + card.id, card.count, -mostCopies, mostCopies);
    }
  }
}

// Grinds are what upgrades have added to a card's corners.
static void checkGrinds(const CheckedReader& reader, const std::string& key, const bridge::Grinds& grinds) {
  for (const auto& grindsOfKind : grinds) {
    for (const auto& [id, corners] : grindsOfKind) {
      for (const int upgrade : corners) reader.inRange(key + ", " + id, upgrade, 0, mostUpgrade);
    }
  }
}

static void checkUnitHand(const CheckedReader& reader, const std::string& key,
                          const std::vector<std::string>& hand) {
  for (const std::string& card : hand) {
    const bool isUnit = bridge::kindOf(card) == bridge::UNITS;
    if (!isUnit) reader.fail(key, card + " is no unit");
  }
}

// Throws an error if the lobby has passed values with which no battle can be played.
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
