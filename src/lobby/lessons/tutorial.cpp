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

  explicit Overlay(Client& client)
      : client_(client),
        counter_(client.loop.clock, step_reward(), coinsPerSecond, core::easing::circ_in),
        hole_(veil_.make<gui::Panel>(client.gui.picture("tutorial_hole"), Point{holeBorder, holeBorder},
                                     Point{holePicture, holePicture})),
        dark_(veil_.make<runtime::Shape>()) {
    for (runtime::Container* shown : {&veil_, static_cast<runtime::Container*>(&wg_arrow_),
                                      static_cast<runtime::Container*>(&wg_control_notice_)}) {
      shown->touchable = shown->touchableChildren = false;
    }
    const bool hasWindow = !client.device.mobile();
    btn_fullscreen_.visible = hasWindow;
    btn_fullscreen_.onClick([&client] {
      bool& full = client.application.stage.fullScreen;
      full = !full;
    });
    const auto switchSound = [this](bool on) {
      client_.setSoundOn(on);
      showSound();
    };
    btn_sound_turnoff_.onClick([switchSound] { switchSound(false); });
    btn_sound_turnon_.onClick([switchSound] { switchSound(true); });
    visible = false;
  }

  void startReward() {
    counter_ = core::EaseNumber(client_.loop.clock, step_reward(), coinsPerSecond, core::easing::circ_in);
  }
  void IncreaseReward(int steps) {
    counter_.setTarget(counter_.target() + steps * step_reward());
    gui::PulseTextColor(client_.gui, lbl_reward_, reward_color_, 0x3B281D, 0.6, "tutorial reward");
  }
  void showSound() {
    btn_sound_turnoff_.visible = client_.options.sound_on;
    btn_sound_turnon_.visible = !client_.options.sound_on;
  }

  void fillupTip(const Tip& tip, bool canBeTapped) {
    wg_tip_.visible = !tip.text.en.empty();
    lbl_text_.setText(client_.language.tr(tip.text));
    wg_tap_notification_.visible = canBeTapped;
    wg_tip_.setClickable(canBeTapped);
    stick_to_top_ = tip.stick_to_top;
    layout();
  }
  void hideTip() { wg_tip_.visible = false; }
  bool speaksAbove() const { return visible && wg_tip_.visible && stick_to_top_; }
  void layout() {
    const runtime::Stage& stage = client_.application.stage;
    const double scale = stage.stageWidth() / width;
    scaled_.setScale(scale);
    const auto& [left, top, right, bottom] = client_.frame.safe_area_insets;
    const double height = (stage.stageHeight() - bottom) / scale;
    const double free = 1 - double(left + right) / stage.stageWidth();
    constexpr double besideControls = 0.8;
    // On wide displays, the height limits the tip's size.
    wg_tip_.setScale(free * std::min(stick_to_top_ ? besideControls : 1, height / 720));
    wg_tip_.x = left / scale;
    wg_tip_.y = stick_to_top_ ? top / scale + wg_tip_.bounds().height * wg_tip_.scaleY : height;
    wg_control_.setPosition({width - right / scale, top / scale});
  }

  void show(const Step& step, double t) {
    veil_.visible = is_shade_allowed;
    if (is_shade_allowed) light(step.spot);

    wg_arrow_.visible = step.spot && step.arrow_angle;
    wg_control_notice_.visible = wg_arrow_.visible && step.press_and_hold;
    if (wg_arrow_.visible) {
      const Rectangle& spot = *step.spot;
      const double angle = *step.arrow_angle * std::numbers::pi / 180, scale = scaled_.scaleX;
      const Point from{std::cos(angle), -std::sin(angle)};  // direction from the spot to the arrow
      const double way = std::min(spot.width, spot.height) / 2 / scale +
                         arrowTravel * (1 - core::easing::cubic_out((std::sin(5 * t) + 1) / 2));
      const Point middle{spot.center().x / scale, spot.center().y / scale};
      wg_arrow_.setPosition({middle.x + from.x * way, middle.y + from.y * way});
      wg_arrow_.rotation = std::atan2(-from.y, -from.x) - std::numbers::pi / 2;  // the picture points down
      wg_control_notice_.setPosition({middle.x + 50, middle.y});
    }
    if (const auto target = step.target.lock()) glow(*target, t);
    wg_tap_notification_.alpha = std::sin(6 * t) < 0 ? 0.4 : 1;
    const auto coins = static_cast<std::uint32_t>(counter_.value());
    if (coins != shown_coins_) lbl_reward_.setText(core::FormatPrice(coins));
    shown_coins_ = coins;
  }
  void stopGlow(DisplayObject& target) {
    std::erase(target.filters, blink_);
    std::erase(target.filters, halo_);
  }

  bool isTip(const DisplayObject& object) const { return wg_tip_.contains(object); }
  bool isControl(const DisplayObject& object) const { return wg_control_.contains(object); }

  bool is_shade_allowed = true;

 private:
  static constexpr double coinsPerSecond = 500, arrowTravel = 50;
  // Size, radius and border of the picture that leaves a spot bright. Its middle is stretched.
  static constexpr double holePicture = 128, holeRadius = 51, holeBorder = 63;

  double step_reward() const { return client_.session->server_vars.TUTORIAL_STEP_REWARD; }

  // Darkens everything except a spot around the target, with corners that are as round as they can be without
  // covering the target.
  void light(const std::optional<Rectangle>& spot) {
    if (spot == lit_ && stageSize() == lit_for_) return;
    lit_ = spot;
    lit_for_ = stageSize();
    constexpr runtime::Rgb night = 0x0A0610;
    const auto [wide, high] = lit_for_;
    dark_.clear();
    hole_.visible = spot.has_value();
    // The background is darkest while a control is highlighted and explained. Without an explanation it is
    // lighter, because the player may still be looking at the result of the previous step. It is also lighter
    // if no control is highlighted, because something may be happening behind the text. An open dialog
    // already darkens the rest of the screen.
    const double spotted = wg_tip_.visible ? 0.62 : 0.35;
    veil_.alpha = client_.frame.modalDialog() ? 0.12 : spot ? spotted : 0.45;
    if (!spot) {
      dark_.rectangle({0, 0, wide, high}, night);
      return;
    }
    // Aligned to whole pixels, so that no seam is visible
    const double unit = scaled_.scaleX, narrow = std::min(spot->width, spot->height);
    const double air = std::clamp(0.15 * narrow, 8 * unit, 24 * unit);
    const double radius = std::min(narrow / 2 + air, 3.4 * air), scale = radius / holeRadius;
    const double around = air + (holePicture / 2 - holeRadius) * scale;  // includes the picture's dark border
    const double w = std::round(spot->width + 2 * around), h = std::round(spot->height + 2 * around);
    const double x = std::round(spot->center().x - w / 2), y = std::round(spot->center().y - h / 2);
    hole_.setPosition({x, y});
    hole_.setScale(scale);
    hole_.resize({w / scale, h / scale});
    const Rectangle sides[] = {
        {0, 0, wide, y}, {0, y + h, wide, high - y - h}, {0, y, x, h}, {x + w, y, wide - x - w, h}};
    for (const Rectangle& side : sides) {
      if (side.width > 0 && side.height > 0) dark_.rectangle(side, night);
    }
  }
  Point stageSize() const {
    return {double(client_.application.stage.stageWidth()), double(client_.application.stage.stageHeight())};
  }

  static std::shared_ptr<runtime::Glow> whiteHalo() {
    const auto halo = std::make_shared<runtime::Glow>();
    halo->blurX = halo->blurY = 8;
    halo->strength = 2;
    return halo;
  }

  // Buttons blink; anything else has a pulsing glow.
  void glow(DisplayObject& target, double t) {
    const bool blinks = dynamic_cast<gui::Button*>(&target);
    const bool on = !blinks || std::sin(5 * t) > 0;
    const std::shared_ptr<runtime::Filter> light = blinks ? blink_ : halo_;
    halo_->alpha = (std::sin(3 * t) + 1) / 2;
    const bool wears = runtime::holds(target.filters, light);
    if (on && !wears) target.filters.push_back(light);
    if (!on && wears) stopGlow(target);
  }

  Client& client_;
  core::EaseNumber counter_;
  std::uint32_t shown_coins_ = ~0u;
  bool stick_to_top_ = false;
  std::optional<Rectangle> lit_ = Rectangle{};
  Point lit_for_;
  const std::shared_ptr<runtime::Filter> blink_ = std::make_shared<runtime::ColorFilter>(
      runtime::ColorMatrix{1.25, 0, 0, 0, 40, 0, 1.25, 0, 0, 40, 0, 0, 1.25, 0, 30, 0, 0, 0, 1, 0});
  const std::shared_ptr<runtime::Glow> halo_ = whiteHalo();

  runtime::Container& veil_ = make<runtime::Container>();
  gui::Panel& hole_;
  runtime::Shape& dark_;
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

