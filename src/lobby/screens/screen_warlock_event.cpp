#include "lobby/screens/screen_warlock_event.h"

#include <algorithm>
#include <utility>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

static constexpr char cups[] = "asset_gamble_anim_png";
static constexpr double fade_duration = 2.1;  // of the cups, in seconds

Screen_WarlockEvent::Screen_WarlockEvent(Gui& gui)
    : Screen(gui, "asset_dlg_warlock_gamble"),
      wg_anim_(std::make_shared<gui::SpriteAnimation>(
          gui.loop.clock, std::vector{gui.picture(cups)},
          gui.application.files.readText(std::string("assets/gui/") + cups + ".layout"))),
      rng_(runtime::PRNG::seededBy(*gui.application.clock)) {
  wg_anim_->touchable = false;
  wg_game_.symbol("wg_cups").addChild(wg_anim_, "wg_anim");
}

std::optional<std::string_view> Screen_WarlockEvent::title() const {
  return gui.language.tr("КОЛДУН", "WARLOCK");
}

// Called when the screen opens, and when the display's size has changed. Moves the game so that its
// cups are at the same fraction of the height on all displays.
void Screen_WarlockEvent::layoutControls(double height) {
  Screen::layoutControls(height);
  constexpr double cups_in_game = 400;  // their distance from the upper edge of `wg_game_`
  wg_game_.y = 0.7 * height - cups_in_game;
}

// Each cup has a button, which shows a question mark.
void Screen_WarlockEvent::setCupsClickable(bool on) {
  for (Button* button : reveal_buttons) button->visible = on;
}

// Shows the statuette under this cup, and hides the others.
void Screen_WarlockEvent::showStatuette(std::optional<std::size_t> cup) {
  for (std::size_t i = 0; i < wg_statuettes_.size(); ++i) {
    wg_statuettes_[i]->visible = cup == i;
  }
}

// Ends the game, even if the player hasn't chosen a cup.
void Screen_WarlockEvent::endGame() {
  next_step_.reset();
  input_block_.reset();
  wg_anim_->visible = false;
  wg_tooltip_.visible = false;
  setCupsClickable(false);
  btn_back.setEnabled(true);
}

// Shows the warlock and his offer, or the text about his absence.
void Screen_WarlockEvent::setPresent(bool on) {
  btn_gamble.visible = on;
  wg_reward_.visible = on;
  wg_warlock_.visible = on;
  wg_absense_.visible = !on;
}

// Shows the shard that the player can win, and the statuette that the cups will hide.
void Screen_WarlockEvent::showOffer(const InventoryUnitCardSKU& card, std::uint32_t price) {
  endGame();
  setPresent(true);
  next_trial_time_.reset();
  lbl_price_value_.setText(core::FormatPrice(price));
  const auto icon = std::make_shared<runtime::Image>(gui.picture(card.card_shard_id));
  icon->setWidth(wg_shard_frame_.bounds().width);
  icon->setHeight(wg_shard_frame_.bounds().height);
  wg_shard_frame_.replaceChild(icon, "shard_icon", 0, 0);

  const std::uint32_t random_place = rng_.Exclusive(3);  // says nothing about the cup that will win
  showStatuette(random_place);
}

void Screen_WarlockEvent::showAbsence(std::optional<double> next_trial_time) {
  endGame();
  setPresent(false);
  next_trial_time_ = next_trial_time;
  wg_timer_.visible = next_trial_time.has_value();
  if (next_trial_time) {
    lbl_absense_info_.y = absense_y_;
    lbl_absense_info_.setText(gui.language.tr("КОЛДУН УШЕЛ ПО СВОИМ ДЕЛАМ И ВЕРНЕТСЯ ЧЕРЕЗ",
                                              "THE WARLOCK IS GONE. HE WILL BE BACK IN"));
  } else {
    lbl_absense_info_.y = absense_y_ + 36;  // centred, since there is no timer
    lbl_absense_info_.setText(gui.language.tr("КОЛДУН УШЕЛ: СЕЙЧАС ЕМУ БОЛЬШЕ НЕЧЕГО ВАМ ПРЕДЛОЖИТЬ",
                                              "THE WARLOCK IS GONE: HE HAS NOTHING MORE TO OFFER YOU NOW"));
  }
}

