#include "lobby/test_adverts.h"

#include <cmath>

#include "gui/button.h"
#include "gui/text_field.h"
#include "lobby/client.h"
#include "platform/static_config.h"
#include "runtime/shape.h"

namespace lobby {

static constexpr double videoLength = 5000;

void TestAdverts::startRewardedVideo(std::function<void(bool)> callback) {
  callback_ = std::move(callback);
  client_.frame.locked = true;
  end_ = client_.application.clock->milliseconds() + videoLength;
  video_ = std::make_shared<runtime::Container>();
  video_->make<runtime::Shape>();
  screen_ = std::make_shared<gui::Symbol>(client_.gui, "test_video");
  video_->addChild(screen_);
  client_.application.stage.addChild(video_);
  layout();
  resized_ = client_.application.stage.resized.add([this] { layout(); });
  close_ =
      gui::addClickListener(client_.gui, screen_->button("btn_close"), [this](const auto&) { end(false); });
  frames_ = client_.application.stage.frame.add([this](double) {
    const double left = end_ - client_.application.clock->milliseconds();
    if (left <= 0) return end(true);
    screen_->textField("lbl_timer").setText(std::to_string(static_cast<int>(std::ceil(left / 1000))));
  });
}

void TestAdverts::layout() {
  const double width = client_.application.stage.stageWidth(),
               height = client_.application.stage.stageHeight();
  auto& shade = dynamic_cast<runtime::Shape&>(video_->childAt(0));
  shade.clear();
  shade.rectangle({0, 0, width, height}, 0x10141C);
  namespace Config = platform::StaticConfig;
  const double scale = std::min(width / Config::DESIGNTIME_WIDTH, height / Config::DESIGNTIME_HEIGHT);
  screen_->setScale(scale);
  screen_->setPosition(
      {(width - screen_->bounds().width * scale) / 2, (height - screen_->bounds().height * scale) / 2});
}

void TestAdverts::end(bool watched) {
  client_.frame.locked = false;
  frames_.remove();
  resized_.remove();
  close_.remove();
  video_->removeFromParent();
  client_.application.release(std::exchange(video_, nullptr));
  const auto callback = std::exchange(callback_, {});
  if (!watched) return callback(false);
  const std::string payload = platform::InappPurchaseAttachment::MakePayload(
      client_.launcher.currentAccount()->login_api->loginPlatform(), client_.session->user_profile.uid);
  store_.pay("video", payload, [callback](const std::string* paid) { callback(paid); });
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
