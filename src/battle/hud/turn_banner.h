// Who begins, whose turn it is, and how long it lasts.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "battle/hud/ui_component.h"
#include "runtime/color.h"
#include "runtime/timer.h"

namespace battle {

// The coin toss. It says who begins and starts the mode when it closes, but only in a battle that goes on.
class WindowTurnSelection : public Window {
 public:
  explicit WindowTurnSelection(Game& game);

  void SetTurnSide(int side);  // the toss ends on that side

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Toss;
  std::shared_ptr<Toss> toss_;
};

class UINextTurnMessage : public UIComponent {
 public:
  explicit UINextTurnMessage(Game& game, double x = 0, double y = 0);

  std::function<void()> showingEndCallback;  // once after each Show
  void Show(const std::string& turnText, const std::string& phaseText, runtime::Rgb color);
  bool isShowing() const;

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Banner;
  std::shared_ptr<Banner> banner_;
};

// Skips the player's turn when it has run out.
class UITurnTime : public UIComponent {
 public:
  explicit UITurnTime(Game& game, double x = 0, double y = 0);

  void Start();
  void Stop();
  void Pause();
  void Resume();
  runtime::Timer turnTimer;  // its count: the seconds elapsed

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void Tick();

  struct Clock;
  std::shared_ptr<Clock> clock_;
};

}  // namespace battle