// Plans the next step of the animation, which `update` then calls. A new step replaces the previous one.
void Screen_WarlockEvent::callAfter(double seconds, std::function<void()> step) {
  next_step_ = {gui.loop.clock.now() + seconds, seconds, std::move(step)};
}

void Screen_WarlockEvent::update(std::uint32_t catalysts) {
  const core::GameClock& clock = gui.loop.clock;
  if (next_step_) {
    const double latest_time = clock.now() + next_step_->delay;
    next_step_->time = std::min(next_step_->time, latest_time);  // the clock may have been set back
  }
  const bool is_step_due = next_step_ && clock.now() >= next_step_->time;
  if (is_step_due) {
    const std::function<void()> step = next_step_->call;
    next_step_.reset();  // before the call, which may set the next one
    step();
  }
  if (wg_anim_->visible) {
    const double faded = fading_since_ ? clock.progress(*fading_since_, fade_duration) : 0;  // 0 to 1
    wg_anim_->alpha = 1 - faded;
    wg_anim_->update();
  }
  if (next_trial_time_) {
    const double seconds_left = *next_trial_time_ - clock.now();
    lbl_timer_.setText(core::FormatClockTimeInterval(seconds_left * 1000));
  }
  lbl_catalysts_value_.setText(core::FormatPrice(catalysts));
}

void Screen_WarlockEvent::animateGamble() {
  fading_since_.reset();  // makes the cups opaque again; they faded at the end of the previous game
  wg_anim_->visible = true;
  hideStatuettes();

  // Plays the animation one to three times, alternately forwards and backwards.
  core::FrameBasedPlayback& playback = wg_anim_->playback;
  playback.stop();
  playback.start(gui.loop.clock.now(), core::Playback::PINGPONG);
  const std::int32_t passes = rng_.InclusiveRange(1, 3);
  const double duration = playback.duration() * passes;
  callAfter(duration, [this, passes] { stopCups(passes); });
}

// Called when the animation has been played `passes` times. Stops it where the last pass has ended, and lets
// the player choose a cup.
void Screen_WarlockEvent::stopCups(int passes) {
  core::FrameBasedPlayback& playback = wg_anim_->playback;
  const bool ends_forwards = passes % 2 == 1;
  const int last_frame = playback.num_frames() - 1;
  playback.stop();
  playback.setCurrentFrame(ends_forwards ? last_frame : 0);
  setCupsClickable(true);
}

void Screen_WarlockEvent::reveal(std::size_t cup, bool win, std::function<void()> on_close) {
  setCupsClickable(false);
  if (win) {
    showStatuette(cup);
    lbl_tooltip_.setText(gui.language.tr("УГАДАЛИ, ПОЗДРАВЛЯЮ", "JUST RIGHT!"));
    wg_tooltip_.color = runtime::Color{0.2f, 1, 0.2f};  // green
  } else {
    const std::size_t next_or_previous_cup = (cup + 1 + rng_.Exclusive(2)) % 3;
    showStatuette(next_or_previous_cup);
    lbl_tooltip_.setText(gui.language.tr("ВОТ И НЕ УГАДАЛИ", "WRONG GUESS"));
    wg_tooltip_.color = runtime::Color{1, 0.2f, 0.2f};  // red
  }
  wg_tooltip_.visible = true;
  fading_since_ = gui.loop.clock.now();

  input_block_ = gui.application.stage.blockInput();
  callAfter(fade_duration, [this, on_close = std::move(on_close)] {
    endGame();
    on_close();
  });
  // A closed screen isn't updated, and wouldn't end the game.
  unblock_timer_ = {gui.application.timers, fade_duration * 1000, [this] { input_block_.reset(); }};
}

}  // namespace lobby
