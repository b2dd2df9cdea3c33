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

// Shows the steps of a lesson, but the lesson decides when each of them begins. Steps are numbered from 1.
// Calls with any number but the next one do nothing, so callers needn't check that. The ids of lessons are
// also called stages, such as "tut_fd".
class Tutorial : public TutorialStages {
 public:
  using Callback = std::function<void()>;

  explicit Tutorial(Client& client);
  ~Tutorial();

  // Lessons
  void EnableStage(const std::string& id);  // begins the lesson, before its first step; "" ends it
  bool StageEnabled(const std::string& id) const;
  void endLesson();                                                 // does nothing if no lesson runs
  void skip();                                                      // ends the lesson, and marks it as passed
  bool last_tutorial_skipped() const { return was_skip_clicked_; }  // in any lesson since the game's start

  // Steps that the player ends. `proceed` is called after all listeners have received the click for that.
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

  // Steps that last until the battle reports that they are over. Then `endStep` has to be called.
  void WaitTask(unsigned step, const std::string& id, Tip tip);
  void ClickGameplayAreaTask(unsigned step, const std::string& id, runtime::Point on_stage, double size,
                             double arrow_angle, Tip tip, bool press_and_hold = false);
  void UpdateGameplayArrow(runtime::Point on_stage);
  void hideArrowAndTip();
  bool waitsForBattle() const { return running_step_ && running_step_->ends_by == EndsBy::battle; }

  // Progress. Each step that ends adds its part to the reward that is shown.
  bool stepRuns() const { return running_step_.has_value(); }
  void endStep();                                     // does nothing if no step runs
  unsigned steps_done() const { return last_step_; }  // includes the step that runs
  void setStepsDone(unsigned step);                   // skips steps, or goes back

  // The display
  std::optional<runtime::Rectangle> spot() const;  // where the arrow points, in pixels of the stage
  bool speaksAbove() const;                        // whether a tip covers the upper part of the screen
  void SetShadeAllowed(bool allowed);              // false in battles, which aren't darkened
  void moveOverlayAbove(const runtime::DisplayObject& view);  // `view` is a child of the display's stage
  void PauseForExitConfirmation(bool paused);                 // hides the step while a question is shown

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
  void endStepAndProceed();
  void CleanupStage();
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
  bool was_skip_clicked_ = false;
  runtime::DelayedCalls delayed_calls_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
