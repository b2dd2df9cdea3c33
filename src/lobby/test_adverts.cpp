#include "lobby/test_adverts.h"

#include <cmath>

#include "gui/button.h"
#include "gui/text_field.h"
#include "lobby/client.h"
#include "lobby/device_alert.h"

namespace lobby {

static constexpr double video_length = 5000;  // milliseconds

// Called when the player has accepted a video. Shows some text instead, with a timer and a button for
// closing.
void TestAdverts::startRewardedVideo(std::function<void(bool)> callback) {
  on_end_ = std::move(callback);
  client_.frame.player_waits = true;
  ends_at_ = client_.application.clock->milliseconds() + video_length;

  video_ = std::make_shared<runtime::Container>();
  background_ = std::make_shared<runtime::Shape>();
  content_ = std::make_shared<gui::Symbol>(client_.gui, "test_video");
  video_->addChild(background_);
  video_->addChild(content_);
  runtime::Stage& stage = client_.application.stage;
  stage.addChild(video_);
  layout();

  const auto on_close = [this](const runtime::PointerEvent&) { end(/*watched=*/false); };
  resize_listener_ = stage.resized.add([this] { layout(); });
  close_listener_ = gui::addClickListener(client_.gui, content_->button("btn_close"), on_close);
  frame_listener_ = stage.frame.add([this](double) { updateTimer(); });
}

// Called in each frame of the video. Ends it when its time is over.
void TestAdverts::updateTimer() {
  const double time_left = ends_at_ - client_.application.clock->milliseconds();
  if (time_left <= 0) return end(/*watched=*/true);
  const int seconds_left = static_cast<int>(std::ceil(time_left / 1000));
  content_->textField("lbl_timer").setText(std::to_string(seconds_left));
}

// Called at first and whenever the window's size has changed.
void TestAdverts::layout() {
  const double width = client_.application.stage.stageWidth();
  const double height = client_.application.stage.stageHeight();
  background_->clear();
  background_->rectangle({0, 0, width, height}, /*color=*/0x10141C);
  fitIntoStage(*content_, client_.application.stage);
}

// Closes the video. If the player has watched all of it, the reward follows.
void TestAdverts::end(bool watched) {
  client_.frame.player_waits = false;
  frame_listener_.remove();
  resize_listener_.remove();
  close_listener_.remove();
  video_->removeFromParent();
  client_.application.destroyLater(std::exchange(video_, nullptr));  // its close button may be calling this

  const auto on_end = std::exchange(on_end_, {});
  if (!watched) return on_end(false);

  // The test store credits the reward like a purchase. The payload tells the server which player gets it.
  const std::uint32_t login_platform = client_.launcher.currentAccount()->login_api->loginPlatform();
  const std::string& uid = client_.session->user_profile.uid;
  const std::string payload = platform::InappPurchaseAttachment::MakePayload(login_platform, uid);
  const auto on_paid = [on_end](const std::string* receipt) {
    const bool is_rewarded = receipt != nullptr;
    on_end(is_rewarded);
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
