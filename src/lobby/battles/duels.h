// What the server says when a duel is over: applied to the player's record, and shown.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "lobby/battles/battle_data.h"

namespace lobby {

class Client;
struct DuelResults;

class Duels {
 public:
  explicit Duels(Client& client) : client_(client) {}

  // `on_close` is called once, when all has been shown; also when there are no results.
  void queryAndShowDuelResults(const std::string& uuid, std::function<void()> on_close,
                               const runtime::RecordPtr& extra = {});
  // The same for a duel that ended while the program wasn't running. The player's record has its gains
  // already.
  void showLastDuel(const std::string& uuid, std::function<void()> on_close);
  // Results that have come for an earlier run. The server tells those of the last duel alone, and he may have
  // fought another since.
  void showUnseen(const std::string& uuid, const runtime::RecordPtr& answer);

 private:
  struct Fetch {
    std::string uuid;
    runtime::RecordPtr extra;
    bool is_recorded;  // in the player's record, as the login brought it
  };
  void fetch(Fetch what, std::function<void()> on_close);
  void setTotals(const runtime::Record& answer, const DuelResults& results);
  void applyChanges(const DuelResults& results);  // what has no total in the answer: bonuses, victories
  void show(const runtime::RecordPtr& answer, const DuelResults& results, std::function<void()> on_close);
  // `next` follows when the player closes the results, `on_close` if he leaves them for the shop.
  void showBonuses(DuelResults results, std::function<void()> next, std::function<void()> on_close);
  void showResults(const DuelResults& results, std::function<void()> next, std::function<void()> on_close);

  Client& client_;
  std::string shown_;  // the last duel whose results he has seen
};

}  // namespace lobby
