#include "lobby/start/preloader.h"

#include <cmath>

namespace lobby {

static constexpr double design_height = 621;  // of the layout; `layout` fits it into the stage

// Moves the pivot to the object's middle, but not the object.
static runtime::DisplayObject& centered(runtime::DisplayObject& object) {
  object.pivotX = object.width() / 2;
  object.pivotY = object.height() / 2;
  object.x += object.pivotX;
  object.y += object.pivotY;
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
  constexpr double half_a_tooth = 0.35;     // radians, for the last gear
  gears_[2].wheel.rotation = half_a_tooth;  // its teeth then fit between those of the gear before
  frame_ = gui.application.stage.frame.add([this](double seconds) { animate(seconds); });
  resized_ = gui.application.stage.resized.add([this] { layout(); });
  layout();
}

PreloaderScreen::~PreloaderScreen() {
  removeChildren();  // they use the pictures
  gui.pictures.forgetUnused();
}

void PreloaderScreen::setLoadingProgress(double progress) {
  if (!light_) {
    light_ = std::make_shared<runtime::Shape>();
    light_->blendMode = runtime::BlendMode::add;
    addChildAt(light_, 1);  // directly above the background
  }
  // The light is wide and flat at first. It becomes narrower and higher as it gathers on the title.
  const runtime::Point title = displayObject("wg_title_en").position();
  const double half_width = title.x * (1 - progress);
  constexpr double final_height = 95;
  const double height = final_height * progress;
  const double left = title.x - half_width;
  const double top = title.y - height / 2;
  light_->clear();
  light_->rectangle({left, top, 2 * half_width, height}, /*color=*/0xFFFFFF, /*alpha=*/0.1);
}

// Called in each frame. Makes the lantern flicker, and turns the gears.
void PreloaderScreen::animate(double seconds) {
  // Unix time is so large that the smallest change of the speed leads to another brightness. So the light
  // doesn't swing, but flickers at random.
  const double now = gui.application.clock->unixTime() / 1000;
  const double random_speed = 5 + gui.application.random.next() * 0.5;
  const double flickering = std::sin(now * random_speed);  // -1 to 1
  constexpr double average_brightness = 0.75, max_deviation = 0.25;
  glow_.alpha = average_brightness + max_deviation * flickering;

  // Gears that touch each other move equally far, so those with more teeth turn more slowly.
  constexpr double speed_with_one_tooth = 8;  // radians per second
  const double rotation_with_one_tooth = speed_with_one_tooth * seconds;
  for (const Gear& gear : gears_) gear.wheel.rotation += rotation_with_one_tooth / gear.teeth;
}

// Called at first and whenever the window's size has changed. Scales the screen to the stage's height, and
// puts it into the middle.
void PreloaderScreen::layout() {
  const runtime::Stage& stage = gui.application.stage;
  const double scale = stage.stageHeight() / design_height;
  const double width = bounds().width * scale;
  setScale(scale);
  x = (stage.stageWidth() - width) / 2;

  // The logo stays near the stage's lower right corner, at its original size. Its pivot is half that size.
  constexpr double right_edge = 0.97, lower_edge = 0.97;  // as fractions of the stage
  const double logo_x = stage.stageWidth() * right_edge - logo_.pivotX;
  const double logo_y = stage.stageHeight() * lower_edge - logo_.pivotY;
  logo_.setScale(1 / scale);
  logo_.setPosition({(logo_x - x) / scale, logo_y / scale});  // relative to this screen, which is scaled
}

}  // namespace lobby
