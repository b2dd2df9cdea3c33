#include "lobby/lessons/tutorial.h"

#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>

#include "core/formats.h"
#include "gui/button.h"
#include "gui/panel.h"
#include "gui/text_field.h"
#include "gui/tools.h"
#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "runtime/filter.h"
#include "runtime/lists.h"
#include "runtime/shape.h"

namespace lobby {

using runtime::DisplayObject, runtime::Point, runtime::PointerEvent, runtime::Rectangle;

// The layer above all others while a step is shown. Its dark background is in pixels of the stage. Texts and
// controls are scaled as if the stage were 1280 pixels wide.
class Tutorial::Overlay : public runtime::Container {
 public:
  static constexpr double width = 1280;

  explicit Overlay(Client& client) : client_(client) {
    letClicksThrough(shade_);
    letClicksThrough(wg_arrow_);
    letClicksThrough(wg_control_notice_);
    btn_fullscreen_.visible = !client.device.mobile();  // phones have no window
    btn_fullscreen_.onClick([&client] {
      bool& is_full_screen = client.application.stage.fullScreen;
      is_full_screen = !is_full_screen;
    });
    btn_sound_turnoff_.onClick([this] { switchSound(false); });
    btn_sound_turnon_.onClick([this] { switchSound(true); });
    visible = false;  // until the first step
  }

  // The reward of the first step is shown from the beginning. Each finished step adds the same amount.
  void resetRewardCounter() { reward_counter_.setInstant(step_reward()); }
  void IncreaseReward(int steps = 1) {
    const double new_reward = reward_counter_.target() + steps * step_reward();
    reward_counter_.setTarget(new_reward);  // counts up to it
    constexpr runtime::Rgb pulse_color = 0x3B281D;
    constexpr double pulse_duration = 0.6;  // seconds
    gui::PulseTextColor(client_.gui, lbl_reward_, reward_color_, pulse_color, pulse_duration,
                        "tutorial reward");
  }
  // Only shows the button that changes the current state.
  void updateSoundButton() {
    btn_sound_turnoff_.visible = client_.options.sound_on;
    btn_sound_turnon_.visible = !client_.options.sound_on;
  }

  void fillupTip(const Tip& tip, bool can_be_tapped) {
    wg_tip_.visible = !tip.text.en.empty();
    lbl_text_.setText(client_.language.tr(tip.text));
    wg_tap_notification_.visible = can_be_tapped;
    wg_tip_.setClickable(can_be_tapped);
    stick_to_top_ = tip.stick_to_top;
    layout();
  }
  void hideTip() { wg_tip_.visible = false; }
  bool speaksAbove() const { return visible && wg_tip_.visible && stick_to_top_; }

  // Places texts and controls in units: the stage is always `width` units wide.
  void layout() {
    const runtime::Stage& stage = client_.application.stage;
    const double pixels_per_unit = stage.stageWidth() / width;
    scaled_.setScale(pixels_per_unit);

    // The edges of the area that no notch of the device covers, in units
    const auto& [left_pixels, top_pixels, right_pixels, bottom_pixels] = client_.frame.safe_area_insets;
    const double left = left_pixels / pixels_per_unit;
    const double top = top_pixels / pixels_per_unit;
    const double right = width - right_pixels / pixels_per_unit;
    const double bottom = (stage.stageHeight() - bottom_pixels) / pixels_per_unit;
    wg_control_.setPosition({right, top});

    wg_tip_.setScale(tipScale(bottom));
    const double tip_height = wg_tip_.bounds().height * wg_tip_.scaleY;
    const double tip_bottom = stick_to_top_ ? top + tip_height : bottom;
    wg_tip_.setPosition({left, tip_bottom});  // its origin is the lower left corner
  }

