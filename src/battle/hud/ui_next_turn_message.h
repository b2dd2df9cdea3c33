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
  bool isShowing() const { return state_ != State::hidden; }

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
  void Hide();

  runtime::TextField* turnText_ = nullptr;
  runtime::TextField* phaseText_ = nullptr;
  enum class State { hidden, sweepingIn, sweepingOut };  // stays in sweepingIn while it has its normal width
  State state_ = State::hidden;
  runtime::DelayedCall sweepOutLater_;
  Done onHidden_;
};

}  // namespace battle
