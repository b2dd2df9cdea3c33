#include "lobby/lessons/lesson.h"

#include "lobby/client.h"

namespace lobby {

using runtime::DisplayObject;

Lesson::Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel)
    : client_(client), id_(id), funnel_(funnel), steps_(steps) {
  listeners_.push_back(client.frame.moments.add(
      [this](std::string_view moment, DisplayObject& control) { onMoment(moment, control); }));
  listeners_.push_back(client.loop.enterFrame.add([this] { goOn(); }));
  listeners_.push_back(client.session_renewed.add([this] { catchUp(); }));
}

void Lesson::begin(unsigned passed) {
  client_.tutorial.EnableStage(id_);
  heard_.clear();
  way_.reset();
  const auto behind = steps_.first(std::min<std::size_t>(passed, steps_.size()));
  if (!behind.empty()) {
    unsigned told = 0;
    for (const Step& step : behind) told += callsOf(step, steps_);
    counted_ = std::max(counted_, told);
    client_.tutorial.setStepsDone(static_cast<unsigned>(behind.size()));
    catchUp();
  }
  goOn();
}

// Stores the player's progress. Called in every frame, since the game may be closed at any time.
void Lesson::keepPlace() {
  const Tutorial& tutorial = client_.tutorial;
  unsigned passed = tutorial.steps_done();
  if (tutorial.stepRuns() && !way_ && !steps_[passed - 1].leads_home) --passed;
  platform::OptionsManager& options = client_.options;
  if (options.lesson_step != static_cast<int>(passed)) options.lesson_step = static_cast<int>(passed);
  if (options.lesson.get() != id_) options.lesson = id_;
}

void Lesson::onMoment(std::string_view moment, DisplayObject& control) {
  const auto step = std::ranges::find(steps_, moment, &Step::moment);
  if (step == steps_.end()) return;
  if (client_.tutorial.StageEnabled(id_))
    heard_[step->moment] = known_[step->moment] = control.weak_from_this();
  count(callsOf(*step, steps_));
}

void Lesson::goOn() {
  Tutorial& tutorial = client_.tutorial;
  if (!tutorial.StageEnabled(id_)) return;
  keepPlace();
  if (client_.frame.player_waits) return;
  if (tutorial.stepRuns()) {
    if (!way_) return;
    const auto control = way_->lock();
    if (control && canBePressed(*control)) return;
    tutorial.completeAction();  // the control that leads back is gone or covered
  }
  way_.reset();
  const unsigned done = tutorial.steps_done();
  if (done == steps_.size()) {
    tutorial.EnableStage("");
    tutorial.finalizeTutorial(id_, static_cast<int>(done));
  } else if (!start(done) && is_renewed_) {
    goBack();
  }
}

void Lesson::catchUp() {
  Tutorial& tutorial = client_.tutorial;
  const auto isDone = [&] {
    const unsigned done = tutorial.steps_done();
    return done < steps_.size() && steps_[done].done && steps_[done].done(client_);
  };
  if (!tutorial.StageEnabled(id_)) return;
  if (tutorial.stepRuns() && way_) tutorial.completeAction();  // the way back may lead to a step that is done
  if (tutorial.stepRuns()) return;                             // the player is where the lesson continues
  while (isDone()) tutorial.setStepsDone(tutorial.steps_done() + 1);
  is_renewed_ = true;
}

void Lesson::goBack() {
  const unsigned done = client_.tutorial.steps_done();
  const Step& step = steps_[done];
  if (!client_.frame.isIdle() || step.steps_back == 0 || (step.done && step.done(client_))) return showWay();
  client_.tutorial.setStepsDone(done - step.steps_back);
  const std::string_view moment = steps_[done - step.steps_back].moment;
  heard_[moment] = known_[moment];
}

// Leads the player back to the place where the lesson continues. Points at the control of the nearest earlier
// step that can be clicked, without counting that step again.
void Lesson::showWay() {
  const unsigned done = client_.tutorial.steps_done();
  for (unsigned place = done; place-- > 0;) {
    const Step& step = steps_[place];
    if (step.kind != Step::press) continue;
    DisplayObject* control = step.control ? step.control(client_) : known_[step.moment].lock().get();
    if (!control || !canBePressed(*control)) continue;
    client_.tutorial.setStepsDone(done - 1);
    point(step, done, *control);
    way_ = control->weak_from_this();
    return;
  }
}

// Returns false if the step can't begin yet.
bool Lesson::start(unsigned place) {
  const Step& step = steps_[place];
  const auto heard = heard_.find(step.moment);
  if (!step.moment.empty() && heard == heard_.end()) return false;
  if (step.ready && !step.ready(client_)) return false;
  DisplayObject* control = nullptr;
  if (step.kind != Step::read) {
    control = step.control ? step.control(client_) : heard->second.lock().get();
    if (!control || !control->stage()) return false;
    if (step.kind == Step::press && !canBePressed(*control)) return false;
  }
  show(step, place + 1, control);
  return true;
}

void Lesson::show(const Step& step, unsigned number, DisplayObject* control) {
  if (step.moment.empty()) count(1);
  heard_.clear();
  if (step.before) step.before(client_);
  if (step.kind == Step::read) {
    client_.tutorial.ReadTextTask(number, id_, {step.tip, step.at_top});
  } else {
    point(step, number, *control);
  }
  is_renewed_ = false;
}

void Lesson::point(const Step& step, unsigned number, DisplayObject& control) {
  const bool at_top =
      step.at_top || control.globalBounds().center().y > client_.application.stage.stageHeight() / 2.0;
  // After an interruption, the player sees this text at steps without a text of their own.
  static constexpr core::Text goesOn{"Ваш урок продолжается здесь.", "Your lesson goes on here."};
  const Tutorial::Tip tip{is_renewed_ && step.tip.en.empty() ? goesOn : step.tip, at_top};
  if (step.kind == Step::press) {
    client_.tutorial.ClickButtonTask(number, id_, control, step.arrow, tip);
  } else {
    client_.tutorial.HilightDisplayObjectTask(number, id_, control, tip);
  }
}

// False during a transition, and if another view covers the control
bool Lesson::canBePressed(DisplayObject& control) const {
  runtime::Stage& stage = client_.application.stage;
  const DisplayObject* met = stage.hit(control.globalBounds().center());
  const auto* holder = dynamic_cast<const runtime::Container*>(&control);
  return met && (met == &control || (holder && holder->contains(*met)));
}

void Lesson::count(unsigned calls) {
  if (!funnel_) return;
  for (; calls > 0; --calls) client_.funnel.NewStage(funnel_ + std::to_string(++counted_));
}

}  // namespace lobby
