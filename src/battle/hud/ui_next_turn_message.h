// The banner that sweeps over the screen before a turn.
#pragma once

#include <string>

#include "battle/board/ui_component.h"
#include "runtime/color.h"
#include "runtime/timer.h"

namespace battle {

class UINextTurnMessage : public UIComponent {
 public:
  explicit UINextTurnMessage(Game& game, double x = 0, double y = 0);

  // Calls `onHidden` when the message has disappeared, unless another message replaces it before.
  void Show(const std::string& turnText, const std::string& phaseText, runtime::Rgb color,
            double milliseconds, Done onHidden);
  bool isShowing() const { return isShowing_; }

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  enum class Edge { upper, lower };
  void AddEdge(Edge edge, const runtime::Texture& ornament, double bandWidth);
  double alphaWhileStretched() const;
  void SweepIn(double share);
  void SweepOut(double share);

  runtime::TextField* turnText_ = nullptr;
  runtime::TextField* phaseText_ = nullptr;
  runtime::DelayedCall timeUntilSweepOut_;  // only its state is used; it calls nothing
  Done onHidden_;
  bool isShowing_ = false;
};

}  // namespace battle
