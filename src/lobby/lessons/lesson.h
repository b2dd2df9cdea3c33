// A lesson in the lobby: a table of steps, which are shown one after another.
//
//   static constexpr Step goldMine[] = {
//       {.tip = {"Постройте шахту!", "Build a mine!"}, .control = [](Client& client) { return ...; }},
//       {.moment = "a building is offered", .arrow = 45},
//   };
//
// The first step begins at once: the lobby is darkened except for the control, and the player has to click
// it. This opens a building's dialog, whose owner announces the moment:
//
//   client.frame.announce("a building is offered", dialog.btn_buy);
//
// The second step waits for this moment, and points at the button that was announced with it. Moments are
// announced whether a lesson is running or not.
//
// The device stores how far the player has got. If the game is closed, the next start continues the lesson
// there. If the server lacks the result of an earlier step, such as a building, the player repeats that step.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string_view>

#include "lobby/lessons/tutorial.h"

namespace lobby {

class Lesson {
 public:
  struct Step {
    enum Kind {
      press,      // the player clicks the control
      highlight,  // the player reads about the control, and continues with a click anywhere
      read        // the player only reads
    };
    std::string_view moment = {};  // the step waits for this moment; "" to follow the previous step at once
    Kind kind = press;
    double arrow = 0;     // the side from which the arrow points at the control: 0 right, 90 above
    core::Text tip = {};  // shown in the upper or lower half, away from the control
    bool at_top = false;  // always shows the tip at the top
    runtime::DisplayObject* (*control)(Client&) = nullptr;  // used instead of the control that was announced
    bool (*ready)(Client&) = nullptr;                       // the step waits until this is true
    void (*before)(Client&) = nullptr;                      // runs as the step begins
    // After an interruption, the lesson skips the next steps for which `done` returns true. Some steps need
    // the result of an earlier click, such as a new building. If the server didn't receive the click, the
    // lesson goes back by `steps_back`, so that the player repeats it.
    bool (*done)(Client&) = nullptr;
    unsigned steps_back = 0;
    bool is_result_lasting = true;  // false if the result ends by itself: an emptied mine fills again
    bool leads_home = false;        // the step only leaves a screen, and counts as done if the game is closed
    // Several steps may wait for the same moment. Each time it is announced, analytics counts it once for
    // each of these steps, but with `counts_alone` only once.
    bool counts_alone = false;
  };
  // `id` is a stage of Tutorial. If `funnel` is set, analytics receives the player's progress: "funnel1",
  // "funnel2" and so on, one for each step whose moment has come. Counting continues after the lesson was
  // skipped, otherwise the funnel would end there.
  Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel = nullptr);

  void begin(unsigned passed = 0);  // `passed`: steps that were done before the game was closed

  // Returns how many steps analytics counts each time `step.moment` is announced with Frame::announce.
  static constexpr unsigned stepsForAnalytics(const Step& step, std::span<const Step> steps) {
    if (step.moment.empty() || step.counts_alone) return 1;
    return static_cast<unsigned>(std::ranges::count(steps, step.moment, &Step::moment));
  }
  // Returns how many steps analytics has counted when the `passed` ones of all steps are done.
  static constexpr unsigned stepsForAnalytics(std::span<const Step> passed, std::span<const Step> steps) {
    unsigned total = 0;
    for (const Step& step : passed) total += stepsForAnalytics(step, steps);
    return total;
  }

 private:
  void onMoment(std::string_view moment, runtime::DisplayObject& control);
  bool isStepShown() const;
  unsigned countLastingSteps(std::span<const Step> passed) const;
  void storeProgress();
  void continueIfPossible();
  bool waitsOnWayBack() const;
  void skipDoneStepsAndResume();
  bool isEarlierClickLost(const Step& step) const;
  void repeatEarlierClick();
  void finish();
  void showWayBack();
  runtime::DisplayObject* findControl(const Step& step);
  bool tryToBegin(unsigned step_index);
  void show(const Step& step, unsigned number, runtime::DisplayObject* control);
  void point(const Step& step, unsigned number, runtime::DisplayObject& control);
  bool canBeClicked(runtime::DisplayObject* control) const;
  void reportSteps(unsigned steps);

  Client& client_;
  const char *const id_, *const funnel_;
  const std::span<const Step> steps_;
  unsigned reported_steps_ = 0;             // to analytics
  std::set<std::string_view> new_moments_;  // announced since the last step began
  // The controls of all moments, including earlier ones
  std::map<std::string_view, std::weak_ptr<runtime::DisplayObject>> announced_controls_;
  enum class Course {
    steady,       // the player is where the next step begins
    interrupted,  // the player may be anywhere; lasts until the next step is shown
    led_back      // the same, and an arrow points at `way_back_`
  } course_ = Course::steady;
  std::weak_ptr<runtime::DisplayObject> way_back_;  // a control that leads to the next step
  std::vector<runtime::Listener> listeners_;
};

// For steps about a building, such as `.control = buildButtonOf<BuildingType::SMITH>`. The building is no
// parameter, since lessons call the functions of their steps with the client alone.
bool ownsBuilding(const Client& client, std::string_view building);
runtime::DisplayObject* findBuildButton(Client& client, std::string_view building);
template <const auto& building>
bool owns(Client& client) {
  return ownsBuilding(client, building);
}
template <const auto& building>
runtime::DisplayObject* buildButtonOf(Client& client) {
  return findBuildButton(client, building);
}

// Three steps in which the player builds something: a click on its site, the purchase, and this one, which
// closes the notice that the building is there. If it isn't, the lesson goes back to the click on the site.
template <const auto& building>
inline constexpr Lesson::Step close_notice_of_new{.moment = "the notice is open",
                                                  .arrow = -30,
                                                  .ready = owns<building>,
                                                  .done = owns<building>,
                                                  .steps_back = 2};

}  // namespace lobby
