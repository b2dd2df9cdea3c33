#include "lobby/lessons/lesson.h"

#include "lobby/client.h"

namespace lobby {

using runtime::DisplayObject;

Lesson::Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel)
    : client_(client), id_(id), funnel_(funnel), steps_(steps) {
  listeners_.push_back(client.frame.moments.add(
      [this](std::string_view moment, DisplayObject& control) { onMoment(moment, control); }));
  listeners_.push_back(client.loop.enterFrame.add([this] { update(); }));
  listeners_.push_back(client.session_renewed.add([this] { skipDoneSteps(); }));
}

void Lesson::begin(unsigned passed) {
  client_.tutorial.EnableStage(id_);
  announced_since_last_step_.clear();
  way_back_control_.reset();
  const auto passed_steps = steps_.first(std::min<std::size_t>(passed, steps_.size()));
  if (!passed_steps.empty()) {
    // Analytics counts some steps more than once. Counting continues where it was when the game was closed.
    unsigned reported_before = 0;
    for (const Step& step : passed_steps) reported_before += stepsForAnalytics(step, steps_);
    reported_steps_ = std::max(reported_steps_, reported_before);
    client_.tutorial.setStepsDone(static_cast<unsigned>(passed_steps.size()));
    skipDoneSteps();
  }
  update();
}

// Stores the player's progress. Called in every frame, since the game may be closed at any time.
void Lesson::storeProgress() {
  const Tutorial& tutorial = client_.tutorial;
  const unsigned begun = tutorial.steps_done();                          // includes the step that is shown
  const bool is_step_shown = tutorial.stepRuns() && !way_back_control_;  // the way back is no step of its own
  // The next start repeats the step that is shown, unless it only leaves a screen.
  const bool is_repeated = is_step_shown && !steps_[begun - 1].leads_home;
  const int passed = static_cast<int>(is_repeated ? begun - 1 : begun);
  platform::OptionsManager& options = client_.options;
  if (options.lesson_step != passed) options.lesson_step = passed;
  if (options.lesson.get() != id_) options.lesson = id_;
}

void Lesson::onMoment(std::string_view moment, DisplayObject& control) {
  const auto step = std::ranges::find(steps_, moment, &Step::moment);
  if (step == steps_.end()) return;
  if (client_.tutorial.StageEnabled(id_)) {
    announced_since_last_step_[step->moment] = control.weak_from_this();
    announced_since_start_[step->moment] = control.weak_from_this();
  }
  reportSteps(stepsForAnalytics(*step, steps_));  // even after the lesson was skipped
}

// Called in every frame. Begins the next step as soon as that is possible.
void Lesson::update() {
  Tutorial& tutorial = client_.tutorial;
  if (!tutorial.StageEnabled(id_)) return;
  storeProgress();
  if (client_.frame.player_waits) return;
  if (tutorial.stepRuns()) {
    const bool is_way_back_shown = way_back_control_.has_value();
    if (!is_way_back_shown) return;  // the player hasn't finished the step yet
    const auto control = way_back_control_->lock();
    const bool is_way_open = control && canBeClicked(*control);
    if (is_way_open) return;
    tutorial.completeAction();  // hides the way back, so that the next step or another way can be shown
  }
  way_back_control_.reset();

  const unsigned steps_done = tutorial.steps_done();
  if (steps_done == steps_.size()) {
    tutorial.endStage();
    tutorial.finalizeTutorial(id_, static_cast<int>(steps_done));
    return;
  }
  const bool has_begun = tryToBegin(/*step_index=*/steps_done);
  // After an interruption, the step may lack the result of an earlier click.
  if (!has_begun && was_interrupted_) repeatLostClick();
}

// Called when the lesson is resumed, and when the session was updated, for instance after a lost answer. The
// player may have done more than the lesson knows.
void Lesson::skipDoneSteps() {
  Tutorial& tutorial = client_.tutorial;
  if (!tutorial.StageEnabled(id_)) return;
  const bool is_way_back_shown = tutorial.stepRuns() && way_back_control_;
  if (is_way_back_shown) tutorial.completeAction();  // hides it, since it may lead to a step that is done
  if (tutorial.stepRuns()) return;                   // the player is where the lesson continues
  const auto isNextStepDone = [&] {
    const unsigned next = tutorial.steps_done();
    return next < steps_.size() && steps_[next].done && steps_[next].done(client_);
  };
  while (isNextStepDone()) tutorial.setStepsDone(tutorial.steps_done() + 1);
  was_interrupted_ = true;  // until the next step is shown
}

