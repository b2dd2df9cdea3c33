// The search for an opponent, and the way to the duel.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace lobby {

class Client;

class Matchmaking {
 public:
  explicit Matchmaking(Client& client);
  ~Matchmaking();

  void search();  // with a complete deck, otherwise the player is asked to complete it

 private:
  class Search;
  bool hasAllUnits();
  // Whether to take along more golden cards. False: there is nothing to offer.
  bool offerGoldenCards();
  void saveDeckWith(const std::vector<std::string>& cards, std::function<void()> on_saved);
  void enqueue();

  Client& client_;
  std::unique_ptr<Search> search_;
};

}  // namespace lobby
