#include "lobby/rules/chat_message.h"

#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/fields.h"
#include "core/formats.h"
#include "lobby/rules/enums.h"

namespace lobby {

// Returns the local time as "09:05", or "" if the time isn't a finite number.
static std::string timeOfDay(double unixMs, const runtime::Clock& clock) {
  constexpr double minutesPerDay = 24 * 60;
  const double utcOffset = clock.utcOffset(unixMs);  // minutes
  const double localMinutes = std::floor(unixMs / core::MS_IN_MINUTE + utcOffset);
  const double localDays = std::floor(localMinutes / minutesPerDay);
  const double minutesSinceMidnight = localMinutes - localDays * minutesPerDay;
  const bool isValid = minutesSinceMidnight >= 0 && minutesSinceMidnight < minutesPerDay;  // false for NaN
  if (!isValid) return "";

  const auto minutes = static_cast<std::uint32_t>(minutesSinceMidnight);
  const std::string hour = core::Zeropad(minutes / 60, 2);
  const std::string minute = core::Zeropad(minutes % 60, 2);
  return hour + ":" + minute;
}

// A message is a list of values. From position 5 on, their meaning depends on the message's type.
ChatMessage::ChatMessage(const runtime::Record& raw, const runtime::Clock& clock) {
  const auto read = [&](std::size_t position, auto& target) {
    const std::string place = "chat message, value " + std::to_string(position);
    if (!raw.is_array() || raw.size() <= position) throw std::runtime_error(place + ": missing");
    core::read(raw[position], place, target);
  };

  read(0, type);
  if (!ofKnownType()) return;
  read(1, qvuid);
  read(2, name);
  if (type == TYPE_BANLIST) return;

  read(3, military_rank);
  if (military_rank >= MilitaryRankType::NUM_RANKS) throw std::runtime_error("chat message: no such rank");
  double unixMs = 0;
  read(4, unixMs);
  date = timeOfDay(unixMs, clock);

  switch (type) {
    case TYPE_TALK:
      read(5, text);
      if (raw.size() > 6) read(6, replied_to);  // optional
      break;
    case TYPE_CARDUPGRADE:
      read(5, card_id);
      read(6, card_level);
      break;
    case TYPE_SHARDCARD:
    case TYPE_LOTTERYBIGWIN:
      read(5, card_id);
      break;
    case TYPE_ARENAVICTORY:
      read(5, opponent_qvuid);
      read(6, opponent_name);
      read(7, arena_gameplay_version);
      read(8, arena_uuid);
      break;
  }
}

}  // namespace lobby