Tutorial::Tutorial(Client& client) : client_(client), calls_(client.application.timers) {
  client.navigator.endTutorials = [this] {
    EnableStage("");
    const std::string begun = client_.options.lesson;  // not skipped: the next start continues this lesson
    for (const Stage& stage : ALL_STAGES) {
      if (stage.id != begun) finalizeTutorial(stage.id, -1);
    }
  };
}
Tutorial::~Tutorial() = default;

// Stages

bool Tutorial::StageEnabled(const std::string& id) const { return client_.frame.tutorial == id; }

void Tutorial::EnableStage(const std::string& id) {
  if (StageEnabled(id)) return;
  client_.frame.tutorial = id;
  if (id.empty()) return CleanupStage();

  step_ = 0;
  client_.setSoundOn(client_.options.sound_on);
  if (!overlay_) {
    overlay_ = std::make_shared<Overlay>(client_);
    overlay_->btn_skip.onClick([this] {
      last_tutorial_skipped = true;
      if (StageEnabled(STAGE_FIRST_DUEL)) return skip();
      PauseForExitConfirmation(true);
      client_.requests.showConfirmationBox(
          client_.language.tr("ОБУЧЕНИЕ", "TUTORIAL"),
          client_.language.tr("Пропустить урок? Награды за него не будет.",
                              "Do you really want to leave this tutorial? You will lose its reward."),
          [this](bool yes) {
            PauseForExitConfirmation(false);
            if (yes) skip();
          });
    });
    runtime::Stage& stage = client_.application.stage;
    stage.addChild(overlay_);
    showAbove(client_.gui.displayList.container());
    listeners_.push_back(stage.pointerFilter.add([this](PointerEvent& event) { filterEvent(event); }));
    listeners_.push_back(client_.loop.enterFrame.add([this] { update(); }));
    listeners_.push_back(stage.resized.add([this] { overlay_->layout(); }));
  }
  overlay_->startReward();
  overlay_->showSound();
  overlay_->is_shade_allowed = true;
}

