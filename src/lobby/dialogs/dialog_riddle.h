// A riddle of the goblins. The player has half a minute to choose one of four answers.
#pragma once

#include <functional>
#include <string>

#include "lobby/dialogs/view.h"

namespace lobby {

struct Riddle {
  std::string question;
  std::array<std::string, 4> answers;  // the first one is correct
};

class Dialog_Riddle : public Symbol {
 public:
  explicit Dialog_Riddle(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_riddle") {}
  // Button i shows the answer permutations[i]. The player has half a minute to choose. `element` selects the
  // goblin that asks.
  void fillup(const Riddle& riddle, const std::array<std::size_t, 4>& permutations, std::uint32_t element);
  void stopTimer() { enter(State::answered); }  // call this when the player has answered in time
  // Shows for some seconds whether the answer was correct. Then calls `on_verdict_shown`.
  void onAnswer(bool correct, std::function<void()> on_verdict_shown);
  void update();  // once a frame

  std::array<Button*, 4> btn_answers = children("btn_answer");
  Button& btn_close = child("btn_close");

 private:
  enum class State { asking, answered, timeIsUp, verdict };
  void enter(State state);
  void endTime();
  void endVerdict();
  void fadeAnswers(double seconds);

  State state_ = State::timeIsUp;
  double state_began_at_ = 0;  // on the game clock
  std::function<void()> on_verdict_shown_;
  TextField& lbl_riddle_ = child("lbl_riddle");
  TextField& lbl_timer_ = child("lbl_timer");
  DisplayObject& wg_tooltip_ = child("wg_tooltip");
  TextField& lbl_tooltip_ = child("wg_tooltip.lbl_tooltip");
  std::array<DisplayObject*, 4> goblins_{
      &displayObject("wg_red_goblin"), &displayObject("wg_blue_goblin_icon"),
      &displayObject("wg_green_goblin"), &displayObject("wg_yellow_goblin_icon")};
};

}  // namespace lobby
