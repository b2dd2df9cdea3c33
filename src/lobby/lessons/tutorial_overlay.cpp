#include "lobby/lessons/tutorial_overlay.h"

#include <cmath>
#include <numbers>

#include "core/formats.h"
#include "lobby/client.h"
#include "runtime/filter.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::DisplayObject, runtime::Point, runtime::Rectangle;

static constexpr double overlay_width = 1280;  // units

// A little brighter than the button's own colours
static std::shared_ptr<runtime::ColorFilter> brightFilter() {
  constexpr double contrast = 1.25;
  constexpr double light = 40, less_blue_light = 30;  // added to colours from 0 to 255
  return std::make_shared<runtime::ColorFilter>(runtime::ColorMatrix{
      contrast, 0,        0,        0, light,            // red
      0,        contrast, 0,        0, light,            // green
      0,        0,        contrast, 0, less_blue_light,  // blue
      0,        0,        0,        1, 0                 // alpha
  });
}

static std::shared_ptr<runtime::Glow> whiteHalo() {
  const auto halo = std::make_shared<runtime::Glow>();
  halo->blurX = halo->blurY = 8;
  halo->strength = 2;
  return halo;
}

static void letClicksThrough(runtime::Container& decoration) {
  decoration.touchable = false;
  decoration.touchableChildren = false;
}

Tutorial::Overlay::Overlay(Client& client, std::function<void()> on_skip)
    : client_(client),
      reward_counter_(client.loop.clock, /*value=*/0, /*unitsPerSecond=*/500, core::easing::circ_in),
      blink_(brightFilter()),
      halo_(whiteHalo()),
      spotlight_(make<Spotlight>(client.gui)),
      wg_tip_(scaled_.make<gui::Symbol>(client.gui, "asset_mc_tutorial_tip")),
      wg_arrow_(scaled_.make<gui::Symbol>(client.gui, "asset_mc_tutorial_arrow")),
      wg_control_notice_(scaled_.make<gui::Symbol>(client.gui, "asset_mc_tutorial_control_notice")),
      wg_control_(scaled_.make<gui::Symbol>(client.gui, "asset_mc_tutorial_control")) {
  letClicksThrough(spotlight_);
  letClicksThrough(wg_arrow_);
  letClicksThrough(wg_control_notice_);
  btn_skip_.onClick(std::move(on_skip));
  btn_fullscreen_.visible = !client.device.mobile();  // phones have no window
  btn_fullscreen_.onClick([&client] {
    bool& is_full_screen = client.application.stage.fullScreen;
    is_full_screen = !is_full_screen;
  });
  btn_sound_turnoff_.onClick([this] { switchSound(false); });
  btn_sound_turnon_.onClick([this] { switchSound(true); });
  visible = false;  // until the first step
}

// Draws the step's shade, arrow and glow, which move with the time.
void Tutorial::Overlay::show(const Step& step, double time) {
  spotlight_.visible = is_shade_allowed_;
  if (is_shade_allowed_) light(step.spot);

  const bool has_arrow = step.spot && step.arrow_angle;
  wg_arrow_.visible = has_arrow;
  wg_control_notice_.visible = has_arrow && step.press_and_hold;
  if (has_arrow) placeArrow(*step.spot, *step.arrow_angle, time);
  const std::shared_ptr<DisplayObject> target = step.target.lock();
  if (target) glow(*target, time);
  placeSkipButton(step.spot);

  const bool is_dim = std::sin(6 * time) < 0;  // lets the request for a tap blink
  wg_tap_notification_.alpha = is_dim ? 0.4 : 1;
  updateReward();
}

// The tip

void Tutorial::Overlay::showTip(const Tip& tip, bool can_be_tapped) {
  wg_tip_.visible = !tip.text.en.empty();
  lbl_text_.setText(client_.language.tr(tip.text));
  wg_tap_notification_.visible = can_be_tapped;
  wg_tip_.setClickable(can_be_tapped);
  stick_to_top_ = tip.stick_to_top;
  layout();
}

// Places texts and controls in units: the stage is always `overlay_width` units wide.
void Tutorial::Overlay::layout() {
  const runtime::Stage& stage = client_.application.stage;
  const double pixels_per_unit = stage.stageWidth() / overlay_width;
  scaled_.setScale(pixels_per_unit);

  // The edges of the area that no notch of the device covers, in units
  const auto& [left_pixels, top_pixels, right_pixels, bottom_pixels] = client_.frame.safe_area_insets;
  const double left = left_pixels / pixels_per_unit;
  const double top = top_pixels / pixels_per_unit;
  const double right = overlay_width - right_pixels / pixels_per_unit;
  const double bottom = (stage.stageHeight() - bottom_pixels) / pixels_per_unit;
  wg_control_.setPosition({right, top});

  wg_tip_.setScale(tipScale(bottom));
  const double tip_height = wg_tip_.bounds().height * wg_tip_.scaleY;
  const double tip_bottom = stick_to_top_ ? top + tip_height : bottom;
  wg_tip_.setPosition({left, tip_bottom});  // its origin is the lower left corner
}

// At scale 1, the tip is as wide as the stage. `bottom` is the lower edge of the visible area, in units.
double Tutorial::Overlay::tipScale(double bottom) const {
  double scale = 1;
  if (stick_to_top_) scale = 0.8;                  // the controls need room beside the tip
  constexpr double usual_height = 720;             // units, on a 16:9 display
  scale = std::min(scale, bottom / usual_height);  // smaller on lower displays

  const auto& [left_pixels, top_pixels, right_pixels, bottom_pixels] = client_.frame.safe_area_insets;
  const double covered_pixels = left_pixels + right_pixels;  // by notches
  const double covered_share = covered_pixels / client_.application.stage.stageWidth();
  return scale * (1 - covered_share);
}