  // Called once a frame. Draws the step's shade, arrow and glow, which move with the time, in seconds.
  void show(const Step& step, double time) {
    shade_.visible = is_shade_allowed;
    if (is_shade_allowed) darkenAround(step.spot);

    const bool has_arrow = step.spot && step.arrow_angle;
    wg_arrow_.visible = has_arrow;
    wg_control_notice_.visible = has_arrow && step.press_and_hold;
    if (has_arrow) placeArrow(*step.spot, *step.arrow_angle, time);
    const std::shared_ptr<DisplayObject> target = step.target.lock();
    if (target) glow(*target, time);

    const bool is_dim = std::sin(6 * time) < 0;  // lets the request for a tap blink
    wg_tap_notification_.alpha = is_dim ? 0.4 : 1;
    updateReward();
  }
  void stopGlow(DisplayObject& target) {
    std::erase(target.filters, blink_);
    std::erase(target.filters, halo_);
  }

  bool isTip(const DisplayObject& object) const { return wg_tip_.contains(object); }
  bool isControl(const DisplayObject& object) const { return wg_control_.contains(object); }

  bool is_shade_allowed = true;

 private:
  static constexpr double coins_per_second = 500, arrow_travel = 50;
  // A dark picture with a round hole. Its corners keep their size, while its middle is stretched.
  static constexpr double hole_picture_size = 128, hole_picture_corner = 63, hole_radius = 51;

  static void letClicksThrough(runtime::Container& decoration) {
    decoration.touchable = false;
    decoration.touchableChildren = false;
  }

  void switchSound(bool on) {
    client_.setSoundOn(on);
    updateSoundButton();
  }

  double step_reward() const { return client_.session->server_vars.TUTORIAL_STEP_REWARD; }

  // Called in every frame, since the number counts up when a step ends.
  void updateReward() {
    const auto coins = static_cast<std::uint32_t>(reward_counter_.value());
    if (coins != shown_coins_) lbl_reward_.setText(core::FormatPrice(coins));
    shown_coins_ = coins;
  }

  // At scale 1, the tip is as wide as the stage. `bottom` is the lower edge of the visible area, in units.
  double tipScale(double bottom) const {
    double scale = 1;
    if (stick_to_top_) scale = 0.8;                  // the controls need room beside the tip
    constexpr double usual_height = 720;             // units, on a 16:9 display
    scale = std::min(scale, bottom / usual_height);  // smaller on lower displays

    const auto& [left_pixels, top_pixels, right_pixels, bottom_pixels] = client_.frame.safe_area_insets;
    const double covered_pixels = left_pixels + right_pixels;  // by notches
    const double covered_share = covered_pixels / client_.application.stage.stageWidth();
    return scale * (1 - covered_share);
  }

