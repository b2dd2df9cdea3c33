// The arena: a room of open offers to fight for coins.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/timer.h"
#include "server/duels.h"

namespace server {

class Arena {
 public:
  explicit Arena(Game& game) : game_(game) {}

  // The operations of "arena.commands"
  runtime::Record create(const std::string& player, const runtime::Record& request);
  runtime::Record accept(const std::string& player, const runtime::Record& request);
  void leave(const std::string& player);

  void offer(Seeker seeker);
  std::uint32_t betOf(const std::string& player) const;  // 0: he offers none
  std::string room() const;                              // as clients read it

 private:
  struct Offer {
    Seeker seeker;
    runtime::RecordPtr shown;
    std::uint32_t key;
    double seenSince = 0;
  };
  using Place = std::optional<Offer>;
  // Why lobbies can't fight him here, or he can't keep them waiting; "": he may
  std::string faultOf(const Seeker& seeker) const;
  runtime::Record refuse(const std::string& player, const std::string& fault);
  void demandCoins(const std::string& player, std::uint32_t bet);
  void showNextAt(Place& place);  // the next one that nobody sees yet
  void takeTurns();
  void tellRoom();

  Game& game_;
  std::vector<Place> places_;  // offers keep theirs, while others look at them; behind these they wait
  runtime::DelayedCall turn_;
};

}  // namespace server
