// What the game has shown to each player. However it was left, the next login must contain it.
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
  // What the player owns when the game ends. `all` is false if answers were pending: then something may still
  // be added, but nothing may be missing.
  void rememberHoldings(GameSession& session, bool all);
  void sawResult(GameSession& session, bool was_duel, bool was_won);  // once a battle's last box shows it
  void sawMap(const std::string& player, Places explored);

  // For players who may have been raided, or whose last tap has an unknown result
  void forget(const std::string& player) { players_.erase(player); }
  void forgetAll() { players_.clear(); }

  // What the current session lacks; "" if nothing. `record` is the player's record on the server.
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
