// What the game has shown to each player. The next login must contain it, however the player left the game.
#pragma once

#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>

#include "lobby/data/game_session.h"
#include "sight.h"

namespace lobby {

class Memory {
 public:
  // Remembers what the player owns when the game ends. `all` is false if something may still be added until
  // the next login, such as a reward. Even then, nothing may be missing.
  void rememberHoldings(GameSession& session, bool all);
  // Called when a battle's last box shows the result.
  void sawResult(GameSession& session, bool was_duel, bool was_won);
  void sawMap(const std::string& player, Places explored);

  // Forgets a player who may have been raided since, or whose last tap has an unknown result.
  void forget(const std::string& player) { players_.erase(player); }
  void forgetAll() { players_.clear(); }

  // Returns what the current session lacks, or "" if it lacks nothing. `record` is the player's record on the
  // server.
  std::string missing(GameSession& session, const runtime::Record& record) const;
  void forgetAllButMap(const std::string& player);

 private:
  struct Owned {
    runtime::Record things;
    bool all;
  };
  struct Result {
    bool was_duel, was_won;
    runtime::Record before;
  };
  struct Known {
    std::optional<Owned> owned;
    std::optional<Result> result;
    Places explored;
  };
  std::map<std::string, Known> players_;
};

}  // namespace lobby
