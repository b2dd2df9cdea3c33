// The results of a finished duel, and the offers for duels in the arena.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "runtime/record.h"

namespace lobby {

struct DuelResults {
  // `answer` is the server's answer to "duel.fetch_results".
  explicit DuelResults(const runtime::Record& answer);

  bool ranked = false;
  std::int32_t rating_gain = 0, softcurrency_gain = 0;
  bool vip_used = false;
  std::uint32_t first_victory_emeralds = 0;  // reward for the first victory of the day
  bool fights_too_often = false;             // if true, the duel brings no reward
  std::int32_t new_mmr = 0, mmr_gain = 0;
  double duration_sec = 0;
  std::uint32_t total_turns = 0;
  std::optional<std::string> opponent_name;
  std::uint32_t opponent_rating = 0;
  bool arena = false;
  std::string result;  // one of bridge::result
  std::vector<std::string> special_cards_used;
  std::vector<std::pair<std::string, std::uint32_t>> bonuses;  // a ResourceType and its amount
};

struct ArenaOffer {
  explicit ArenaOffer(const runtime::Record& raw);  // reads the server's list of six values

  std::string qvuid, name;
  std::uint32_t bet = 0;  // coins
  std::uint32_t mmr = 0, rating = 0;
  std::uint32_t key_lock = 0;  // identifies the offer when a player accepts it
};

}  // namespace lobby
