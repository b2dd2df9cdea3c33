/*
 * Turns a raw list of values into a ChatMessage and works out the local time of day to show with
 * it. The type at position 0 steers the rest: it decides how many positions are read and what they
 * mean, and a needed value that is missing ends the reading with an exception. Fields that a type
 * doesn't use keep their defaults.
 */
#include "lobby/rules/chat_message.h"

#include <cmath>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/durations.h"
#include "core/fields.h"
#include "core/formats.h"
#include "lobby/rules/enums.h"

namespace lobby {

// Returns the local time as "09:05", or "" if the time isn't a finite number.
static std::string timeOfDay(double unix_ms, const runtime::Clock& clock) {
  constexpr double minutes_per_day = 24 * 60;
  const double utc_offset = clock.utcOffset(unix_ms);  // minutes
  const double local_minutes = std::floor(unix_ms / core::MS_IN_MINUTE + utc_offset);
  // Rounding down instead of towards zero keeps times before 1970 right: -30 minutes is day -1,
  // which leaves 1410 minutes, or 23:30.
  const double local_days = std::floor(local_minutes / minutes_per_day);
  const double minutes_since_midnight = local_minutes - local_days * minutes_per_day;
  const bool is_valid =
      minutes_since_midnight >= 0 && minutes_since_midnight < minutes_per_day;  // false for NaN
  if (!is_valid) return "";

  // The cast needs the check above, since converting NaN to an integer is undefined. 545 minutes
  // become "09:05".
  const auto minutes = static_cast<std::uint32_t>(minutes_since_midnight);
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
  // Returning here lets a list of an unknown type pass without an exception, whatever follows its
  // type.
  if (!ofKnownType()) return;
  read(1, qvuid);
  read(2, name);
  if (type == TYPE_BANLIST) return;

  read(3, military_rank);
  if (military_rank >= MilitaryRankType::NUM_RANKS) throw std::runtime_error("chat message: no such rank");
  read(4, unix_ms);
  date = timeOfDay(unix_ms, clock);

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
      if (raw.size() > 9) read(9, arena_checksum);  // older messages have none
      break;
  }
}

}  // namespace lobby