// What the step points at

// Darkens everything except the spot, or the whole stage if there is none. How dark it gets is only decided
// when the light moves: nothing flickers when a dialog opens during the step.
void Tutorial::Overlay::light(const std::optional<Rectangle>& spot) {
  const runtime::Stage& stage = client_.application.stage;
  const Point stage_size{double(stage.stageWidth()), double(stage.stageHeight())};
  if (spotlight_.isAt(spot, stage_size)) return;
  spotlight_.alpha = darkness(/*has_spot=*/spot.has_value());
  spotlight_.moveTo(spot, stage_size, /*pixels_per_unit=*/scaled_.scaleX);
}

// The background is darkest while a control is highlighted and explained. Without an explanation it is
// lighter, because the player may still be looking at the result of the previous step. It is also lighter
// if no control is highlighted, because something may be happening behind the text. An open dialog already
// darkens the rest of the screen.
double Tutorial::Overlay::darkness(bool has_spot) const {
  if (client_.frame.modalDialog()) return 0.12;
  if (!has_spot) return 0.45;
  return wg_tip_.visible ? 0.62 : 0.35;
}

// Lets the arrow swing beside the spot. `side` is the arrow's side in degrees: 0 right, 90 above.
void Tutorial::Overlay::placeArrow(const Rectangle& spot, double side, double time) {
  const double pixels_per_unit = scaled_.scaleX;
  const Point center{spot.center().x / pixels_per_unit, spot.center().y / pixels_per_unit};
  const double spot_radius = std::min(spot.width, spot.height) / 2 / pixels_per_unit;
  const double swing = (std::sin(5 * time) + 1) / 2;  // 0 to 1 and back; at 1 the arrow touches the spot
  constexpr double arrow_travel = 50;
  const double distance = spot_radius + arrow_travel * (1 - core::easing::cubic_out(swing));

  const double angle = side * std::numbers::pi / 180;
  const Point direction{std::cos(angle), -std::sin(angle)};  // from the spot to the arrow
  wg_arrow_.setPosition({center.x + direction.x * distance, center.y + direction.y * distance});
  const double angle_to_spot = std::atan2(-direction.y, -direction.x);
  constexpr double picture_angle = std::numbers::pi / 2;  // the picture points down
  wg_arrow_.rotation = angle_to_spot - picture_angle;

  constexpr double beside_spot = 50;
  wg_control_notice_.setPosition({center.x + beside_spot, center.y});
}

void Tutorial::Overlay::glow(DisplayObject& target, double time) {
  const bool is_button = dynamic_cast<gui::Button*>(&target) != nullptr;
  if (!is_button) {
    halo_->alpha = (std::sin(3 * time) + 1) / 2;
    runtime::addOnce(target.filters, halo_);
    return;
  }
  const bool is_lit = std::sin(5 * time) > 0;
  if (is_lit) {
    runtime::addOnce(target.filters, blink_);
  } else {
    stopGlow(target);
  }
}

void Tutorial::Overlay::stopGlow(DisplayObject& target) {
  std::erase(target.filters, blink_);
  std::erase(target.filters, halo_);
}

// Places the button below the round ones, where it doesn't cover the player's coins. It is only placed beside
// them if it would otherwise cover what the step points at, or the opponent's face in a battle.
void Tutorial::Overlay::placeSkipButton(const std::optional<Rectangle>& spot) {
  const bool covers_spot = spot && wg_skip_below_.globalBounds().intersects(*spot);
  const bool is_beside = covers_spot || client_.battles.running();
  const DisplayObject& place = is_beside ? wg_skip_beside_ : wg_skip_below_;
  btn_skip_.setPosition({place.x, place.y});
}

// The reward

void Tutorial::Overlay::resetRewardCounter() {
  const double step_reward = client_.session->server_vars.TUTORIAL_STEP_REWARD;
  reward_counter_.setInstant(step_reward);
}

void Tutorial::Overlay::IncreaseReward(int steps) {
  const double step_reward = client_.session->server_vars.TUTORIAL_STEP_REWARD;
  const double new_reward = reward_counter_.target() + steps * step_reward;
  reward_counter_.setTarget(new_reward);  // counts up to it
  constexpr runtime::Rgb pulse_color = 0x3B281D;
  constexpr double pulse_duration = 0.6;  // seconds
  gui::PulseTextColor(client_.gui, lbl_reward_, reward_color_, pulse_color, pulse_duration,
                      "tutorial reward");
}

// Called in every frame, since the number counts up when a step ends.
void Tutorial::Overlay::updateReward() {
  const auto coins = static_cast<std::uint32_t>(reward_counter_.value());
  if (coins != shown_coins_) lbl_reward_.setText(core::FormatPrice(coins));
  shown_coins_ = coins;
}

// The sound

void Tutorial::Overlay::switchSound(bool on) {
  client_.setSoundOn(on);
  updateSoundButton();
}

// Only shows the button that changes the current state.
void Tutorial::Overlay::updateSoundButton() {
  btn_sound_turnoff_.visible = client_.options.sound_on;
  btn_sound_turnon_.visible = !client_.options.sound_on;
}

}  // namespace lobby
