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
  // Remembers what the player owns when the game ends. `isFinal` is false if something may still be added
  // until the next login, such as a reward. Even then, nothing may be missing.
  void rememberHoldings(GameSession& session, bool isFinal);
  // Called when a battle's last box shows the result.
  void rememberResult(GameSession& session, bool wasDuel, bool wasWon);
  void rememberMap(const std::string& player, Places explored);

  // Forgets a player who may have been raided since, or whose last tap has an unknown result.
  void forget(const std::string& player) { players_.erase(player); }
  void forgetAll() { players_.clear(); }
  void forgetAllButMap(const std::string& player);

  // Compares a new session with what was remembered. Returns what is wrong, or "" if nothing is. `saved` is
  // the player's record on the server.
  std::string findLoss(GameSession& session, const runtime::Record& saved) const;

 private:
  struct Holdings {
    runtime::Record values;
    bool isFinal;
  };
  struct Result {
    bool wasDuel, wasWon;
    runtime::Record progressBefore;  // what the player had achieved before the result was paid
  };
  struct Known {
    std::optional<Holdings> holdings;
    std::optional<Result> result;
    Places explored;
  };
  static std::string checkResult(const Result& result, const runtime::Record& progress);
  static std::string checkHoldings(const Holdings& before, runtime::Record now);
  static std::string checkMap(const Places& explored, const Places& saved);

  std::map<std::string, Known> players_;  // by id
};

}  // namespace lobby
