// The arena: a room of open offers to fight for coins.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/timer.h"
#include "server/seeker.h"

namespace server {

class Game;

class Arena {
 public:
  explicit Arena(Game& game) : game_(game) {}

  // The operations of "arena.commands"
  runtime::Record create(const std::string& player, const runtime::Record& request);
  runtime::Record accept(const std::string& player, const runtime::Record& request);
  void leave(const std::string& player);

  void offer(Seeker seeker);                             // adds an offer for the seeker's bet
  std::uint32_t betOf(const std::string& player) const;  // 0 if the player has no offer
  std::string room() const;                              // all offers as JSON, for clients

 private:
  struct Offer {
    Seeker seeker;
    runtime::RecordPtr publicData;  // as clients read it
    std::uint32_t key;              // random; clients accept the offer by it
    double visibleSince = 0;        // milliseconds
  };
  using Place = std::optional<Offer>;  // not set: free
  // Returns why the player can't bet in the arena, as a code for the client; "" if the player can.
  std::string faultOf(const Seeker& seeker) const;
  runtime::Record answerWithFault(const std::string& player, const std::string& fault);
  void rejectUnlessAffordable(const std::string& player, std::uint32_t bet);
  std::optional<Seeker> findSeeker(std::uint32_t offerKey) const;
  void addToFirstFreePlace(Offer offer);
  bool hasHiddenOffers() const;
  void swapWithFirstHidden(Place& visible);
  void rotateOffers();
  void handleChangedOffers();

  Game& game_;
  // The first few places are visible to players, and their offers stay in place while others come and go.
  // Hidden offers wait behind them.
  std::vector<Place> places_;
  runtime::DelayedCall nextRotation_;
};

}  // namespace server
