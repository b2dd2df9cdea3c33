// What the server says when a duel is over: applied to the player's record, and shown.
#pragma once

#include <functional>
#include <memory>
#include <optional>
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
  // Of a duel that the last run of the program didn't see the end of. The login brought what it changed.
  void showLastDuel(const std::string& uuid, std::function<void()> on_close);
  // Asks again for those that couldn't be fetched.
  void fetchMissedResults();

 private:
  struct Fetch {
    std::string uuid;
    runtime::RecordPtr extra;
    bool isRecorded;  // in the player's record, as the login brought it
    std::string player;
  };
  void fetch(Fetch what, std::function<void()> on_close);
  void setTotals(const runtime::Record& answer, const DuelResults& results);
  void count(const DuelResults& results);  // what no total says
  void show(const runtime::RecordPtr& answer, const DuelResults& results, std::function<void()> on_close);
  // `next`: once the results are closed; `on_close`: instead, when he goes to the shop
  void showBonuses(DuelResults results, std::function<void()> next, std::function<void()> on_close);
  void showResults(const DuelResults& results, std::function<void()> next, std::function<void()> on_close);

  Client& client_;
  std::optional<Fetch> missed_;
};

}  // namespace lobby
