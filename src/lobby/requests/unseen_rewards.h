// Rewards that the player hasn't seen yet, because the game was closed or in the background when they
// arrived. They are shown once the player is in the kingdom, where their dialogs cover nothing. The server
// has credited them already.
#pragma once

#include <deque>
#include <functional>

#include "lobby/requests/stored_requests.h"

namespace lobby {

class Client;

class UnseenRewards {
 public:
  struct Reward {
    NumberedRequest report;  // whose answer contains the reward; the next run of the program repeats it
    runtime::RecordPtr answer;
    bool is_dialog_open;  // opened by the report's callback, but the game is still in the background
  };
  // `on_seen` is called when rewards have left the list, and has to store the others.
  UnseenRewards(Client& client, std::function<void()> on_seen)
      : client_(client), on_seen_(std::move(on_seen)) {}

  void add(Reward reward) { rewards_.push_back(std::move(reward)); }
  void clear() { rewards_.clear(); }
  const std::deque<Reward>& all() const { return rewards_; }
  // Called in every frame. Shows the first reward if `may_disturb` is true and the player is idle in the
  // kingdom.
  void update(bool may_disturb);

 private:
  void removeSeen();
  Reward takeNext();

  Client& client_;
  const std::function<void()> on_seen_;
  std::deque<Reward> rewards_;
};

}  // namespace lobby
