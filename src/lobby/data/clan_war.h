// A war between two clans, fought in turns on a map of its own. Each fetch creates a new object.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/data/clan_war_player.h"
#include "runtime/record.h"

namespace lobby {

struct ClanWarResults {
  std::uint32_t winner = 0;  // the winning team, 0 or 1
  std::uint32_t turns = 0;
  std::array<double, 2> team_damage{};
  runtime::RecordPtr alive_players;  // a list, as sent by the server
};

// The fields that are read from the server's records
struct ClanWarRecord {
  enum Flag : std::uint32_t { FLAG_DEVELOPER = 1 };

  std::string id;  // see ClanWarId
  std::uint32_t team_size = 0;
  double reg_date = 0;  // its start, Unix time in milliseconds
  std::string clan1_tag, clan2_tag;
  std::uint32_t clan1_insignia = 0, clan2_insignia = 0;
  std::uint32_t clan1_score = 0, clan2_score = 0;
  std::uint32_t turn = 0, total_turns = 0;
  std::uint32_t turn_duration_ms = 0;
  std::string setting;  // "sand", "grass", "lava", "mire", "snow" or "wasteland"
  std::uint32_t flags = 0;
};

class ClanWar : public ClanWarRecord {
 public:
  // What players can do in a turn, each once: move, weaken an enemy, strengthen a friend
  enum Action : std::uint32_t { CLANWAR_ACTION_MOVE, CLANWAR_ACTION_DEBUFF, CLANWAR_ACTION_BUFF };

  explicit ClanWar(const runtime::Record& raw);  // {"id", "snapshot"}; throws if the record is broken

  runtime::RecordPtr map_raw;              // for WorldMap::fillupUsingMapFile; null if the record has no map
  std::uint32_t turns_data_available = 0;  // number of states in the history
  std::vector<ClanWarPlayer> players;  // both teams, the first one first; empty if the record has no players
  std::optional<ClanWarResults> final_results;  // not set while the war lasts

  ClanWarPlayer* findPlayer(std::string_view qvuid);            // null if the player doesn't take part
  ClanWarPlayer* findPlayerAt(std::int32_t x, std::int32_t y);  // the living player in this cell, or null
  // Returns the milliseconds until the current turn ends; not set before the war or after its last turn.
  // `now_ms` is the server's Unix time.
  std::optional<double> nextTurnIsMs(double now_ms) const;

 private:
  void readPlayers(const runtime::Record& snapshot, const runtime::Record& infos);
};

// A war's id contains everything that a list of wars shows:
// "clan1@power1@insignia1@clan2@power2@insignia2@setting@map size@start in Unix seconds".
struct ClanWarId {
  struct Side {
    std::string tag;
    std::uint32_t power = 0, insignia = 0;
  };
  static std::optional<ClanWarId> parse(std::string_view id);  // not set if the id is malformed

  std::array<Side, 2> sides;
  std::string setting;
  std::uint32_t map_size = 0;  // width and height in cells
};

}  // namespace lobby
