#include "lobby/lessons/lesson.h"

#include <ranges>

#include "lobby/client.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

using runtime::DisplayObject;

Lesson::Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel)
    : client_(client), id_(id), funnel_(funnel), steps_(steps) {
  const auto on_moment = [this](std::string_view moment, DisplayObject& control) {
    onMoment(moment, control);
  };
  listeners_.push_back(client.frame.moments.add(on_moment));
  listeners_.push_back(client.loop.enterFrame.add([this] { continueIfPossible(); }));
  listeners_.push_back(client.session_renewed.add([this] { skipDoneStepsAndResume(); }));
}

void Lesson::begin(unsigned passed) {
  client_.tutorial.EnableStage(id_);
  new_moments_.clear();  // from an earlier run of this lesson
  course_ = Course::steady;
  const bool is_continued = passed > 0;
  if (is_continued) {
    const std::size_t passed_count = std::min<std::size_t>(passed, steps_.size());
    const std::span<const Step> passed_steps = steps_.first(passed_count);
    // Analytics has already counted these steps, some of them several times, and continues from there.
    reported_steps_ = std::max(reported_steps_, stepsForAnalytics(passed_steps, steps_));
    client_.tutorial.setStepsDone(countLastingSteps(passed_steps));
    skipDoneStepsAndResume();
  }
  continueIfPossible();
}

// Returns how many steps needn't be repeated. After a power failure, the server may lack the latest results,
// such as a new building. The lesson then goes back to the first click after the last result that is there.
unsigned Lesson::countLastingSteps(std::span<const Step> passed) const {
  unsigned lasting = static_cast<unsigned>(passed.size());
  for (unsigned number = lasting; number > 0; --number) {  // the latest step first
    const Step& step = passed[number - 1];
    const bool leaves_result = step.done && step.steps_back > 0 && step.is_result_lasting;
    if (!leaves_result) continue;
    const bool has_result = step.done(client_);
    if (has_result) break;  // earlier results may have been used up since, such as a card by a fusion
    const unsigned steps_before = number - 1;
    lasting = steps_before - step.steps_back;
  }
  return lasting;
}

// Whether a step is shown, and not an arrow that leads the player back to the lesson
bool Lesson::isStepShown() const { return client_.tutorial.stepRuns() && course_ != Course::led_back; }

// Stores how many steps the next start skips. Called in every frame, as the game may be closed at any time.
void Lesson::storeProgress() {
  int passed = static_cast<int>(client_.tutorial.steps_done());  // includes the step that is shown
  // The next start shows that step again, unless it only leads to the home screen, where the game starts.
  const bool is_repeated = isStepShown() && !steps_[passed - 1].leads_home;
  if (is_repeated) --passed;
  platform::OptionsManager& options = client_.options;
  if (options.lesson_step != passed) options.lesson_step = passed;
  if (options.lesson.get() != id_) options.lesson = id_;
}

// Called when a moment is announced, such as "the shop is open", with the control that the player needs next.
void Lesson::onMoment(std::string_view moment, DisplayObject& control) {
  const auto step = std::ranges::find(steps_, moment, &Step::moment);
  if (step == steps_.end()) return;  // only other lessons wait for it
  if (client_.tutorial.StageEnabled(id_)) {
    new_moments_.insert(step->moment);
    announced_controls_[step->moment] = control.weak_from_this();
  }
  reportSteps(stepsForAnalytics(*step, steps_));  // even after the lesson was skipped
}

// Called in every frame. Begins the next step as soon as that is possible. If the player is in the wrong
// place for it after an interruption, an arrow shows the way back, for instance to the shop.
void Lesson::continueIfPossible() {
  Tutorial& tutorial = client_.tutorial;
  if (!tutorial.StageEnabled(id_)) return;
  storeProgress();
  if (client_.frame.player_waits) return;  // for the server
  if (isStepShown()) return;               // the player hasn't done it yet
  if (course_ == Course::led_back) {
    if (waitsOnWayBack()) return;
    tutorial.endStep();  // hides the arrow if its control can't be clicked any more
    course_ = Course::interrupted;
  }

  const unsigned next_step = tutorial.steps_done();  // its index is the number of steps before it
  if (next_step == steps_.size()) return finish();
  const bool has_begun = tryToBegin(next_step);
  if (has_begun) return;
  if (course_ == Course::steady) return;  // the step begins soon
  if (isEarlierClickLost(steps_[next_step])) {
    repeatEarlierClick();
  } else {
    showWayBack();
  }
}

// Whether an arrow leads the player back, and its control hasn't been clicked yet
bool Lesson::waitsOnWayBack() const {
  const std::shared_ptr<DisplayObject> control = way_back_.lock();
  return client_.tutorial.stepRuns() && canBeClicked(control.get());
}

// Hides the lesson, marks it as passed and shows its reward.
void Lesson::finish() {
  const int steps_done = static_cast<int>(steps_.size());
  client_.tutorial.endLesson();                // hides it
  finalizeTutorial(client_, id_, steps_done);  // marks it as passed, and shows the reward
}

// Called when the lesson continues after the game was closed, and when the session was updated, for instance
// after a lost answer. Skips steps that the player has done without the lesson's knowledge.
void Lesson::skipDoneStepsAndResume() {
  Tutorial& tutorial = client_.tutorial;
  if (!tutorial.StageEnabled(id_)) return;
  if (isStepShown()) return;  // the player is where the lesson continues
  tutorial.endStep();         // hides an arrow that leads back to a step, since the step may be done by now

  for (unsigned next = tutorial.steps_done(); next < steps_.size(); ++next) {
    const Step& step = steps_[next];
    const bool is_done = step.done && step.done(client_);
    if (!is_done) break;
    tutorial.setStepsDone(next + 1);
  }
  course_ = Course::interrupted;
}

