// Duels against other players: the search for an opponent, and what the server says when they are over.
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
  explicit Duels(Client& client);
  ~Duels();

  void search();  // with a complete deck, otherwise the player is asked to complete it
  // Applies and shows a duel's results. `on_close` is called once, also when there are none.
  void queryAndShowDuelResults(const std::string& uuid, std::function<void()> on_close,
                               const runtime::RecordPtr& extra = {});

 private:
  class Search;
  void apply(const runtime::Record& answer, const DuelResults& results);
  void show(const DuelResults& results, std::function<void()> on_close);

  Client& client_;
  std::unique_ptr<Search> search_;
};

// The matchmaker's word for a battle. Throws std::runtime_error that names what is wrong with it.
BattleData readDuel(const runtime::Record& push);

}  // namespace lobby
