#include "lobby/test_adverts.h"

#include <cmath>

#include "gui/button.h"
#include "gui/text_field.h"
#include "lobby/client.h"
#include "platform/static_config.h"

namespace lobby {

static constexpr double videoLength = 5000;  // milliseconds

void TestAdverts::startRewardedVideo(std::function<void(bool)> callback) {
  on_end_ = std::move(callback);
  client_.frame.player_waits = true;
  ends_at_ = client_.application.clock->milliseconds() + videoLength;

  video_ = std::make_shared<runtime::Container>();
  background_ = std::make_shared<runtime::Shape>();
  content_ = std::make_shared<gui::Symbol>(client_.gui, "test_video");
  video_->addChild(background_);
  video_->addChild(content_);
  runtime::Stage& stage = client_.application.stage;
  stage.addChild(video_);
  layout();

  resize_listener_ = stage.resized.add([this] { layout(); });
  close_listener_ = gui::addClickListener(client_.gui, content_->button("btn_close"),
                                          [this](const auto&) { end(/*watched=*/false); });
  frame_listener_ = stage.frame.add([this](double) { updateTimer(); });
}

// Called in each frame of the video. Ends it when its time is over.
void TestAdverts::updateTimer() {
  const double time_left = ends_at_ - client_.application.clock->milliseconds();
  if (time_left <= 0) return end(/*watched=*/true);
  const int seconds_left = static_cast<int>(std::ceil(time_left / 1000));
  content_->textField("lbl_timer").setText(std::to_string(seconds_left));
}

void TestAdverts::layout() {
  const double width = client_.application.stage.stageWidth(),
               height = client_.application.stage.stageHeight();
  background_->clear();
  background_->rectangle({0, 0, width, height}, 0x10141C);

  namespace Config = platform::StaticConfig;
  const double scale = std::min(width / Config::DESIGNTIME_WIDTH, height / Config::DESIGNTIME_HEIGHT);
  const double content_width = content_->bounds().width * scale,
               content_height = content_->bounds().height * scale;
  content_->setScale(scale);
  content_->setPosition({(width - content_width) / 2, (height - content_height) / 2});
}

void TestAdverts::end(bool watched) {
  client_.frame.player_waits = false;
  frame_listener_.remove();
  resize_listener_.remove();
  close_listener_.remove();
  video_->removeFromParent();
  client_.application.destroyLater(std::exchange(video_, nullptr));  // its close button may be calling this
  const auto on_end = std::exchange(on_end_, {});
  if (!watched) return on_end(false);

  // The test store credits the reward like a purchase.
  const std::string payload = platform::InappPurchaseAttachment::MakePayload(
      client_.launcher.currentAccount()->login_api->loginPlatform(), client_.session->user_profile.uid);
  store_.pay("video", payload, [on_end](const std::string* receipt) {
    const bool is_rewarded = receipt != nullptr;
    on_end(is_rewarded);
  });
}

void TestAdverts::mediaBanner(bool shown) {
  if (banner_) banner_->removeFromParent();
  banner_.reset();
  if (!shown) return;
  banner_ = std::make_shared<gui::Symbol>(client_.gui, "test_banner");
  banner_->touchable = banner_->touchableChildren = false;
  const runtime::Stage& stage = client_.application.stage;
  banner_->setPosition(
      {(stage.stageWidth() - banner_->bounds().width) / 2, stage.stageHeight() - banner_->bounds().height});
  client_.application.stage.addChild(banner_);
}

}  // namespace lobby
