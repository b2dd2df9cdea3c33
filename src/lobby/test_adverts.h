// Simulates an advertisement service, so that videos and banners can be tried on a computer.
#pragma once

#include <memory>

#include "gui/symbol.h"
#include "platform/ads_manager.h"
#include "platform/test_store.h"
#include "runtime/shape.h"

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
  void layout();
  void updateTimer();
  void end(bool watched);

  Client& client_;
  // Used to report watched videos to the server, in the same way as payments.
  platform::TestStore& store_;
  std::shared_ptr<runtime::Container> video_;  // contains the two objects below; null if no video is running
  std::shared_ptr<runtime::Shape> background_;
  std::shared_ptr<gui::Symbol> content_;
  std::shared_ptr<gui::Symbol> banner_;
  double ends_at_ = 0;  // when the video ends, in milliseconds of the device's clock
  std::function<void(bool watched)> on_end_;
  runtime::Listener frame_listener_, resize_listener_, close_listener_;
};

}  // namespace lobby
