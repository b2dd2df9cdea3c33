// Fetches the results of duels, and adds them to the player's record. The server also sends them after the
// game was closed during a duel, so they can arrive late, or twice.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "lobby/battles/duel_summary.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Duels {
 public:
  explicit Duels(Client& client) : client_(client) {}

  // `on_close` is called once, after everything has been shown, even if there are no results. `extra` is the
  // battle's result, which is sent to the server.
  void queryAndShowDuelResults(const std::string& uuid, std::function<void()> on_close,
                               const runtime::RecordPtr& extra = {});
  // Shows a duel that ended while the program wasn't running. The player's record already contains its gains.
  void showLastDuel(const std::string& uuid, std::function<void()> on_close);
  // Called when the server answers a request for results that an earlier run of the program has sent. Shows
  // these results, unless the player has already seen them after the login.
  void showUnseenResults(const std::string& uuid, const runtime::RecordPtr& answer);

 private:
  struct Fetch {
    std::string uuid;
    runtime::RecordPtr extra;
    bool ended_before_login;  // true: the player's record already contains its gains
  };
  void fetch(const Fetch& duel, std::function<void()> on_close);
  void handleResults(const Fetch& duel, const runtime::RecordPtr& answer,
                     const std::function<void()>& on_close);
  void setTotals(const runtime::Record& answer, const DuelResults& results);
  // Updates the values for which the answer contains no totals, such as bonuses and victories.
  void applyChanges(const DuelResults& results);

  Client& client_;
  DuelSummary summary_{client_};
  // The uuid of the last duel whose results were shown. If the game was closed while it waited for them, the
  // next run receives them twice: it repeats the old request, see `showUnseenResults`, and it asks for the
  // last duel after the login. Only the first results are shown.
  std::string last_shown_duel_;
};

}  // namespace lobby
