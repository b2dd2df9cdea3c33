// The interface to the advertisements of a platform that has any.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace platform {

struct AdsManagerCapabilities {
  enum : std::uint32_t { HAS_MEDIABANNERS = 1, HAS_REWARDEDVIDEOS = 2 };
};

class IAdsManagerAPI {
 public:
  virtual ~IAdsManagerAPI() = default;
  // Called once, after the first login. The gender is "male" or "female".
  virtual void init(const std::string& qvuid, const std::string& gender,
                    const std::optional<std::string>& age) = 0;
  virtual bool rewardedVideoReady() const = 0;
  // The ad service itself notifies the game server when a video was watched to its end.
  virtual void startRewardedVideo(std::function<void(bool watched)> callback) = 0;
  virtual void mediaBanner(bool shown) = 0;
  virtual std::uint32_t adsCapabities() const = 0;  // flags of AdsManagerCapabilities
};

}  // namespace platform
