// Lessons: the lobby is darkened except for the next control, an arrow points at it, and nothing else can be
// clicked.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/language.h"
#include "lobby/rules/tutorial_stages.h"
#include "runtime/display_object.h"
#include "runtime/geometry.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

// Shows the steps of a stage, but the lesson decides when each of them begins. Steps are numbered from 1.
// Calls with any number but the next one do nothing, so callers needn't check that.
class Tutorial : public TutorialStages {
 public:
  using Callback = std::function<void()>;

  explicit Tutorial(Client& client);
  ~Tutorial();

  // Stages, each of which is a lesson

  // Begins the stage with this id, before its first step. "" calls `endStage`.
  void EnableStage(const std::string& id);
  void endStage();  // does nothing if no stage runs
  bool StageEnabled(const std::string& id) const;
  unsigned steps_done() const { return last_step_; }  // includes the step that runs
  bool stepRuns() const { return running_step_.has_value(); }
  std::optional<runtime::Rectangle> spot() const;  // where the arrow points, in pixels of the stage
  void skip();
  bool last_tutorial_skipped = false;  // whether the skip button was clicked in any lesson

  // Steps. `proceed` is called after all listeners have received the click that ends the step.
  struct Tip {
    core::Text text = {};  // no tip is shown if this is empty
    bool stick_to_top = false;
  };
  // The player has to click the control. `arrow_angle` is the side from which the arrow points at it: 0
  // right, 90 above.
  void ClickButtonTask(unsigned step, const std::string& id, runtime::DisplayObject& control,
                       double arrow_angle, Tip tip, Callback proceed = {});
  // The player reads about the object. A click on the object only continues the lesson.
  void HilightDisplayObjectTask(unsigned step, const std::string& id, runtime::DisplayObject& object, Tip tip,
                                Callback proceed = {});
  void ReadTextTask(unsigned step, const std::string& id, Tip tip, Callback proceed = {});
  // WaitTask and ClickGameplayAreaTask last until the battle reports that the step is over. Then
  // `endStep` has to be called.
  void WaitTask(unsigned step, const std::string& id, Tip tip);
  void ClickGameplayAreaTask(unsigned step, const std::string& id, runtime::Point on_stage, double size,
                             double arrow_angle, Tip tip, bool press_and_hold = false);
  void UpdateGameplayArrow(runtime::Point on_stage);
  void hideArrowAndTip();
  bool waitsForBattle() const { return running_step_ && running_step_->ends_by == EndsBy::battle; }
  void endStep();
  void setStepsDone(unsigned step);

  // The display
  bool speaksAbove() const;            // whether a tip covers the upper part of the screen
  void SetShadeAllowed(bool allowed);  // false in battles, which aren't darkened
  void moveOverlayAbove(
      const runtime::DisplayObject& view);  // shows the lesson above this child of the stage
  void CleanupStage();                      // hides the current step
  void PauseForExitConfirmation(bool paused);

 private:
  class Overlay;
  // What ends a step: a click on its control, reading (a click on tip or object), or a report of the battle
  enum class EndsBy { click, reading, battle };
  struct Step {
    EndsBy ends_by = EndsBy::reading;
    Callback proceed = {};
    std::weak_ptr<runtime::DisplayObject> target = {};
    std::optional<runtime::Rectangle> spot = {};  // in pixels of the stage
    std::optional<double> arrow_angle = {};
    bool press_and_hold = false;
    double began_at = 0;  // when the step began, in milliseconds of the program's clock
  };
  void begin(unsigned step, const std::string& id, const Tip& tip, Step task);
  void finishStep();
  void onClickWhileReading(const runtime::PointerEvent& click);
  bool isOnExplainedObject(const runtime::PointerEvent& click) const;
  void createOverlay();
  void onSkipClick();
  void skipAllLessons();
  void filterEvent(runtime::PointerEvent& event);
  void filterPress(runtime::PointerEvent& event);
  bool isOnTarget(const runtime::DisplayObject& touched) const;
  void update();

  Client& client_;
  std::shared_ptr<Overlay> overlay_;  // null before the first stage
  unsigned last_step_ = 0;            // number of the last step that has begun; 0 before the first
  std::optional<Step> running_step_;
  runtime::DelayedCalls delayed_calls_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
