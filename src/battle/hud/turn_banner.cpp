/*
 * Runs the battle's turn displays: a coin toss window, a banner that announces a turn, and a clock
 * that counts the turn down. Each keeps its state in a private struct that Added fills with
 * pictures and Removed empties, and Update animates it from the seconds since the last frame. The
 * toss writes game.mode->isPlayerTurn and starts the mode once it is removed; the clock reads the
 * same flag to choose which half to animate and whether to skip. The clock's numbers come from a
 * timer that ticks every second, while its bar, glow and lamps follow them gradually in Update.
 */
#include "battle/hud/turn_banner.h"

#include <algorithm>
#include <cmath>

#include "battle/game.h"
#include "battle/harness/tcp.h"
#include "battle/hud/gui.h"
#include "battle/input.h"
#include "battle/modes/game_mode.h"
#include "battle/modes/mode_base.h"
#include "battle/modes/replay_data.h"
#include "battle/sound_manager.h"
#include "runtime/assets.h"
#include "runtime/clip.h"
#include "runtime/text.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

// The middle of the screen, without the parts that notches take.
runtime::Point screenCentre(const Game& game) {
  // With a width of 1000 and insets[0] of 100, x is 550, the middle of 100 to 1000. With a height
  // of 600 and insets[3] of 40, y is 280, the middle of 0 to 560.
  const auto& insets = game.session.safeAreaInsets;
  return {(game.screenWidth + insets[0]) / 2.0, (game.screenHeight - insets[3]) / 2.0};
}

}  // namespace

// Coin toss

namespace {

// Slowing down takes (60 - 15) / 25 = 1.8 seconds. After that the coin keeps turning at stopRate
// until the chosen face comes up.
constexpr double startRate = 60, stopRate = 15, slowing = 25;  // frames a second, and what they lose in one
constexpr int playersFace = 9, enemysFace = 3;
constexpr double waiting = 1.2, fading = 2, shakeTime = 0.2, shake = 3;

}  // namespace

struct WindowTurnSelection::Toss {
  runtime::Image* darkness = nullptr;
  runtime::Clip* coin = nullptr;
  int face = playersFace;
  bool isChosen = true;  // developers choose with a key
  bool hasLanded = false;
  double sinceLanding = 0;
};

WindowTurnSelection::WindowTurnSelection(Game& game) : Window(game), toss_(std::make_shared<Toss>()) {
  layer = 1'000'000'000;
  isCollidable = true;
  setUpdatable(true);
}

void WindowTurnSelection::Added() {
  Window::Added();
  Toss& toss = *toss_;
  toss.darkness = &make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  auto& shadow = make<runtime::Image>(game.texture("coin_shadow")).center();
  shadow.setScale(5);
  toss.coin = &make<runtime::Clip>(game.assetManager->textures("coin0"), startRate);
  toss.coin->center();
  toss.coin->setScale(0.5);
  toss.coin->play(game.application.clips);
  StageResized();

  // A replay's recorded side takes precedence over the emulated lobby's random one, and that over
  // the session's.
  bool playerBegins = game.session.first_turn_is_mine;
  if (game.current == GameMode::REPLAY) {
    playerBegins = game.replay.firstTurn == 0;
  } else if (game.lobby.isEmulation()) {
    playerBegins = game.random.RandomSign() > 0;
  }
  // While this is false, Update only looks for a key, so the coin keeps spinning at its full rate.
  toss.isChosen = !game.inConnectEmulationMode || game.current == GameMode::REPLAY;
  toss.face = playerBegins ? playersFace : enemysFace;
  game.mode->isPlayerTurn = playerBegins;
  game.sounds.PlaySound("coin_start");
}

// Overrides the side that Added has set. Setting stopRate at once skips the slowing, so the coin
// lands as soon as the face comes up.
void WindowTurnSelection::SetTurnSide(int side) {
  toss_->isChosen = true;
  toss_->face = side == 0 ? playersFace : enemysFace;
  toss_->coin->frameRate = stopRate;
  game.mode->isPlayerTurn = side == 0;
}