  // Lets the arrow swing beside the spot. `side` is the arrow's side in degrees: 0 right, 90 above.
  void placeArrow(const Rectangle& spot, double side, double time) {
    const double pixels_per_unit = scaled_.scaleX;
    const Point center{spot.center().x / pixels_per_unit, spot.center().y / pixels_per_unit};
    const double spot_radius = std::min(spot.width, spot.height) / 2 / pixels_per_unit;
    const double swing = (std::sin(5 * time) + 1) / 2;  // 0 to 1 and back; at 1 the arrow touches the spot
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

  // Darkens everything except the spot, or the whole stage if there is none.
  void darkenAround(const std::optional<Rectangle>& spot) {
    const Point stage_size = stageSize();
    const bool is_unchanged = spot == lit_spot_ && stage_size == lit_stage_size_;
    if (is_unchanged) return;
    lit_spot_ = spot;
    lit_stage_size_ = stage_size;
    shade_.alpha = darkness();
    dark_rectangles_.clear();
    hole_picture_.visible = spot.has_value();
    if (spot) {
      coverWithHole(*spot);
    } else {
      darkenOutside(/*area=*/{});  // an empty area: darkens everything
    }
  }

  // Covers the stage with four dark rectangles around the area.
  void darkenOutside(const Rectangle& area) {
    const auto [stage_width, stage_height] = lit_stage_size_;
    const Rectangle above{0, 0, stage_width, area.y};
    const Rectangle below{0, area.bottom(), stage_width, stage_height - area.bottom()};
    const Rectangle left{0, area.y, area.x, area.height};
    const Rectangle right{area.right(), area.y, stage_width - area.right(), area.height};
    for (const Rectangle& part : {above, below, left, right}) darken(part);
  }

  void darken(const Rectangle& part) {
    constexpr runtime::Rgb night = 0x0A0610;
    const bool is_visible = part.width > 0 && part.height > 0;  // false if the area reaches the stage's edge
    if (is_visible) dark_rectangles_.rectangle(part, night);
  }

  // The background is darkest while a control is highlighted and explained. Without an explanation it is
  // lighter, because the player may still be looking at the result of the previous step. It is also lighter
  // if no control is highlighted, because something may be happening behind the text. An open dialog already
  // darkens the rest of the screen.
  double darkness() const {
    if (client_.frame.modalDialog()) return 0.12;
    if (!lit_spot_) return 0.45;
    return wg_tip_.visible ? 0.62 : 0.35;
  }

  // Lays a dark picture with a hole over the spot, and darkens the stage around the picture. From left to
  // right, the picture shows: dark edge | bright margin | spot | bright margin | dark edge
  void coverWithHole(const Rectangle& spot) {
    const double pixels_per_unit = scaled_.scaleX;
    const double shorter_side = std::min(spot.width, spot.height);
    const double margin = std::clamp(0.15 * shorter_side, 8 * pixels_per_unit, 24 * pixels_per_unit);

    // Around small spots, the hole ends in half circles. Around larger ones, these would cover the spot's
    // corners. A round corner cuts off 0.29 of its radius from both sides, which must fit into the margin. So
    // the radius is 1 / 0.29 = 3.4 margins at most.
    const double half_circle_radius = shorter_side / 2 + margin;
    const double largest_radius = 3.4 * margin;
    const double radius = std::min(half_circle_radius, largest_radius);
    const double scale = radius / hole_radius;
    const double dark_edge = (hole_picture_size / 2 - hole_radius) * scale;

    // Whole pixels, so that there is no seam between the picture and its surroundings
    const double border = margin + dark_edge;
    const double width = std::round(spot.width + 2 * border);
    const double height = std::round(spot.height + 2 * border);
    const double x = std::round(spot.center().x - width / 2);
    const double y = std::round(spot.center().y - height / 2);
    hole_picture_.setPosition({x, y});
    hole_picture_.setScale(scale);
    hole_picture_.resize({width / scale, height / scale});  // stretches it between its round corners
    darkenOutside({x, y, width, height});
  }

  Point stageSize() const {
    const runtime::Stage& stage = client_.application.stage;
    return {double(stage.stageWidth()), double(stage.stageHeight())};
  }

  static std::shared_ptr<runtime::Glow> whiteHalo() {
    const auto halo = std::make_shared<runtime::Glow>();
    halo->blurX = halo->blurY = 8;
    halo->strength = 2;
    return halo;
  }

  // Buttons blink; anything else has a pulsing glow.
  void glow(DisplayObject& target, double time) {
    const bool is_button = dynamic_cast<gui::Button*>(&target) != nullptr;
    if (!is_button) {
      halo_->alpha = (std::sin(3 * time) + 1) / 2;
      addFilter(target, halo_);
      return;
    }
    const bool is_lit = std::sin(5 * time) > 0;
    if (is_lit) {
      addFilter(target, blink_);
    } else {
      stopGlow(target);
    }
  }

  static void addFilter(DisplayObject& target, const std::shared_ptr<runtime::Filter>& filter) {
    const bool has_filter = runtime::holds(target.filters, filter);
    if (!has_filter) target.filters.push_back(filter);
  }

  Client& client_;
  core::EaseNumber reward_counter_{client_.loop.clock, /*value=*/0, coins_per_second, core::easing::circ_in};
  std::uint32_t shown_coins_ = ~0u;
  bool stick_to_top_ = false;
  // What `darkenAround` was last called for
  std::optional<Rectangle> lit_spot_ = Rectangle{};
  Point lit_stage_size_;
  const std::shared_ptr<runtime::Filter> blink_ = std::make_shared<runtime::ColorFilter>(
      runtime::ColorMatrix{1.25, 0, 0, 0, 40, 0, 1.25, 0, 0, 40, 0, 0, 1.25, 0, 30, 0, 0, 0, 1, 0});
  const std::shared_ptr<runtime::Glow> halo_ = whiteHalo();

  runtime::Container& shade_ = make<runtime::Container>();
  gui::Panel& hole_picture_ =
      shade_.make<gui::Panel>(client_.gui.picture("tutorial_hole"),
                              /*border=*/Point{hole_picture_corner, hole_picture_corner},
                              /*size=*/Point{hole_picture_size, hole_picture_size});
  runtime::Shape& dark_rectangles_ = shade_.make<runtime::Shape>();
  runtime::Container& scaled_ = make<runtime::Container>();
  gui::Symbol& wg_tip_ = scaled_.make<gui::Symbol>(client_.gui, "asset_mc_tutorial_tip");
  gui::Symbol& wg_arrow_ = scaled_.make<gui::Symbol>(client_.gui, "asset_mc_tutorial_arrow");
  gui::Symbol& wg_control_notice_ =
      scaled_.make<gui::Symbol>(client_.gui, "asset_mc_tutorial_control_notice");
  gui::Symbol& wg_control_ = scaled_.make<gui::Symbol>(client_.gui, "asset_mc_tutorial_control");
  gui::TextField& lbl_text_ = wg_tip_.child("lbl_text");
  gui::TextField& lbl_reward_ = wg_tip_.child("lbl_reward");
  const runtime::Rgb reward_color_ = lbl_reward_.style().color;
  DisplayObject& wg_tap_notification_ = wg_tip_.child("wg_tap_notification");
  gui::Button& btn_fullscreen_ = wg_control_.child("btn_fullscreen");
  gui::Button& btn_sound_turnon_ = wg_control_.child("btn_sound_turnon");
  gui::Button& btn_sound_turnoff_ = wg_control_.child("btn_sound_turnoff");

 public:
  gui::Button& btn_skip = wg_control_.child("btn_skip");
};

Tutorial::Tutorial(Client& client) : client_(client), delayed_calls_(client.application.timers) {
  client.navigator.endTutorials = [this] { skipAllLessons(); };
}
Tutorial::~Tutorial() = default;

// Stages

bool Tutorial::StageEnabled(const std::string& id) const { return client_.frame.tutorial == id; }

void Tutorial::EnableStage(const std::string& id) {
  if (id.empty()) return endStage();
  if (StageEnabled(id)) return;
  client_.frame.tutorial = id;
  last_step_ = 0;
  // The lesson has a single button for sounds and music. So music is now switched on or off with the sounds.
  client_.setSoundOn(client_.options.sound_on);
  if (!overlay_) createOverlay();
  overlay_->resetRewardCounter();
  overlay_->updateSoundButton();
  overlay_->is_shade_allowed = true;  // until a battle begins
}

// Called when the player has switched to another account. Its lessons then count as skipped, except for one
// that was begun on this device, which the next start continues.
void Tutorial::skipAllLessons() {
  endStage();
  const std::string begun_lesson = client_.options.lesson;
  for (const Stage& stage : ALL_STAGES) {
    if (stage.id != begun_lesson) finalizeTutorial(stage.id, skipped);
  }
}

void Tutorial::endStage() {
  if (!client_.frame.tutorialRuns()) return;
  client_.frame.tutorial.clear();
  CleanupStage();
}

void Tutorial::createOverlay() {
  overlay_ = std::make_shared<Overlay>(client_);
  overlay_->btn_skip.onClick([this] { onSkipClick(); });
  runtime::Stage& stage = client_.application.stage;
  stage.addChild(overlay_);
  moveOverlayAbove(client_.gui.displayList.container());  // above the lobby, but below a system alert
  listeners_.push_back(stage.pointerFilter.add([this](PointerEvent& event) { filterEvent(event); }));
  listeners_.push_back(client_.loop.enterFrame.add([this] { update(); }));
  listeners_.push_back(stage.resized.add([this] { overlay_->layout(); }));
}

// Skips the first duel's lesson at once. All others ask the player first.
void Tutorial::onSkipClick() {
  // Also set if the player answers "no" below, but only read at the end of the first duel
  last_tutorial_skipped = true;
  if (StageEnabled(STAGE_FIRST_DUEL)) return skip();

  PauseForExitConfirmation(true);  // hides the lesson, so that the player can answer
  const auto on_result = [this](bool yes) {
    PauseForExitConfirmation(false);
    if (yes) skip();
  };
  const std::string_view question =
      client_.language.tr("Пропустить урок? Награды за него не будет.",
                          "Do you really want to leave this tutorial? You will lose its reward.");
  client_.requests.showConfirmationBox(client_.language.tr("ОБУЧЕНИЕ", "TUTORIAL"), question, on_result);
}

std::optional<Rectangle> Tutorial::spot() const {
  if (!running_step_) return std::nullopt;
  return running_step_->spot;
}

// Ends the running lesson without a reward, and marks it as passed.
void Tutorial::skip() {
  const std::string id = client_.frame.tutorial;
  if (id.empty()) return;  // the lesson ended while the question was open
  if (id == STAGE_COMPLEX) client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_SKIPPED);
  finalizeTutorial(id, skipped);
  endStage();
  client_.track.CustomEvent(platform::Metric::TUTORIAL_SKIPPED);
}

void Tutorial::forgetPlace(const std::string& id) {
  if (client_.options.lesson.get() == id) client_.options.lesson = "";
}

void Tutorial::finalizeTutorial(const std::string& id, int steps_done, Callback on_close) {
  forgetPlace(id);
  User& user = client_.session->user;
  if (user.tutorialStagePassed(id)) return on_close();
  user.tutorialStageComplete(id);
  if (id == STAGE_COMPLEX) {
    client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_FINISHED);
    client_.track.TutorialComplete();
  }