// Called if the step can't begin. Steps with `steps_back` need the result of an earlier click, such as the
// card from a booster. If the connection was lost at that click, the server may not have received it.
bool Lesson::isEarlierClickLost(const Step& step) const {
  if (!client_.frame.isIdle()) return false;  // an open dialog may still contain the control for the click
  const bool needs_earlier_click = step.steps_back > 0;
  if (!needs_earlier_click) return false;
  const bool has_result = step.done && step.done(client_);
  return !has_result;
}

// Goes back to the step whose click was lost, for instance from the opened booster to the shop.
void Lesson::repeatEarlierClick() {
  const unsigned next = client_.tutorial.steps_done();
  const unsigned repeated = next - steps_[next].steps_back;
  client_.tutorial.setStepsDone(repeated);  // the repeated step begins in the next frame
  // That step waits for its moment, such as "the shop is open". The shop is still open and isn't announced
  // again, so the earlier announcement counts as new.
  new_moments_.insert(steps_[repeated].moment);
}

// Leads the player back to the place where the lesson continues. Points at the control of the nearest earlier
// step that can be clicked.
void Lesson::showWayBack() {
  const unsigned steps_done = client_.tutorial.steps_done();
  for (const Step& earlier_step : steps_.first(steps_done) | std::views::reverse) {
    if (earlier_step.kind != Step::press) continue;
    DisplayObject* control = findControl(earlier_step);
    if (!canBeClicked(control)) continue;
    // The way back takes the place of the last step, which isn't done again before the player clicks here.
    client_.tutorial.setStepsDone(steps_done - 1);
    point(earlier_step, /*number=*/steps_done, *control);
    way_back_ = control->weak_from_this();
    course_ = Course::led_back;
    return;
  }
}

// Returns what the step's arrow points at, or null if that doesn't exist at the moment.
DisplayObject* Lesson::findControl(const Step& step) {
  if (step.control) return step.control(client_);
  return announced_controls_[step.moment].lock().get();  // its view keeps it alive
}

// Returns false if the step can't begin yet. Most steps wait for a moment, such as the opening of a dialog,
// and point at the control that is announced with it.
bool Lesson::tryToBegin(unsigned step_index) {
  const Step& step = steps_[step_index];
  const bool waits_for_moment = !step.moment.empty() && !new_moments_.contains(step.moment);
  if (waits_for_moment) return false;
  const bool is_ready = !step.ready || step.ready(client_);
  if (!is_ready) return false;

  DisplayObject* control = nullptr;  // steps that the player only reads have none
  if (step.kind != Step::read) {
    control = findControl(step);
    const bool is_displayed = control && control->stage();
    if (!is_displayed) return false;
    if (step.kind == Step::press && !canBeClicked(control)) return false;
  }
  show(step, /*number=*/step_index + 1, control);
  return true;
}

// Shows the step's tip and arrow. `control` is null if the player only reads.
void Lesson::show(const Step& step, unsigned number, DisplayObject* control) {
  if (step.moment.empty()) reportSteps(1);  // other steps are counted when their moment is announced
  new_moments_.clear();                     // the next step waits for a new announcement
  if (step.before) step.before(client_);
  if (step.kind == Step::read) {
    client_.tutorial.ReadTextTask(number, id_, {.text = step.tip, .stick_to_top = step.at_top});
  } else {
    point(step, number, *control);
  }
  course_ = Course::steady;
}

// Points at the control, and explains it.
void Lesson::point(const Step& step, unsigned number, DisplayObject& control) {
  Tutorial::Tip tip;
  tip.text = step.tip;
  const bool has_text = !step.tip.en.empty();
  const bool was_interrupted = course_ != Course::steady;
  if (!has_text && was_interrupted) {
    tip.text = {"Ваш урок продолжается здесь.", "Your lesson goes on here."};
  }
  // The tip must not cover the control.
  const double stage_center = client_.application.stage.stageHeight() / 2.0;
  const bool is_in_lower_half = control.globalBounds().center().y > stage_center;
  tip.stick_to_top = step.at_top || is_in_lower_half;

  if (step.kind == Step::press) {
    client_.tutorial.ClickButtonTask(number, id_, control, step.arrow, tip);
  } else {
    client_.tutorial.HilightDisplayObjectTask(number, id_, control, tip);
  }
}

// Whether the control is what the player would click at its center. That is false during a transition, and if
// another view covers the control.
bool Lesson::canBeClicked(DisplayObject* control) const {
  if (!control) return false;
  const DisplayObject* clicked = client_.application.stage.hit(control->globalBounds().center());
  if (!clicked) return false;
  if (clicked == control) return true;
  const auto* container = dynamic_cast<const runtime::Container*>(control);
  const bool is_part_of_control = container && container->contains(*clicked);
  return is_part_of_control;
}

// Reports to analytics that this many steps were reached.
void Lesson::reportSteps(unsigned steps) {
  if (!funnel_) return;
  for (unsigned i = 0; i < steps; ++i) {
    ++reported_steps_;
    client_.funnel.NewStage(funnel_ + std::to_string(reported_steps_));
  }
}

bool ownsBuilding(const Client& client, std::string_view building) {
  return client.session->user.inventoryBuilding(building) != nullptr;
}

DisplayObject* findBuildButton(Client& client, std::string_view building) {
  return client.screens.get<Screen_Lobby>().siteOf(building).btn_build;
}

}  // namespace lobby
