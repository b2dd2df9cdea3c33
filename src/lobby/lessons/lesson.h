// A lesson in the lobby: a table of steps, which are shown one after another.
//
//   static constexpr Step goldMine[] = {
//       {.tip = {"Постройте шахту!", "Build a mine!"}, .control = [](Client& client) { return ...; }},
//       {.moment = "a site is open", .arrow = 45},
//   };
//
// The first step begins at once: the lobby grows dark but for the control, and the player has to press it.
// This opens a building's dialog, whose owner says so:
//
//   client.frame.moment("a site is open", dialog.btn_buy);
//
// The second step has waited for these words. It points at the button that came with them. Whoever says them
// needn't know whether a lesson runs.
//
// Where he is in it is kept on the device. If the game is closed, the next start leads him back there.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <span>
#include <string_view>

#include "lobby/lessons/tutorial.h"

namespace lobby {

class Lesson {
 public:
  struct Step {
    enum Kind {
      press,      // the player presses the control
      highlight,  // he reads about the control, and goes on with a press anywhere
      read        // he only reads
    };
    std::string_view moment = {};  // the words for which the step waits; "": it follows the last one at once
    Kind kind = press;
    double arrow = 0;     // the side from which it points at the control: 0 right, 90 above
    core::Text tip = {};  // lies in the other half of the display than the control
    bool at_top = false;  // the tip always lies at the top
    runtime::DisplayObject* (*control)(Client&) = nullptr;  // in place of the one that the moment names
    bool (*ready)(Client&) = nullptr;                       // the step waits until this is true
    void (*before)(Client&) = nullptr;                      // runs as the step begins
    // It may never come to this step, since an answer got lost: by this it counts as done all the same.
    // Otherwise the lesson goes back so many steps, to the press that must be made again.
    bool (*done)(Client&) = nullptr;
    unsigned steps_back = 0;
    bool leads_home = false;  // he only leaves the place, as he does by closing the game
    // Several steps may wait for the same moment. Analytics counts all of them each time it comes, but of
    // these only the one that is due.
    bool counts_alone = false;
  };
  // The id is a stage of Tutorial. With a `funnel`, analytics hears how far players get: "funnel1", "funnel2"
  // and so on, one for each step whose moment has come; also when the lesson was skipped, or the funnel would
  // end there.
  Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel = nullptr);

  void begin(unsigned passed = 0);  // with so many steps behind him: the game was closed in the middle

  // What analytics counts when the moment of the step comes, and in the whole lesson
  static constexpr unsigned callsOf(const Step& step, std::span<const Step> steps) {
    if (step.moment.empty() || step.counts_alone) return 1;
    return static_cast<unsigned>(std::ranges::count(steps, step.moment, &Step::moment));
  }
  static constexpr unsigned callsOf(std::span<const Step> steps) {
    unsigned calls = 0;
    for (const Step& step : steps) calls += callsOf(step, steps);
    return calls;
  }

 private:
  void onMoment(std::string_view moment, runtime::DisplayObject& control);
  void keepPlace();
  void goOn();
  void catchUp();
  void goBack();
  void showWay();
  bool start(unsigned place);
  void show(const Step& step, unsigned number, runtime::DisplayObject* control);
  void point(const Step& step, unsigned number, runtime::DisplayObject& control);
  bool canBePressed(runtime::DisplayObject& control) const;
  void count(unsigned calls);

  Client& client_;
  const char *const id_, *const funnel_;
  const std::span<const Step> steps_;
  unsigned counted_ = 0;
  // The moments since the last step has begun, and the control that came with each
  using Heard = std::map<std::string_view, std::weak_ptr<runtime::DisplayObject>>;
  Heard heard_, known_;  // and all moments so far
  // The control that leads back to the lesson; none: what is shown is its next step
  std::optional<std::weak_ptr<runtime::DisplayObject>> way_;
  bool is_renewed_ = false;  // what he has may be less than the steps that are done
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
