// A chat message: something that a player said, or news about a player.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "runtime/clock.h"
#include "runtime/record.h"

namespace lobby {

struct ChatMessage {
  enum Type : std::uint32_t {
    TYPE_TALK,
    TYPE_BANLIST,  // made by the lobby for the list of banned players
    TYPE_CARDUPGRADE,
    TYPE_SHARDCARD,
    TYPE_LOTTERYBIGWIN,
    TYPE_ARENAVICTORY,
    NUM_TYPES
  };

  // Throws if a value is missing that the type needs. If the type is unknown, only `type` is set.
  ChatMessage(const runtime::Record& raw, const runtime::Clock& clock);
  bool ofKnownType() const { return type < NUM_TYPES; }
  bool isAboutCard() const { return type >= TYPE_CARDUPGRADE && type <= TYPE_LOTTERYBIGWIN; }

  std::uint32_t type = 0;
  std::string qvuid, name;  // of the sender
  std::uint32_t military_rank = 0;
  double unix_ms = 0;  // when it was sent
  std::string date;    // the same as local time, "09:05"

  // Only set for some types
  std::string text;                                       // for TYPE_TALK
  std::optional<std::string> replied_to;                  // for TYPE_TALK: name of the player it replies to
  std::string card_id;                                    // for upgraded and won cards
  std::uint32_t card_level = 0;                           // for TYPE_CARDUPGRADE
  std::string opponent_qvuid, opponent_name, arena_uuid;  // for TYPE_ARENAVICTORY
  std::int32_t arena_gameplay_version = 0;
  std::int32_t arena_checksum = 0;  // the players' bridge::battleChecksum; 0 if it isn't known
};

}  // namespace lobby