std::optional<Rectangle> Tutorial::spot() const { return running_ ? running_->spot : std::nullopt; }

void Tutorial::skip() {
  const std::string id = client_.frame.tutorial;
  if (id.empty()) return;  // the lesson ended while the question was open
  if (id == STAGE_COMPLEX) client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_SKIPPED);
  finalizeTutorial(id, -1);
  EnableStage("");
  client_.track.CustomEvent(platform::Metric::TUTORIAL_SKIPPED);
}

void Tutorial::forgetPlace(const std::string& id) {
  if (client_.options.lesson.get() == id) client_.options.lesson = "";
}

void Tutorial::finalizeTutorial(const std::string& id, int steps_done, Callback on_rewarded) {
  forgetPlace(id);
  User& user = client_.session->user;
  if (user.tutorialStagePassed(id)) return on_rewarded ? on_rewarded() : void();
  user.tutorialStageComplete(id);
  if (id == STAGE_COMPLEX) {
    client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_FINISHED);
    client_.track.TutorialComplete();
  }
  client_.requests.report(
      "misc.commands", {{"command", "finalize_tutorial"}, {"sku_id", id}, {"steps_done", steps_done}},
      [this, id,
       next = std::make_shared<Callback>(std::move(on_rewarded))](const runtime::RecordPtr& answer) {
        const std::uint32_t before = client_.session->user.softCurrency();
        if (answer) client_.requests.applyTotals(*answer);
        std::uint32_t gain = std::max(client_.session->user.softCurrency(), before) - before;
        // The balance may also contain coins that the player has earned on another device.
        if (answer && answer->contains("softcurrency_gain"))
          gain = std::min(gain, runtime::toUnsigned((*answer)["softcurrency_gain"]));
        const bool isBusy =
            client_.frame.tutorialRuns() && !StageEnabled(id);  // the box would cover the next lesson
        showReward(isBusy ? 0 : gain, std::exchange(*next, nullptr));
      });
}

