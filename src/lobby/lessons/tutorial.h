// Lessons: the lobby grows dark but for what comes next, an arrow points there, and nothing else can be
// pressed.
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

// What leads through the steps of one stage knows when each is due; here they are only shown. They are
// counted from 1 as they begin, and a task whose turn it isn't does nothing: whoever reaches its place may
// simply call.
class Tutorial : public TutorialStages {
 public:
  using Callback = std::function<void()>;

  explicit Tutorial(Client& client);
  ~Tutorial();

  // Stages
  void EnableStage(const std::string& id);  // "": ends the one that runs
  bool StageEnabled(const std::string& id) const;
  unsigned steps_done() const { return step_; }
  bool stepRuns() const { return running_.has_value(); }  // the last one hasn't been passed
  std::optional<runtime::Rectangle> spot() const;         // where the arrow points, in pixels of the stage
  void skip();
  // Notes a stage as passed, and shows what it has brought; -1 steps: it was skipped. One that is passed
  // already brings nothing more.
  void finalizeTutorial(const std::string& id, int steps_done, Callback on_rewarded = {});
  void forgetPlace(const std::string& id);  // where he is in this lesson: it won't go on at the next start
  bool last_tutorial_skipped = false;

  // Steps. What comes next runs once the click that ends a step has been heard by all.
  struct Tip {
    core::Text text = {};  // none: no tip
    bool stick_to_top = false;
  };
  // The player clicks the control. The angle says from where the arrow comes: 0 right, 90 above.
  void ClickButtonTask(unsigned step, const std::string& id, runtime::DisplayObject& control,
                       double arrow_angle, Tip tip, Callback proceed = {});
  // He reads about the object; pressing it only goes on.
  void HilightDisplayObjectTask(unsigned step, const std::string& id, runtime::DisplayObject& object, Tip tip,
                                Callback proceed = {});
  void ReadTextTask(unsigned step, const std::string& id, Tip tip, Callback proceed = {});
  // The battle itself says when he has done it, and then `completeAction` is called.
  void WaitTask(unsigned step, const std::string& id, Tip tip);
  void ClickGameplayAreaTask(unsigned step, const std::string& id, runtime::Point on_stage, double size,
                             double arrow_angle, Tip tip, bool press_and_hold = false);
  void UpdateGameplayArrow(runtime::Point on_stage);
  void stepAside();  // he has done it, and watches what comes of it
  bool waitsForBattle() const { return running_ && running_->ends_by == EndsBy::battle; }
  void completeAction();
  void setStepsDone(unsigned step);  // whatever was shown: so many are done

  // The display
  bool speaksAbove() const;                            // a text lies over the upper part of the screen
  void SetShadeAllowed(bool allowed);                  // a battle stays bright
  void showAbove(const runtime::DisplayObject& view);  // a child of the stage
  void CleanupStage();                                 // hides the step
  void PauseForExitConfirmation(bool paused);

 private:
  class Overlay;
  enum class EndsBy { click, tap, battle };
  struct Step {
    EndsBy ends_by = EndsBy::tap;
    Callback proceed = {};
    std::weak_ptr<runtime::DisplayObject> target = {};
    std::optional<runtime::Rectangle> spot = {};  // in pixels of the stage
    std::optional<double> arrow_angle = {};
    bool press_and_hold = false;
    double since = 0;  // milliseconds of the program's clock
  };
  void begin(unsigned step, const std::string& id, const Tip& tip, Step task);
  void pass();
  void showReward(std::uint32_t coins, Callback on_close);
  void filterEvent(runtime::PointerEvent& event);
  void update();
  void IncreaseReward(int steps = 1);

  Client& client_;
  std::shared_ptr<Overlay> overlay_;  // none before the first stage
  unsigned step_ = 0;
  std::optional<Step> running_;
  runtime::DelayedCalls calls_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