// Called if the next step can't begin after a lost answer. Goes back to the click that has to be repeated. If
// there is none, shows the way to the next step.
void Lesson::repeatLostClick() {
  const unsigned next = client_.tutorial.steps_done();
  const Step& step = steps_[next];
  const bool needs_earlier_click = step.steps_back > 0;  // the click is that many steps before this one
  const bool has_lost_click =
      client_.frame.isIdle() && needs_earlier_click && !(step.done && step.done(client_));
  if (!has_lost_click) return showWayBack();
  const unsigned repeated = next - step.steps_back;
  client_.tutorial.setStepsDone(repeated);  // `update` begins the repeated step in the next frame
  // That step waits until its control is announced. This has happened before and won't happen again, so the
  // earlier announcement counts once more.
  const std::string_view moment = steps_[repeated].moment;
  announced_since_last_step_[moment] = announced_since_start_[moment];
}

// Leads the player back to the place where the lesson continues. Points at the control of the nearest earlier
// step that can be clicked, without counting that step again.
void Lesson::showWayBack() {
  const unsigned steps_done = client_.tutorial.steps_done();
  for (unsigned i = steps_done; i-- > 0;) {
    const Step& step = steps_[i];
    if (step.kind != Step::press) continue;
    DisplayObject* control =
        step.control ? step.control(client_) : announced_since_start_[step.moment].lock().get();
    if (!control || !canBeClicked(*control)) continue;
    // Pointing at a control counts as a step. So one is subtracted first, and the number stays the same.
    client_.tutorial.setStepsDone(steps_done - 1);
    point(step, /*number=*/steps_done, *control);
    way_back_control_ = control->weak_from_this();
    return;
  }
}

// Returns false if the step can't begin yet. Most steps wait for a moment, such as the opening of a dialog,
// and point at the control that is announced with it.
bool Lesson::tryToBegin(unsigned step_index) {
  const Step& step = steps_[step_index];
  const auto announced = announced_since_last_step_.find(step.moment);
  const bool waits_for_moment = !step.moment.empty() && announced == announced_since_last_step_.end();
  if (waits_for_moment) return false;
  if (step.ready && !step.ready(client_)) return false;
  DisplayObject* control = nullptr;
  if (step.kind != Step::read) {
    // Steps without a moment always have a `control` function.
    control = step.control ? step.control(client_) : announced->second.lock().get();
    if (!control || !control->stage()) return false;
    if (step.kind == Step::press && !canBeClicked(*control)) return false;
  }
  show(step, /*number=*/step_index + 1, control);
  return true;
}

void Lesson::show(const Step& step, unsigned number, DisplayObject* control) {
  if (step.moment.empty()) reportSteps(1);  // other steps are counted when their moment is announced
  announced_since_last_step_.clear();       // the next step waits for a new announcement
  if (step.before) step.before(client_);
  if (step.kind == Step::read) {
    client_.tutorial.ReadTextTask(number, id_, {.text = step.tip, .stick_to_top = step.at_top});
  } else {
    point(step, number, *control);
  }
  was_interrupted_ = false;  // the player is back in the lesson
}

void Lesson::point(const Step& step, unsigned number, DisplayObject& control) {
  const double stage_center = client_.application.stage.stageHeight() / 2.0;
  const bool is_in_lower_half = control.globalBounds().center().y > stage_center;
  // After an interruption, the player sees this text at steps without a text of their own.
  static constexpr core::Text lessonGoesOn{"Ваш урок продолжается здесь.", "Your lesson goes on here."};
  const bool needs_text = was_interrupted_ && step.tip.en.empty();
  const Tutorial::Tip tip{.text = needs_text ? lessonGoesOn : step.tip,
                          .stick_to_top = step.at_top || is_in_lower_half};
  if (step.kind == Step::press) {
    client_.tutorial.ClickButtonTask(number, id_, control, step.arrow, tip);
  } else {
    client_.tutorial.HilightDisplayObjectTask(number, id_, control, tip);
  }
}

// Whether the control is what the player would click at its center. That is false during a transition, and if
// another view covers the control.
bool Lesson::canBeClicked(DisplayObject& control) const {
  runtime::Stage& stage = client_.application.stage;
  const DisplayObject* clicked = stage.hit(control.globalBounds().center());
  if (!clicked) return false;
  const auto* container = dynamic_cast<const runtime::Container*>(&control);
  return clicked == &control || (container && container->contains(*clicked));
}

// Reports to analytics that this many steps were reached.
void Lesson::reportSteps(unsigned steps) {
  if (!funnel_) return;
  for (unsigned i = 0; i < steps; ++i) {
    ++reported_steps_;
    client_.funnel.NewStage(funnel_ + std::to_string(reported_steps_));
  }
}

}  // namespace lobby