void Tutorial::showReward(std::uint32_t coins, Callback on_close) {
  if (coins == 0) return on_close ? on_close() : void();
  showCollectedResources(client_,
                         client_.language.tr("Отлично, урок пройден до конца! Ваша награда:",
                                             "Well done, you have finished the lesson! Your reward:"),
                         ResourceType::COINS, coins, std::move(on_close),
                         client_.language.tr("ОБУЧЕНИЕ", "TUTORIAL"));
}

// Steps

void Tutorial::begin(unsigned step, const std::string& id, const Tip& tip, Step task) {
  if (id.empty() || !StageEnabled(id) || step != step_ + 1) return;
  CleanupStage();
  step_ = step;
  task.since = client_.application.clock->milliseconds();
  running_ = std::move(task);
  overlay_->fillupTip(tip, running_->ends_by == EndsBy::tap);
  overlay_->visible = true;
  update();
}

void Tutorial::ClickButtonTask(unsigned step, const std::string& id, DisplayObject& control,
                               double arrow_angle, Tip tip, Callback proceed) {
  begin(step, id, tip,
        {.ends_by = EndsBy::click,
         .proceed = std::move(proceed),
         .target = control.weak_from_this(),
         .arrow_angle = arrow_angle});
}

void Tutorial::HilightDisplayObjectTask(unsigned step, const std::string& id, DisplayObject& object, Tip tip,
                                        Callback proceed) {
  begin(step, id, tip, {.proceed = std::move(proceed), .target = object.weak_from_this()});
}

void Tutorial::ReadTextTask(unsigned step, const std::string& id, Tip tip, Callback proceed) {
  begin(step, id, tip, {.proceed = std::move(proceed)});
}

void Tutorial::WaitTask(unsigned step, const std::string& id, Tip tip) {
  begin(step, id, tip, {.ends_by = EndsBy::battle});
}

void Tutorial::ClickGameplayAreaTask(unsigned step, const std::string& id, Point on_stage, double size,
                                     double arrow_angle, Tip tip, bool press_and_hold) {
  begin(step, id, tip,
        {.ends_by = EndsBy::battle,
         .spot = Rectangle{on_stage.x - size / 2, on_stage.y - size / 2, size, size},
         .arrow_angle = arrow_angle,
         .press_and_hold = press_and_hold});
}

void Tutorial::UpdateGameplayArrow(Point on_stage) {
  if (!waitsForBattle() || !running_->spot) return;
  running_->spot->x = on_stage.x - running_->spot->width / 2;
  running_->spot->y = on_stage.y - running_->spot->height / 2;
}

