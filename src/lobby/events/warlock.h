// The warlock's game: catalysts for a chance to win shards of one of his cards.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace lobby {

class Client;
class Screen_WarlockEvent;

class Warlock {
 public:
  explicit Warlock(Client& client);
  void showWarlock();

 private:
  std::string findTarget() const;  // the card of this hour; "": there is none
  void refill_attempt();
  void showWaiting(bool after_reveal);
  void bet();
  void shuffle();
  void on_reveal(std::size_t cup);
  std::uint32_t price() const;

  Client& client_;
  std::string target_;
  // Set between the bet and the choice of a cup: the card, or "" for nothing.
  std::optional<std::string> prize_;
};

}  // namespace lobby