  // If the first attempt fails, this is called with null, and again when the server answers. The player
  // continues after the first call, and is rewarded later.
  const Callback close_once = onlyOnce(std::move(on_close));
  const auto on_answer = [this, id, close_once](const runtime::RecordPtr& answer) {
    if (answer) {
      receiveReward(id, *answer, close_once);
    } else {
      close_once();
    }
  };
  const runtime::Record params = {
      {"command", "finalize_tutorial"}, {"sku_id", id}, {"steps_done", steps_done}};
  client_.requests.report("misc.commands", params, on_answer);
}

// Sets the player's balance, and shows the coins for the lesson `id`.
void Tutorial::receiveReward(const std::string& id, const runtime::Record& answer, Callback on_close) {
  const User& user = client_.session->user;
  const std::uint32_t coins_before = user.softCurrency();
  client_.requests.applyTotals(answer);  // sets the balance
  std::uint32_t gain = 0;
  if (user.softCurrency() > coins_before) gain = user.softCurrency() - coins_before;
  // The balance may also contain coins that the player has earned on another device.
  if (answer.contains("softcurrency_gain")) {
    const std::uint32_t reward = runtime::toUnsigned(answer["softcurrency_gain"]);
    gain = std::min(gain, reward);
  }

  const std::string& running_lesson = client_.frame.tutorial;  // "" if there is none
  const bool has_next_lesson_begun = !running_lesson.empty() && running_lesson != id;
  if (has_next_lesson_begun) gain = 0;  // isn't shown, since its box would cover that lesson
  showReward(gain, std::move(on_close));
}

