// Offers videos for rewards. Only exists on devices with advertisements. Settings, layouts and requests call
// these rewarded ads "rewads".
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

  // Whether a video may be offered now. Only players who haven't paid for a while and have points left may
  // watch one.
  bool ready() const;
  // Returns the seconds until the player gets the next point; not set if no points are missing.
  std::optional<double> nextPointRegenTime() const;
  void consumePoints(std::uint32_t amount);

  // Offers the player a video and plays it. `type` is a RewardedVideoType; the offer shows `amount` and
  // `resource`. `on_result` gets true when the player has seen the reward, and false if there is none, for
  // instance after declining the offer. It isn't called if the request for the video fails or the server has
  // none for the player; a notice says so instead.
  void showRewardedVideo(const std::string& type, const std::string& resource, std::uint32_t amount,
                         std::function<void(bool rewarded)> on_result = {});

 private:
  using ResultCallback = std::function<void(bool rewarded)>;
  void requestVideo(const std::string& type, std::uint32_t amount, const ResultCallback& on_result);
  void play(const ResultCallback& on_result);
  RegeneratingPool pool() const;

  Client& client_;
  StorePurchases& store_;
  const RegeneratingPool::Rate rate_;
};

}  // namespace lobby
