#include "lobby/test_adverts.h"

#include <cmath>

#include "gui/button.h"
#include "gui/text_field.h"
#include "lobby/client.h"
#include "lobby/start/device_alert.h"

namespace lobby {

static constexpr double video_length = 5000;  // milliseconds

// Some text in place of a video, with a timer and a button for closing.
class TestAdverts::Video : public runtime::Container {
 public:
  // `on_end` is called once, and has to remove this object.
  Video(Client& client, std::function<void(bool watched)> on_end)
      : client_(client),
        on_end_(std::move(on_end)),
        background_(make<runtime::Shape>()),
        content_(make<gui::Symbol>(client.gui, "test_video")),
        ends_at_(client.application.clock->milliseconds() + video_length) {
    layout();
    runtime::Stage& stage = client.application.stage;
    const auto on_close = [this](const runtime::PointerEvent&) { end(/*watched=*/false); };
    listeners_.push_back(stage.resized.add([this] { layout(); }));
    listeners_.push_back(gui::addClickListener(client.gui, content_.button("btn_close"), on_close));
    listeners_.push_back(stage.frame.add([this](double) { updateTimer(); }));
  }

 private:
  // Called at first and whenever the window's size has changed.
  void layout() {
    const double width = client_.application.stage.stageWidth();
    const double height = client_.application.stage.stageHeight();
    background_.clear();
    background_.rectangle({0, 0, width, height}, /*color=*/0x10141C);
    fitIntoStage(content_, client_.application.stage);
  }

  void updateTimer() {
    const double time_left = ends_at_ - client_.application.clock->milliseconds();
    if (time_left <= 0) return end(/*watched=*/true);
    const int seconds_left = static_cast<int>(std::ceil(time_left / 1000));
    content_.textField("lbl_timer").setText(std::to_string(seconds_left));
  }

  void end(bool watched) {
    listeners_.clear();  // now, because this object is only destroyed when the turn ends
    on_end_(watched);
  }

  Client& client_;
  const std::function<void(bool watched)> on_end_;
  runtime::Shape& background_;
  gui::Symbol& content_;
  const double ends_at_;  // in milliseconds of the device's clock
  std::vector<runtime::Listener> listeners_;
};

// Called when the player has accepted a video.
void TestAdverts::startRewardedVideo(std::function<void(bool)> callback) {
  client_.frame.player_waits = true;
  const auto on_end = [this, callback = std::move(callback)](bool watched) {
    client_.frame.player_waits = false;
    video_->removeFromParent();
    client_.application.destroyLater(std::exchange(video_, nullptr));
    if (watched) {
      payReward(callback);
    } else {
      callback(false);
    }
  };
  video_ = std::make_shared<Video>(client_, on_end);
  client_.application.stage.addChild(video_);
}

// The test store credits the reward like a purchase.
void TestAdverts::payReward(const std::function<void(bool)>& callback) {
  // The payload tells the server which player gets the reward.
  const std::uint32_t login_platform = client_.launcher.currentAccount()->login_api->loginPlatform();
  const std::string& uid = client_.session->user_profile.uid;
  const std::string payload = platform::InappPurchaseAttachment::MakePayload(login_platform, uid);
  const auto on_paid = [callback](const std::string* receipt) {
    const bool is_rewarded = receipt != nullptr;
    callback(is_rewarded);
  };
  store_.pay("video", payload, on_paid);
}

// Called when the banner has to appear or disappear. Shows it in the middle of the stage's lower edge.
void TestAdverts::mediaBanner(bool shown) {
  if (banner_) banner_->removeFromParent();
  banner_.reset();
  if (!shown) return;

  banner_ = std::make_shared<gui::Symbol>(client_.gui, "test_banner");
  banner_->touchable = false;
  banner_->touchableChildren = false;
  runtime::Stage& stage = client_.application.stage;
  const double left = (stage.stageWidth() - banner_->bounds().width) / 2;
  const double top = stage.stageHeight() - banner_->bounds().height;
  banner_->setPosition({left, top});
  stage.addChild(banner_);
}

}  // namespace lobby
