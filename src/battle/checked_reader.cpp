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

int CheckedReader::inRange(const std::string& key, std::int64_t value, int least, int most) const {
  if (value >= least && value <= most) return static_cast<int>(value);
  fail(key, std::to_string(value) + " is not from " + std::to_string(least) + " to " + std::to_string(most));
}

int CheckedReader::integer(const std::string& key, const std::string& text, int least, int most) const {
  std::int64_t value = 0;
  const char* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, value);
  if (read.ec != std::errc() || read.ptr != end) fail(key, "\"" + text + "\" is no whole number");
  return inRange(key, value, least, most);
}

int CheckedReader::integer(const std::string& key, const runtime::Record& value, int least, int most) const {
  if (value.is_structured()) fail(key, "no number");
  const double number = runtime::toNumber(value);
  const bool isFar = !(number > -1e15 && number < 1e15);
  return inRange(key, isFar ? most + std::int64_t{1} : static_cast<std::int64_t>(number), least, most);
}

double CheckedReader::number(const std::string& key, const std::string& text) const {
  double value = 0;
  const char* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, value);
  if (read.ec != std::errc() || read.ptr != end || !std::isfinite(value)) {
    fail(key, "\"" + text + "\" is no number");
  }
  return value;
}

std::string CheckedReader::text(const std::string& key, const runtime::Record& value) const {
  if (value.is_structured()) fail(key, "no text");
  return runtime::toText(value);
}

void checkSession(const bridge::Session& session) {
  const CheckedReader reader("session");
  constexpr int mostCopies = 1000, longestTurn = 7 * 24 * 3600;
  reader.inRange("my_hp", session.my_hp, 0, mostHealth);
  reader.inRange("enemy_hp", session.enemy_hp, 0, mostHealth);
  reader.inRange("turn_timeout", session.turn_timeout, 0, longestTurn);
  const auto checkSide = [&](const std::string& side, const bridge::CardCounts& cards,
                             const bridge::Grinds& grinds) {
    for (const auto& kind : cards) {
      for (const auto& card : kind) {
        reader.inRange(side + "_cards, " + card.id, card.count, -mostCopies, mostCopies);
      }
    }
    for (const auto& kind : grinds) {
      for (const auto& [id, corners] : kind) {
        for (const int corner : corners) reader.inRange(side + "_grinds, " + id, corner, 0, mostUpgrade);
      }
    }
  };
  checkSide("my", session.my_cards, session.my_grinds);
  checkSide("enemy", session.enemy_cards, session.enemy_grinds);

  if (!modeTraits(session.gameMode).has(UNIT_HANDS)) return;
  for (const auto* hand : {&session.my_hand, &session.enemy_hand}) {
    for (const std::string& card : *hand) {
      if (bridge::kindOf(card) != 0) {
        reader.fail(hand == &session.my_hand ? "my_hand" : "enemy_hand", card + " is no unit");
      }
    }
  }
}

}  // namespace battle
