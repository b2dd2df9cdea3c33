// The secret chest, the goblins of the weekly event, and their riddles.
#pragma once

#include <functional>
#include <optional>

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_SecretChest : public Symbol {
 public:
  explicit Dialog_SecretChest(Gui& gui) : Symbol(gui, "asset_dlg_secret_chest") {}
  // Called once a frame. The chest can be opened if `seconds_left` isn't set or is negative.
  void update(std::optional<double> seconds_left);

  Button& btn_open = child("btn_open");
  Button& btn_close = child("btn_close");

 private:
  void rotateGlow();

  DisplayObject& wg_underglow_ = child("wg_underglow");
  DisplayObject &wg_timer_ = child("wg_timer"), &lbl_note_ = child("lbl_note"),
                &lbl_ready_ = child("lbl_ready");
  TextField& lbl_timer_ = child("wg_timer.lbl_timer");
};

class Dialog_WeeklyEventGoblin : public Symbol {
 public:
  explicit Dialog_WeeklyEventGoblin(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_goblins_event") {}
  void update(double seconds_left);  // once a frame, with the time until the event ends

  Button& btn_close = child("btn_close");

 private:
  TextField& lbl_timer_ = child("lbl_timer");
};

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