void Tutorial::stepAside() {
  if (!waitsForBattle()) return;
  running_->spot.reset();
  overlay_->hideTip();
}

bool Tutorial::speaksAbove() const { return overlay_ && overlay_->speaksAbove(); }
void Tutorial::IncreaseReward(int steps) { overlay_->IncreaseReward(steps); }

void Tutorial::completeAction() {
  if (!running_) return;
  IncreaseReward();
  CleanupStage();
}

void Tutorial::setStepsDone(unsigned step) {
  IncreaseReward(static_cast<int>(step) - static_cast<int>(step_));
  step_ = step;
}

void Tutorial::pass() {
  IncreaseReward();
  if (running_->proceed) calls_.inNextTurn(std::move(running_->proceed));
  CleanupStage();
}

void Tutorial::CleanupStage() {
  if (!overlay_) return;
  if (running_) {
    if (const auto target = running_->target.lock()) overlay_->stopGlow(*target);
  }
  running_.reset();
  overlay_->visible = false;
}

// Blocks clicks only in the lobby. Battles themselves restrict what the player can do, and a system alert
// must be answered.
void Tutorial::filterEvent(PointerEvent& event) {
  if (!running_ || !overlay_->visible || !event.target) return;
  // Blocks swipes, because they would move the control away from the arrow.
  const bool swipes = event.kind == PointerEvent::move && client_.gui.mobile;
  if (swipes && client_.gui.displayList.container().contains(*event.target)) event.stop();
  const bool counts = event.kind == client_.gui.click;
  if (event.kind != PointerEvent::press && !counts) return;
  if (client_.frame.player_waits) return;  // the notice that there is no answer must remain usable
  const DisplayObject& met = *event.target;
  if (overlay_->isControl(met)) return;
  const auto target = running_->target.lock();
  const auto* holder = dynamic_cast<const runtime::Container*>(target.get());
  // A unit's card contains buttons that change the number of copies in the deck. They don't count as clicks
  // on the card.
  const bool countsCards = target.get() != &met && (met.name == "btn_decrease" || met.name == "btn_increase");
  const bool ofTarget = target && !countsCards && (target.get() == &met || (holder && holder->contains(met)));
  const bool ofTip = overlay_->isTip(met);
  if (!ofTarget && !ofTip && !client_.gui.displayList.container().contains(met)) return;
  if (running_->ends_by == EndsBy::click && ofTarget)
    return counts ? pass() : void();  // the control handles the click itself
  event.stop();
  if (!counts) return;
  // Targets that can't be clicked themselves are recognized by the position of the click.
  const bool inSpot = running_->spot && running_->spot->contains(event.position);
  if (running_->ends_by != EndsBy::tap || !(ofTarget || ofTip || inSpot)) return;
  static constexpr double readingTime = 500;  // milliseconds; nobody reads a tip faster
  if (client_.application.clock->milliseconds() - running_->since < readingTime) return;
  client_.gui.sounds.Play("gui_click");
  pass();
}

// The display

void Tutorial::update() {
  if (!running_ || !overlay_->visible) return;
  if (const auto target = running_->target.lock()) running_->spot = target->globalBounds();
  overlay_->show(*running_, client_.loop.clock.now());
}

void Tutorial::SetShadeAllowed(bool allowed) { overlay_->is_shade_allowed = allowed; }

void Tutorial::showAbove(const DisplayObject& view) {
  if (!overlay_) return;
  runtime::Stage& stage = client_.application.stage;
  const int own = stage.childIndex(*overlay_), below = stage.childIndex(view);
  stage.setChildIndex(*overlay_, own < below ? below : below + 1);
}

void Tutorial::PauseForExitConfirmation(bool paused) {
  if (overlay_) overlay_->visible = running_ && !paused;
}

}  // namespace lobby
