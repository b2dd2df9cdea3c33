#include "lobby/preloader.h"

#include <cmath>

namespace lobby {

static constexpr double designHeight = 621;

// Moves the pivot to the object's middle, but not the object.
static runtime::DisplayObject& centered(runtime::DisplayObject& object) {
  object.x += object.pivotX = object.width() / 2;
  object.y += object.pivotY = object.height() / 2;
  return object;
}

PreloaderScreen::PreloaderScreen(gui::Gui& gui)
    : Symbol(gui, "asset_dlg_preloader"),
      gears_{{{centered(child("wg_gears.wg_gear1")), -12},
              {centered(child("wg_gears.wg_gear2")), 16},
              {centered(child("wg_gears.wg_gear3")), -9}}},
      glow_(child("wg_glow")),
      logo_(centered(child("wg_company_logo"))) {
  const bool russian = gui.language.index() == core::Language::russian;
  displayObject("wg_title_ru").visible = russian;
  displayObject("wg_title_en").visible = !russian;
  gears_[2].wheel.rotation = 0.35;  // so that the gear's teeth fit between those of the next one
  frame_ = gui.application.stage.frame.add([this](double seconds) { animate(seconds); });
  resized_ = gui.application.stage.resized.add([this] { layout(); });
  layout();
}

PreloaderScreen::~PreloaderScreen() {
  removeChildren();
  gui.forgetUnusedPictures();
}

void PreloaderScreen::setLoadingProgress(double progress) {
  if (!progress_) {
    progress_ = std::make_shared<runtime::Shape>();
    progress_->blendMode = runtime::BlendMode::add;
    addChildAt(progress_, 1);  // directly above the background
  }
  const runtime::Point anchor = displayObject("wg_title_en").position();
  const double width = anchor.x * (1 - progress), height = 95 * progress;
  progress_->clear();
  progress_->rectangle({anchor.x - width, anchor.y - height / 2, 2 * width, height}, 0xFFFFFF, 0.1);
}

// The lantern flickers at random.
void PreloaderScreen::animate(double seconds) {
  const double now = gui.application.clock->unixTime() / 1000;
  glow_.alpha = 0.75 + 0.25 * std::sin(now * (5 + gui.application.random.next() * 0.5));
  for (const Gear& gear : gears_) gear.wheel.rotation += 8 * seconds / gear.teeth;
}

void PreloaderScreen::layout() {
  const runtime::Stage& stage = gui.application.stage;
  const double scale = stage.stageHeight() / designHeight;
  setScale(scale);
  x = (stage.stageWidth() - bounds().width * scale) / 2;
  // The logo stays in the corner, at its original size.
  logo_.setScale(1 / scale);
  logo_.setPosition({(stage.stageWidth() * 0.97 - logo_.pivotX - x) / scale,
                     (stage.stageHeight() * 0.97 - logo_.pivotY) / scale});
}

}  // namespace lobby