// Without coins, only calls `on_close`.
void Tutorial::showReward(std::uint32_t coins, Callback on_close) {
  if (coins == 0) return on_close();
  const std::string_view text = client_.language.tr("Отлично, урок пройден до конца! Ваша награда:",
                                                    "Well done, you have finished the lesson! Your reward:");
  const std::string_view title = client_.language.tr("ОБУЧЕНИЕ", "TUTORIAL");
  showCollectedResources(client_, text, ResourceType::COINS, coins, std::move(on_close), title);
}

// Steps

// Shows this step of the lesson `id`. Does nothing if that lesson isn't running, or if the step isn't the
// next.
void Tutorial::begin(unsigned step, const std::string& id, const Tip& tip, Step task) {
  const bool is_lesson_running = !id.empty() && StageEnabled(id);
  const bool is_next_step = step == last_step_ + 1;
  if (!is_lesson_running || !is_next_step) return;

  CleanupStage();
  last_step_ = step;
  task.began_at = client_.application.clock->milliseconds();
  running_step_ = std::move(task);
  const bool ends_by_reading = running_step_->ends_by == EndsBy::reading;
  overlay_->fillupTip(tip, /*canBeTapped=*/ends_by_reading);
  overlay_->visible = true;
  update();
}

void Tutorial::ClickButtonTask(unsigned step, const std::string& id, DisplayObject& control,
                               double arrow_angle, Tip tip, Callback proceed) {
  Step task;
  task.ends_by = EndsBy::click;
  task.proceed = std::move(proceed);
  task.target = control.weak_from_this();
  task.arrow_angle = arrow_angle;
  begin(step, id, tip, task);
}