void WindowTurnSelection::Update(double seconds) {
  Toss& toss = *toss_;
  if (!toss.isChosen) {
    for (int side : {0, 1}) {
      // Key 1 stands for side 0, the player, and key 2 for side 1.
      if (!game.input.pressed('1' + side)) continue;
      if (game.tcp) {
        game.tcp->Send("COMMAND*T*" + std::to_string(side));  // comes back to both modules
      } else {
        SetTurnSide(side);
      }
    }
    return;
  }
  runtime::Clip& coin = *toss.coin;
  if (!toss.hasLanded) {
    // The landing is tested only at stopRate, so the face can't end the toss early. A clip with
    // too few frames to contain the face lands at once, as it would otherwise spin forever.
    if (coin.frameRate > stopRate) {
      coin.frameRate = std::max(stopRate, coin.frameRate - slowing * seconds);
    } else if (coin.currentFrame() == toss.face || coin.numFrames() <= toss.face) {
      game.sounds.PlaySound("gong");
      coin.stop();
      toss.hasLanded = true;
    }
    return;
  }
  toss.sinceLanding += seconds;
  // The coin trembles by up to 3 in each direction for 0.2 seconds; after that both bounds are 0.
  // The window stays opaque until 1.2 seconds after the landing, then fades by 2 a second, which
  // takes half a second from full opacity.
  const double tremble = toss.sinceLanding < shakeTime ? shake : 0;
  coin.x = game.random.RandomNumber(tremble, -tremble);
  coin.y = game.random.RandomNumber(tremble, -tremble);
  if (toss.sinceLanding < waiting) return;
  alpha -= fading * seconds;
  if (alpha <= 0) game.gui.CloseWindow(this);
}

void WindowTurnSelection::StageResized() {
  setPosition(screenCentre(game));
  setScale(std::max(1.0, game.screenScaleFactor));
  if (!toss_->darkness) return;
  // The window's middle is shifted by the insets, so a picture of just the screen's size would
  // leave a strip uncovered. Twice the size covers it, and the scale is at least 1.
  toss_->darkness->setWidth(2.0 * game.screenWidth);
  toss_->darkness->setHeight(2.0 * game.screenHeight);
}

void WindowTurnSelection::Removed() {
  toss_->coin = nullptr;
  toss_->darkness = nullptr;
  Window::Removed();
  // The window can also be removed because the game is closing or the battle has ended, and then
  // the mode must not start.
  if (!game.isDestroying() && !game.isDestroyed() && !game.mode->isEnded) game.mode->Start();
}

// Banner

namespace {

constexpr double holding = 1000;  // milliseconds
constexpr double sweep = 10;      // share of the way left, a second
constexpr double widest = 10;

}  // namespace

struct UINextTurnMessage::Banner {
  runtime::TextField* turn = nullptr;
  runtime::TextField* phase = nullptr;
  runtime::DelayedCall hold;
  bool shows = false;
};

UINextTurnMessage::UINextTurnMessage(Game& game, double x, double y)
    : UIComponent(game, x, y), banner_(std::make_shared<Banner>()) {
  pausable = true;
  visible = false;
}

void UINextTurnMessage::Added() {
  UIComponent::Added();
  // A band across the screen keeps the words apart from the board.
  auto& band = make<runtime::Image>(game.texture("pixel_black_alpha")).center();
  band.setWidth(4 * Game::screenBaseWidth);
  band.setHeight(160);
  band.y = -10;
  band.alpha = 0.8;
  using runtime::Align, runtime::VerticalAlign;
  banner_->turn = &AddText("", {.size = 50,
                                .align = Align::center,
                                .verticalAlign = VerticalAlign::bottom,
                                .boxWidth = 900,
                                .boxHeight = 70});
  // The turn's box reaches from -80 to -10 and the phase begins at 10, within the band from -90 to
  // 70. An x of -450 centres the boxes, which are 900 wide.
  banner_->turn->setPosition({-450, -80});
  banner_->phase = &AddText("", {.size = 40, .color = 0xCCCCCC, .align = Align::center, .boxWidth = 900});
  banner_->phase->setPosition({-450, 10});
  StageResized();
}

void UINextTurnMessage::Removed() {
  banner_->hold.cancel();
  banner_->turn = banner_->phase = nullptr;
  UIComponent::Removed();
}

bool UINextTurnMessage::isShowing() const { return banner_->shows; }

void UINextTurnMessage::Show(const std::string& turnText, const std::string& phaseText, runtime::Rgb color) {
  // Before Added and after Removed there are no text fields, so the call does nothing and
  // showingEndCallback isn't called for it.
  if (!banner_->turn) return;
  banner_->turn->setText(turnText);
  banner_->turn->setColor(color);
  banner_->phase->setText(phaseText);
  banner_->shows = true;
  // The call itself does nothing; Update only asks whether it is still pending. The 1000
  // milliseconds include the time in which the banner narrows.
  banner_->hold = runtime::DelayedCall(game.timers, holding, [] {});
  StageResized();
  // Must follow StageResized, which resets the scale to normal. The banner starts wide and
  // transparent, and Update narrows it.
  scaleX = widest * game.screenScaleFactor;
  alpha = 0;
  visible = true;
  setUpdatable(true);
}

