// Simulates an advertisement service, so that videos and banners can be tried on a computer.
#pragma once

#include <functional>
#include <memory>

#include "gui/symbol.h"
#include "platform/ads_manager.h"
#include "platform/test_store.h"

namespace lobby {

class Client;

class TestAdverts : public platform::IAdsManagerAPI {
 public:
  TestAdverts(Client& client, platform::TestStore& store) : client_(client), store_(store) {}

  void init(const std::string&, const std::string&, const std::optional<std::string>&) override {}
  bool rewardedVideoReady() const override { return !video_; }
  void startRewardedVideo(std::function<void(bool watched)> callback) override;
  void mediaBanner(bool shown) override;
  std::uint32_t adsCapabities() const override {
    return platform::AdsManagerCapabilities::HAS_MEDIABANNERS |
           platform::AdsManagerCapabilities::HAS_REWARDEDVIDEOS;
  }

 private:
  class Video;
  void payReward(const std::function<void(bool)>& callback);

  Client& client_;
  platform::TestStore& store_;
  std::shared_ptr<runtime::Container> video_;  // null if no video is running
  std::shared_ptr<gui::Symbol> banner_;
};

}  // namespace lobby