void Tutorial::HilightDisplayObjectTask(unsigned step, const std::string& id, DisplayObject& object, Tip tip,
                                        Callback proceed) {
  Step task;
  task.ends_by = EndsBy::reading;
  task.proceed = std::move(proceed);
  task.target = object.weak_from_this();
  begin(step, id, tip, task);
}

void Tutorial::ReadTextTask(unsigned step, const std::string& id, Tip tip, Callback proceed) {
  begin(step, id, tip, {.ends_by = EndsBy::reading, .proceed = std::move(proceed)});
}

void Tutorial::WaitTask(unsigned step, const std::string& id, Tip tip) {
  begin(step, id, tip, {.ends_by = EndsBy::battle});
}

void Tutorial::ClickGameplayAreaTask(unsigned step, const std::string& id, Point on_stage, double size,
                                     double arrow_angle, Tip tip, bool press_and_hold) {
  const double left = on_stage.x - size / 2;
  const double top = on_stage.y - size / 2;
  Step task;
  task.ends_by = EndsBy::battle;
  task.spot = Rectangle{left, top, size, size};
  task.arrow_angle = arrow_angle;
  task.press_and_hold = press_and_hold;
  begin(step, id, tip, task);
}

void Tutorial::UpdateGameplayArrow(Point on_stage) {
  const bool has_battle_arrow = waitsForBattle() && running_step_->spot;
  if (!has_battle_arrow) return;  // the step has no arrow, or one that follows a control of the lobby
  Rectangle& spot = *running_step_->spot;
  spot.x = on_stage.x - spot.width / 2;
  spot.y = on_stage.y - spot.height / 2;
}

// Called when the player has played a card in the battle, so that its effect can be seen.
void Tutorial::hideArrowAndTip() {
  if (!waitsForBattle()) return;  // all other tips stay until the player clicks
  running_step_->spot.reset();    // hides the arrow, which is only drawn beside a spot
  overlay_->hideTip();
}

bool Tutorial::speaksAbove() const { return overlay_ && overlay_->speaksAbove(); }

// Hides the running step, and adds its part to the reward that is shown. Does nothing if no step is running.
void Tutorial::endStep() {
  if (!running_step_) return;
  overlay_->IncreaseReward();
  CleanupStage();  // in spite of its name, only ends the step
}

// Sets how many steps are done, and adjusts the reward that is shown.
void Tutorial::setStepsDone(unsigned step) {
  const int difference = static_cast<int>(step) - static_cast<int>(last_step_);  // negative to go back
  overlay_->IncreaseReward(difference);
  last_step_ = step;
}

// Called when the player has done what the step asks for.
void Tutorial::finishStep() {
  overlay_->IncreaseReward();
  if (running_step_->proceed) delayed_calls_.inNextTurn(std::move(running_step_->proceed));
  CleanupStage();
}

void Tutorial::CleanupStage() {
  if (!overlay_) return;
  std::shared_ptr<DisplayObject> target;
  if (running_step_) target = running_step_->target.lock();
  if (target) overlay_->stopGlow(*target);
  running_step_.reset();
  overlay_->visible = false;
}

