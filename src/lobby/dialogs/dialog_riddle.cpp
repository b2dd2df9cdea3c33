#include "lobby/dialogs/dialog_riddle.h"

#include <algorithm>
#include <utility>

#include "core/durations.h"
#include "gui/gui.h"
#include "runtime/text.h"

namespace lobby {

// Durations in seconds
static constexpr double time_to_answer = 30, answers_fade_out = 1.2, verdict_fade_in = 1, verdict_stay = 2.1;

void Dialog_Riddle::fillup(const Riddle& riddle, const std::array<std::size_t, 4>& permutations,
                           std::uint32_t element) {
  lbl_riddle_.setText(riddle.question);
  for (std::size_t i = 0; i < btn_answers.size(); ++i) {
    Button& button = *btn_answers[i];
    const std::string number = std::to_string(i + 1);
    const std::string answer = runtime::toUpper(riddle.answers[permutations[i]]);
    button.setText(number + ". " + answer);  // such as "1. A PIANO"
    button.setEnabled(true);
    button.alpha = 1;
    goblins_[i]->visible = i == element;  // there is a goblin for each element
  }
  wg_tooltip_.visible = false;
  btn_close.setEnabled(true);
  enter(State::asking);
  update();  // shows the time at once
}

void Dialog_Riddle::enter(State state) {
  state_ = state;
  state_began_at_ = gui.loop.clock.now();
}

// Fades the answers to half of their opacity within this time, measured from the start of the current state.
void Dialog_Riddle::fadeAnswers(double seconds) {
  const double progress = gui.loop.clock.progress(state_began_at_, seconds);
  for (Button* button : btn_answers) button->alpha = 1 - 0.5 * progress;
}

void Dialog_Riddle::update() {
  state_began_at_ = std::min(state_began_at_, gui.loop.clock.now());  // the clock may have been set back
  const double passed = gui.loop.clock.elapsed(state_began_at_);
  switch (state_) {
    case State::asking:
      lbl_timer_.setText(core::FormatClockTimeInterval(/*ms=*/1000 * (time_to_answer - passed)));
      if (passed >= time_to_answer) endTime();
      break;
    case State::answered:  // in time; onAnswer will show the verdict
      break;
    case State::timeIsUp:
      fadeAnswers(answers_fade_out);
      break;
    case State::verdict:
      fadeAnswers(verdict_fade_in);
      wg_tooltip_.alpha = std::min(passed / verdict_fade_in, 1.);
      if (passed >= verdict_fade_in + verdict_stay) endVerdict();
      break;
  }
}

// Calls `on_verdict_shown_`, but only the first time.
void Dialog_Riddle::endVerdict() {
  if (!on_verdict_shown_) return;
  const auto on_verdict_shown = std::exchange(on_verdict_shown_, nullptr);
  on_verdict_shown();
}

// Called when the player hasn't answered in time.
void Dialog_Riddle::endTime() {
  for (Button* button : btn_answers) {
    button->setText(gui.language.tr("время вышло...", "time is up..."));
    button->setEnabled(false);
  }
  enter(State::timeIsUp);
}

void Dialog_Riddle::onAnswer(bool correct, std::function<void()> on_verdict_shown) {
  enter(State::verdict);
  on_verdict_shown_ = std::move(on_verdict_shown);
  btn_close.setEnabled(false);
  for (Button* button : btn_answers) button->setClickable(false);

  if (correct) {
    lbl_tooltip_.setText(gui.language.tr("Правильно, приз ваш!", "Correct, the prize is yours"));
    wg_tooltip_.color = runtime::Color{0.2f, 1, 0.2f};  // green
  } else {
    lbl_tooltip_.setText(gui.language.tr("А вот и не угадали", "Hmm... Not exactly"));
    wg_tooltip_.color = runtime::Color{1, 0.2f, 0.2f};  // red
  }
  wg_tooltip_.alpha = 0;  // `update` lets it appear
  wg_tooltip_.visible = true;
}

}  // namespace lobby