void UINextTurnMessage::Update(double seconds) {
  if (!game.mode->isStarted || !banner_->shows) return;
  // Capped at 1, so that a long frame ends at the target instead of overshooting it.
  const double step = std::min(1.0, sweep * seconds);
  if (banner_->hold.pending()) {
    scaleX += (game.screenScaleFactor - scaleX) * step;
    // The approach slows down and would never quite arrive, so the last hundredth is skipped. Only
    // then does the opacity become 1.
    if (scaleX <= game.screenScaleFactor + 0.01) scaleX = game.screenScaleFactor;
    alpha = scaleX == game.screenScaleFactor ? 1 : std::max(0.0, 1 - 0.1 * scaleX);
    return;
  }
  // Aims at 11, because a banner that aimed at 10 would only come ever closer to it. At 60 frames
  // a second and a normal scale of 1, it passes 10 after 13 frames, when alpha has reached 0.
  scaleX += (widest + 1 - scaleX) * step;
  alpha = std::max(0.0, 1 - 0.1 * scaleX);
  if (scaleX < widest) return;
  banner_->shows = false;
  visible = false;
  setUpdatable(false);
  // Comes last, so that the callback can call Show again without its new state being overwritten
  // here.
  if (showingEndCallback) showingEndCallback();
}

void UINextTurnMessage::StageResized() {
  setScale(game.screenScaleFactor);
  setPosition(screenCentre(game));
}

// Turn clock

namespace {

constexpr double barRest = 0.13;  // what stays of a bar when the time is up
constexpr int blinkFrom = 10;     // seconds left
constexpr runtime::Rgb sideColours[] = {0x00FF00, 0xFF0000};

}  // namespace

struct UITurnTime::Clock {
  struct Side {
    runtime::Image* bar = nullptr;
    runtime::Image* glow = nullptr;
    std::array<runtime::Image*, 3> phases{};
  };
  std::array<Side, 2> sides;
  runtime::TextField* text = nullptr;
  runtime::Image* circle = nullptr;
  double startedAt = 0;
  int maximum = 0, remaining = 0;
  bool fades = true;

  // A maximum of 0 means a turn without a time limit, and mustn't be divided by.
  double share() const { return maximum > 0 ? double(remaining) / maximum : 0; }
};

UITurnTime::UITurnTime(Game& game, double x, double y)
    : UIComponent(game, x, y), turnTimer(game.timers, 1000), clock_(std::make_shared<Clock>()) {
  turnTimer.tick = [this] { Tick(); };
  setUpdatable(true);
}

void UITurnTime::Added() {
  UIComponent::Added();
  Clock& clock = *clock_;
  for (int team = 0; team < 2; ++team) {
    // The player's half mirrors the opponent's: negative scale and negative x. The lamps stand at
    // 75, 103 and 131 on the right, and at the same distances on the left.
    const double side = team == 0 ? -1 : 1;
    Clock::Side& parts = clock.sides[team];
    const auto add = [&](const char* picture, double x, double y) {
      auto& image = make<runtime::Image>(game.texture(picture));
      image.scaleX = side;
      image.x = side * x;
      image.y = y;
      return &image;
    };
    add("turnBarPlask", 0, 10);
    parts.bar = add("turnBar", 0, 20);
    parts.bar->tint = sideColours[team];
    parts.bar->visible = false;
    parts.glow = add(team == 0 ? "hp_glow_inc" : "hp_glow_dec", 0, 27);
    parts.glow->center();
    parts.glow->alpha = 0;
    parts.glow->blendMode = runtime::BlendMode::add;
    for (int phase = 0; phase < 3; ++phase) {
      const double place = 75 + 28 * phase;
      add("phase_buble_off", place, 40)->alpha = 0.75;
      parts.phases[phase] = add("phase_buble", place, 40);
      parts.phases[phase]->alpha = 0;
    }
  }
  auto& field = make<runtime::Image>(game.texture("timer_field"));
  field.x = -field.width() / 2;
  clock.text = &AddText("", runtime::TextField::Style::centered(25, 130, 54));
  clock.text->x = -65;
  clock.text->setText("00:00");
  clock.circle = &make<runtime::Image>(game.texture("timer_circle")).center();
  clock.circle->y = 27;
  clock.circle->visible = false;
}

void UITurnTime::Removed() {
  // The reset that follows sets the picture pointers to null; Start, Stop and Update check `text`
  // to see whether the clock is on display.
  turnTimer.stop();
  *clock_ = {};
  UIComponent::Removed();
}

