// Offers to watch a video for a reward. They exist only where the device has advertisements.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "lobby/rules/regenerating_pool.h"

namespace lobby {

class Client;
class StorePurchases;

class RewardedVideos {
 public:
  RewardedVideos(Client& client, StorePurchases& store);

  // Whether one may be offered now: to whoever hasn't paid for a while, and has points left
  bool ready() const;
  std::optional<double> nextPointRegenTime() const;  // seconds; none: the points are full
  void consumePoints(std::uint32_t amount);

  // Asks the player and shows him the video. The type is a RewardedVideoType, the resource what the offer
  // shows. Where the server refuses, the call-back doesn't come, so nobody may wait for it.
  void showRewardedVideo(const std::string& type, const std::string& resource, std::uint32_t amount,
                         std::function<void(bool rewarded)> on_result = {});

 private:
  void play(const std::function<void(bool)>& on_result);
  RegeneratingPool pool() const;

  Client& client_;
  StorePurchases& store_;
  const RegeneratingPool::Rate rate_;
};

}  // namespace lobby
