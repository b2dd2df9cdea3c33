#include "lobby/lessons/tutorial.h"

#include "lobby/client.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/lessons/tutorial_overlay.h"

namespace lobby {

using runtime::DisplayObject, runtime::Point, runtime::PointerEvent, runtime::Rectangle;

Tutorial::Tutorial(Client& client) : client_(client), delayed_calls_(client.application.timers) {
  client.navigator.endTutorials = [this] { skipAllLessons(); };
}
Tutorial::~Tutorial() = default;

// Lessons

bool Tutorial::StageEnabled(const std::string& id) const { return client_.frame.tutorial == id; }

void Tutorial::EnableStage(const std::string& id) {
  if (id.empty()) return endLesson();
  if (StageEnabled(id)) return;
  client_.frame.tutorial = id;
  last_step_ = 0;
  // The player's first lesson also switches music on, unless sounds are off.
  const bool has_music_setting = client_.options.music_on.isSet();
  if (!has_music_setting) client_.setSoundOn(client_.options.sound_on);
  if (!overlay_) createOverlay();
  overlay_->resetRewardCounter();
  overlay_->updateSoundButton();
  overlay_->allowShade(true);  // until a battle begins
}

// Called when the player has switched to another account. Its lessons then count as skipped, except for one
// that was begun on this device, which the next start continues.
void Tutorial::skipAllLessons() {
  endLesson();
  const std::string begun_lesson = client_.options.lesson;
  for (const Stage& lesson : ALL_STAGES) {
    if (lesson.id != begun_lesson) skipLesson(client_, lesson.id);
  }
}

void Tutorial::endLesson() {
  if (!client_.frame.tutorialRuns()) return;
  client_.frame.tutorial.clear();
  CleanupStage();
}

void Tutorial::createOverlay() {
  overlay_ = std::make_shared<Overlay>(client_, /*on_skip=*/[this] { onSkipClick(); });
  runtime::Stage& stage = client_.application.stage;
  stage.addChild(overlay_);
  moveOverlayAbove(client_.gui.displayList.container());  // above the lobby, but below a system alert
  listeners_.push_back(stage.pointerFilter.add([this](PointerEvent& event) { filterEvent(event); }));
  listeners_.push_back(client_.loop.enterFrame.add([this] { update(); }));
  listeners_.push_back(stage.resized.add([this] { overlay_->layout(); }));
}

// Skips the first duel's lesson at once. All others ask the player first.
void Tutorial::onSkipClick() {
  was_skip_clicked_ = true;  // even if the player answers "no" below
  if (StageEnabled(STAGE_FIRST_DUEL)) return skip();

  PauseForExitConfirmation(true);  // hides the lesson, so that the player can answer
  const auto on_result = [this](bool yes) {
    PauseForExitConfirmation(false);
    if (yes) skip();
  };
  const std::string_view question =
      client_.language.tr("Пропустить урок? Награды за него не будет.",
                          "Do you really want to leave this tutorial? You will lose its reward.");
  client_.messages.showConfirmationBox(client_.language.tr("ОБУЧЕНИЕ", "TUTORIAL"), question, on_result);
}

// Ends the running lesson without a reward, and marks it as passed.
void Tutorial::skip() {
  const std::string id = client_.frame.tutorial;
  if (id.empty()) return;  // the lesson ended while the question was open
  if (id == STAGE_COMPLEX) client_.track.CustomEvent(platform::Metric::TUTORIAL_COMPLEX_SKIPPED);
  skipLesson(client_, id);
  endLesson();
  client_.track.CustomEvent(platform::Metric::TUTORIAL_SKIPPED);
}

// Steps

// Shows this step of the lesson `id`. Does nothing if that lesson isn't running, or if the step isn't the
// next.
void Tutorial::begin(unsigned step, const std::string& id, const Tip& tip, Step task) {
  const bool is_lesson_running = !id.empty() && StageEnabled(id);
  const bool is_next_step = step == last_step_ + 1;
  if (!is_lesson_running || !is_next_step) return;

  CleanupStage();
  last_step_ = step;
  task.began_at = client_.application.clock->milliseconds();
  running_step_ = std::move(task);
  const bool ends_by_reading = running_step_->ends_by == EndsBy::reading;
  overlay_->showTip(tip, /*canBeTapped=*/ends_by_reading);
  overlay_->visible = true;
  update();
}

void Tutorial::ClickButtonTask(unsigned step, const std::string& id, DisplayObject& control,
                               double arrow_angle, Tip tip, Callback proceed) {
  Step task;
  task.ends_by = EndsBy::click;
  task.proceed = std::move(proceed);
  task.target = control.weak_from_this();
  task.arrow_angle = arrow_angle;
  begin(step, id, tip, task);
}

void Tutorial::HilightDisplayObjectTask(unsigned step, const std::string& id, DisplayObject& object, Tip tip,
                                        Callback proceed) {
  Step task;
  task.ends_by = EndsBy::reading;
  task.proceed = std::move(proceed);
  task.target = object.weak_from_this();
  begin(step, id, tip, task);
}

void Tutorial::ReadTextTask(unsigned step, const std::string& id, Tip tip, Callback proceed) {
  begin(step, id, tip, {.ends_by = EndsBy::reading, .proceed = std::move(proceed)});
}

void Tutorial::WaitTask(unsigned step, const std::string& id, Tip tip) {
  begin(step, id, tip, {.ends_by = EndsBy::battle});
}

void Tutorial::ClickGameplayAreaTask(unsigned step, const std::string& id, Point on_stage, double size,
                                     double arrow_angle, Tip tip, bool press_and_hold) {
  const double left = on_stage.x - size / 2;
  const double top = on_stage.y - size / 2;
  Step task;
  task.ends_by = EndsBy::battle;
  task.spot = Rectangle{left, top, size, size};
  task.arrow_angle = arrow_angle;
  task.press_and_hold = press_and_hold;
  begin(step, id, tip, task);
}

void Tutorial::UpdateGameplayArrow(Point on_stage) {
  const bool has_battle_arrow = waitsForBattle() && running_step_->spot;
  if (!has_battle_arrow) return;  // the step has no arrow, or one that follows a control of the lobby
  Rectangle& spot = *running_step_->spot;
  spot.x = on_stage.x - spot.width / 2;
  spot.y = on_stage.y - spot.height / 2;
}

// Called when the player has played a card in the battle, so that its effect can be seen.
void Tutorial::hideArrowAndTip() {
  if (!waitsForBattle()) return;  // all other tips stay until the player clicks
  running_step_->spot.reset();    // hides the arrow, which is only drawn beside a spot
  overlay_->hideTip();
}

bool Tutorial::speaksAbove() const { return overlay_ && overlay_->speaksAbove(); }

// Progress

void Tutorial::endStep() {
  if (!running_step_) return;
  overlay_->IncreaseReward();
  CleanupStage();
}

// Called when the player has done what the step asks for.
void Tutorial::endStepAndProceed() {
  Callback proceed = std::move(running_step_->proceed);
  endStep();
  if (proceed) delayed_calls_.inNextTurn(std::move(proceed));
}

// Hides the running step, if there is one. The lesson continues with the next.
void Tutorial::CleanupStage() {
  if (!overlay_) return;
  std::shared_ptr<DisplayObject> target;
  if (running_step_) target = running_step_->target.lock();
  if (target) overlay_->stopGlow(*target);
  running_step_.reset();
  overlay_->visible = false;
}

void Tutorial::setStepsDone(unsigned step) {
  const int difference = static_cast<int>(step) - static_cast<int>(last_step_);  // negative to go back
  overlay_->IncreaseReward(difference);
  last_step_ = step;
}

// Input

// Called for each pointer event before others receive it. Blocks presses, clicks, swipes and the mouse wheel
// in the lobby, because scrolling would move the control out of view.
void Tutorial::filterEvent(PointerEvent& event) {
  const bool is_step_shown = running_step_ && overlay_->visible;
  if (!is_step_shown || !event.target) return;

  const bool is_press_or_click = event.kind == PointerEvent::press || event.kind == client_.gui.click;
  if (is_press_or_click) return filterPress(event);
  const bool is_swipe = event.kind == PointerEvent::move && client_.gui.mobile;
  const bool scrolls = is_swipe || event.kind == PointerEvent::wheel;
  const bool is_in_lobby = client_.gui.displayList.container().contains(*event.target);
  if (scrolls && is_in_lobby) event.stop();
}

// Decides whether a press, or the click that follows it, reaches what the player has touched:
//   the lesson's own buttons, and anything while the player waits for the server: yes
//   the control that the player has to click: yes, and the click ends the step
//   battles, which restrict the player themselves, and system alerts: yes
//   the tip, and everything else in the lobby: no, but a click may end a step that the player only reads
void Tutorial::filterPress(PointerEvent& event) {
  const DisplayObject& touched = *event.target;
  const bool is_own_button = overlay_->isControl(touched);
  if (is_own_button || client_.frame.player_waits) return;

  const bool is_click = event.kind == client_.gui.click;
  const bool is_on_target = isOnTarget(touched);
  const bool is_right_control = is_on_target && running_step_->ends_by == EndsBy::click;
  if (is_right_control) {
    if (is_click) endStepAndProceed();
    return;
  }

  const bool is_in_lobby = client_.gui.displayList.container().contains(touched);
  const bool is_blocked = is_in_lobby || is_on_target || overlay_->isTip(touched);
  if (!is_blocked) return;
  event.stop();
  if (is_click && running_step_->ends_by == EndsBy::reading) onClickWhileReading(event);
}

// Ends the step if the player has clicked the tip or the object that it explains.
void Tutorial::onClickWhileReading(const PointerEvent& click) {
  const bool is_on_tip = overlay_->isTip(*click.target);
  if (!is_on_tip && !isOnExplainedObject(click)) return;
  constexpr double reading_time = 500;  // milliseconds; nobody reads a tip faster
  const double time_passed = client_.application.clock->milliseconds() - running_step_->began_at;
  if (time_passed < reading_time) return;
  client_.gui.sounds.Play("gui_click");
  endStepAndProceed();
}

bool Tutorial::isOnExplainedObject(const PointerEvent& click) const {
  if (isOnTarget(*click.target)) return true;
  // Objects that can't be clicked themselves are recognized by the position of the click.
  const std::optional<Rectangle>& spot = running_step_->spot;
  return spot && spot->contains(click.position);
}

// Whether this is the control or object of the running step, or a part of it
bool Tutorial::isOnTarget(const DisplayObject& touched) const {
  const std::shared_ptr<DisplayObject> target = running_step_->target.lock();
  if (!target) return false;
  if (target.get() == &touched) return true;
  // A unit's card contains buttons that change the number of copies in the deck. They don't count as clicks
  // on the card.
  if (touched.name == "btn_decrease" || touched.name == "btn_increase") return false;
  const auto* container = dynamic_cast<const runtime::Container*>(target.get());
  return container && container->contains(touched);
}

// The display

std::optional<Rectangle> Tutorial::spot() const {
  if (!running_step_) return std::nullopt;
  return running_step_->spot;
}

// Called in every frame. The arrow follows its control.
void Tutorial::update() {
  const bool is_step_shown = running_step_ && overlay_->visible;
  if (!is_step_shown) return;
  const std::shared_ptr<DisplayObject> target = running_step_->target.lock();
  if (target) running_step_->spot = target->globalBounds();
  overlay_->show(*running_step_, client_.loop.clock.now());
}

void Tutorial::SetShadeAllowed(bool allowed) { overlay_->allowShade(allowed); }

void Tutorial::moveOverlayAbove(const DisplayObject& view) {
  if (!overlay_) return;
  runtime::Stage& stage = client_.application.stage;
  const int overlay_index = stage.childIndex(*overlay_);
  const int view_index = stage.childIndex(view);
  int new_index = view_index + 1;
  // If the overlay is below the view, the view moves down by one when the overlay is taken out.
  if (overlay_index < view_index) new_index = view_index;
  stage.setChildIndex(*overlay_, new_index);
}

void Tutorial::PauseForExitConfirmation(bool paused) {
  if (overlay_) overlay_->visible = running_step_ && !paused;
}

}  // namespace lobby