void UITurnTime::Start() {
  Clock& clock = *clock_;
  if (!clock.text) return;
  clock.maximum = clock.remaining = static_cast<int>(game.session.turn_timeout);
  clock.startedAt = game.application.clock->milliseconds();
  turnTimer.repeatCount = clock.maximum;
  turnTimer.reset();
  // Without a time limit the timer stays off, so Update leaves the bar at its full length and the
  // text stays "00:00".
  if (clock.maximum > 0) turnTimer.start();

  const int mover = game.mode->isPlayerTurn ? 0 : 1;
  for (int team = 0; team < 2; ++team) {
    clock.sides[team].bar->visible = team == mover;
    clock.sides[team].bar->scaleX = team == 0 ? -1 : 1;
    clock.sides[team].glow->alpha = 0;
  }
  // Only the waiting side's lamps go out. The mover's stay as they are, so lamps of earlier phases
  // remain lit if the clock is started again in the same turn.
  for (runtime::Image* phase : clock.sides[1 - mover].phases) phase->alpha = 0;
  clock.text->alpha = 1;
  clock.fades = true;
  clock.circle->visible = false;
  // Shows the time at once instead of after the first second.
  Tick();
}

void UITurnTime::Stop() {
  Clock& clock = *clock_;
  turnTimer.stop();
  if (!clock.text) return;
  clock.text->setText("");
  clock.circle->visible = !game.mode->isEnded;
  for (Clock::Side& side : clock.sides) side.glow->alpha = 0;
}

void UITurnTime::Pause() {
  turnTimer.stop();
  // What is left becomes the new total, and Resume counts from its own moment, so the pause costs
  // no time. If 18 of 30 seconds are left, the clock goes on from 18, and share() is measured
  // against 18.
  clock_->maximum = clock_->remaining;
}

void UITurnTime::Resume() {
  clock_->startedAt = game.application.clock->milliseconds();
  turnTimer.start();
}

void UITurnTime::Tick() {
  Clock& clock = *clock_;
  const double elapsed = game.application.clock->milliseconds() - clock.startedAt;
  // Computed from the clock rather than by counting ticks, so late ticks don't add up. Rounding
  // absorbs small delays: with a maximum of 30, a tick after 1040 milliseconds gives 28.96, shown
  // as 29.
  clock.remaining = std::max(0, static_cast<int>(std::floor(clock.maximum - elapsed / 1000 + 0.5)));
  const auto twoDigits = [](int number) { return (number < 10 ? "0" : "") + std::to_string(number); };
  clock.text->setText(twoDigits(clock.remaining / 60 % 60) + ":" + twoDigits(clock.remaining % 60));

  if (clock.maximum == 0 || (clock.remaining > 0 && !game.mode->isEnded)) return;
  // Stop comes before Skip, as it would otherwise halt a clock that Skip may have started for the
  // next turn. When the opponent's time is up, the clock only stops.
  Stop();
  if (game.mode->isPlayerTurn && !game.mode->isEnded) game.mode->Skip();
}

void UITurnTime::Update(double seconds) {
  Clock& clock = *clock_;
  if (!clock.text) return;
  // Precedes the check of the timer, because the circle turns while the timer is stopped.
  if (clock.circle->visible) clock.circle->rotation += 5 * seconds;
  if (!turnTimer.running()) return;

  if (clock.remaining <= blinkFrom) {
    double& alpha = clock.text->alpha;
    // Fades out in half a second and back in as long. The clamp makes alpha exactly 0 or 1 at the
    // ends, which the comparison below needs to reverse the direction.
    alpha = std::clamp(alpha + (clock.fades ? -2 : 2) * seconds, 0.0, 1.0);
    if (alpha == 0 || alpha == 1) clock.fades = alpha == 1;
  }
  const int mover = game.mode->isPlayerTurn ? 0 : 1;
  Clock::Side& side = clock.sides[mover];
  // `share` runs from 0.87 to 0, and barRest is added for the length. At half time that is 0.435 +
  // 0.13 = 0.565. The sign of scaleX only holds the direction, so the length is taken without it.
  const double direction = mover == 0 ? -1 : 1, share = clock.share() * (1 - barRest);
  const double length = std::abs(side.bar->scaleX);
  side.bar->scaleX = direction * (length + (share + barRest - length) * std::min(1.0, seconds));
  side.glow->x = side.bar->x + side.bar->scaleX * (side.bar->texture ? side.bar->texture->width() : 0);
  // The glow flickers and brightens as time runs out: between about 0.10 and 0.13 at the start,
  // and between 0.75 and 1 at the end.
  side.glow->alpha = game.random.RandomNumber(1 - share, 0.75 - 0.75 * share);
  // Phases count from 1 and lamps from 0; a phase out of range uses the nearest lamp.
  const int phase = std::clamp(game.mode->phase, 1, 3) - 1;
  side.phases[phase]->alpha = std::min(1.0, side.phases[phase]->alpha + 2 * seconds);
}

}  // namespace battle
