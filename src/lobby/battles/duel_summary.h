// Shows what a duel has brought, one box after another: a new league, the bonuses of cards, the results, a
// chest, and after a victory the request to rate the game. Each box is only opened if there is something to
// show, and calls the next one when it closes.
#pragma once

#include <functional>

#include "lobby/data/duel_results.h"
#include "runtime/record.h"

namespace lobby {

class Client;

struct FinishedDuel {
  runtime::RecordPtr answer;  // contains the results, and perhaps a chest and a new league
  DuelResults results;
  std::function<void()> on_close;  // called once everything has been shown

  bool isWon() const;
};

class DuelSummary {
 public:
  explicit DuelSummary(Client& client) : client_(client) {}
  void show(const FinishedDuel& duel);

 private:
  void showBonuses(FinishedDuel duel);
  void showResults(const FinishedDuel& duel);
  void explainMMR();
  void showChest(const FinishedDuel& duel);
  void proposeToRate(const FinishedDuel& duel);

  Client& client_;
};

}  // namespace lobby
