// The arena: a room of open offers to fight for coins. Lobbies only show the first few places; if there are
// more offers, they take turns.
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

  // Requests
  std::string faultOf(const Seeker& seeker) const;
  std::optional<runtime::Record> answerIfExcluded(const Seeker& seeker);
  void rejectUnlessAffordable(const std::string& player, std::uint32_t bet);

  // Offers
  std::vector<const Offer*> offers() const;  // the visible ones first
  void add(Offer offer);
  Offer takeFirstHidden();
  void rotateOffers();
  void handleChangedOffers();

  Game& game_;
  std::vector<Place> visible_;  // offers stay in their place while others come and go
  // In the order in which they will be shown. There are only some if no visible place is free.
  std::vector<Offer> hidden_;
  runtime::DelayedCall nextRotation_;
};

}  // namespace server
