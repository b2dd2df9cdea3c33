// What his games have shown to each player. However he left them, his next login has to hold it.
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
  // What he owns as his game ends. `all`: nothing was on its way. Otherwise what he has won or paid for may
  // still come, but nothing goes.
  void rememberHoldings(GameSession& session, bool all);
  void sawResult(GameSession& session, bool was_duel, bool was_won);  // in a battle's last box
  void sawMap(const std::string& player, Places explored);

  // Others may have raided him, or nobody knows what came of his last press.
  void forget(const std::string& player) { players_.erase(player); }
  void forgetAll() { players_.clear(); }

  // What the game that he sees now lacks. `record` is the server's of him. "": nothing
  std::string missing(GameSession& session, const runtime::Record& record) const;
  void forgetAllButMap(const std::string& player);  // from now on he only knows where he has been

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