// Called for each pointer event before others receive it. Blocks presses, clicks and swipes in the lobby,
// because swipes would move the control away from the arrow.
void Tutorial::filterEvent(PointerEvent& event) {
  const bool is_step_shown = running_step_ && overlay_->visible;
  if (!is_step_shown || !event.target) return;

  const bool is_press_or_click = event.kind == PointerEvent::press || event.kind == client_.gui.click;
  if (is_press_or_click) return filterPress(event);
  const bool is_swipe = event.kind == PointerEvent::move && client_.gui.mobile;
  const bool is_in_lobby = client_.gui.displayList.container().contains(*event.target);
  if (is_swipe && is_in_lobby) event.stop();
}

// Decides whether a press, or the click that follows it, reaches what the player has touched:
//   the lesson's own buttons, and anything while the player waits for the server: yes
//   the control that the player has to click: yes, and the click ends the step
//   battles, which restrict the player themselves, and system alerts: yes
//   the tip, and everything else in the lobby: no, but a click may end a step that the player only reads
void Tutorial::filterPress(PointerEvent& event) {
  const DisplayObject& touched = *event.target;
  const bool is_own_button = overlay_->isControl(touched);
  if (is_own_button || client_.frame.player_waits) return;

  const bool is_click = event.kind == client_.gui.click;
  const bool is_on_target = isOnTarget(touched);
  const bool is_right_control = is_on_target && running_step_->ends_by == EndsBy::click;
  if (is_right_control) {
    if (is_click) finishStep();
    return;
  }

  const bool is_in_lobby = client_.gui.displayList.container().contains(touched);
  const bool is_blocked = is_in_lobby || is_on_target || overlay_->isTip(touched);
  if (!is_blocked) return;
  event.stop();
  if (is_click && running_step_->ends_by == EndsBy::reading) onClickWhileReading(event);
}

// Ends the step if the player has clicked the tip or the object that it explains.
void Tutorial::onClickWhileReading(const PointerEvent& click) {
  const bool is_on_tip = overlay_->isTip(*click.target);
  if (!is_on_tip && !isOnExplainedObject(click)) return;
  constexpr double reading_time = 500;  // milliseconds; nobody reads a tip faster
  const double time_passed = client_.application.clock->milliseconds() - running_step_->began_at;
  if (time_passed < reading_time) return;
  client_.gui.sounds.Play("gui_click");
  finishStep();
}

bool Tutorial::isOnExplainedObject(const PointerEvent& click) const {
  if (isOnTarget(*click.target)) return true;
  // Objects that can't be clicked themselves are recognized by the position of the click.
  const std::optional<Rectangle>& spot = running_step_->spot;
  return spot && spot->contains(click.position);
}

// Whether this is the control or object of the running step, or a part of it
bool Tutorial::isOnTarget(const DisplayObject& touched) const {
  const std::shared_ptr<DisplayObject> target = running_step_->target.lock();
  if (!target) return false;
  if (target.get() == &touched) return true;
  // A unit's card contains buttons that change the number of copies in the deck. They don't count as clicks
  // on the card.
  if (touched.name == "btn_decrease" || touched.name == "btn_increase") return false;
  const auto* container = dynamic_cast<const runtime::Container*>(target.get());
  return container && container->contains(touched);
}

// The display

// Called in every frame. The arrow follows its control.
void Tutorial::update() {
  const bool is_step_shown = running_step_ && overlay_->visible;
  if (!is_step_shown) return;
  const std::shared_ptr<DisplayObject> target = running_step_->target.lock();
  if (target) running_step_->spot = target->globalBounds();
  overlay_->show(*running_step_, client_.loop.clock.now());
}

void Tutorial::SetShadeAllowed(bool allowed) { overlay_->is_shade_allowed = allowed; }

void Tutorial::moveOverlayAbove(const DisplayObject& view) {
  if (!overlay_) return;
  runtime::Stage& stage = client_.application.stage;
  const int overlay_index = stage.childIndex(*overlay_);
  const int view_index = stage.childIndex(view);
  int new_index = view_index + 1;
  // If the overlay is below the view, the view moves down by one when the overlay is taken out.
  if (overlay_index < view_index) new_index = view_index;
  stage.setChildIndex(*overlay_, new_index);
}

void Tutorial::PauseForExitConfirmation(bool paused) {
  if (overlay_) overlay_->visible = running_step_ && !paused;
}

}  // namespace lobby
