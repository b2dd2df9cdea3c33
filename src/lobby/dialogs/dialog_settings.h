// The player's own account: settings, a support request, and switching to another account.
#pragma once

#include "lobby/dialogs/view.h"
#include "runtime/input_field.h"

namespace lobby {

class Dialog_Settings : public Symbol {
 public:
  explicit Dialog_Settings(Gui& gui);
  struct State {
    std::string qvuid, avatar_url;  // of the player
    bool has_community = false;     // the account's social network has a page about the game
    bool can_switch = false;        // there is another account
    bool can_ask_support = true;
    std::string version;
    bool sound_on = true, music_on = true;
  };
  void fillup(const State& state);
  void showSound(bool on);
  void showMusic(bool on);
  void update();  // once a frame

  Button& btn_close = child("btn_close");
  Button& btn_switch_account = child("btn_switch_account");
  Button& btn_goto_community = child("btn_goto_community");
  Button& btn_support = child("btn_support");
  Button& btn_turn_fullscreen_on = child("btn_turn_fullscreen_on");
  Button& btn_turn_fullscreen_off = child("btn_turn_fullscreen_off");
  // The visible button shows the current state; clicking it changes the state.
  Button& btn_sound_on = child("btn_sound_on");
  Button& btn_sound_off = child("btn_sound_off");
  Button& btn_music_on = child("btn_music_on");
  Button& btn_music_off = child("btn_music_off");

 private:
  runtime::InputField& lbl_id_value_ = child("lbl_id_value");
  TextField& lbl_fullscreen_ = child("lbl_fullscreen");
  TextField& lbl_version_ = child("lbl_version");
  DisplayObject& wg_avatar_frame_ = child("wg_avatar_frame");
};

// The typed text stays in the input field until the game is closed, even if the dialog is closed before.
class Dialog_Support : public Symbol {
 public:
  explicit Dialog_Support(Gui& gui) : Symbol(gui, "asset_dlg_support") {}

  runtime::InputField& lbl_text = child("lbl_text");
  Button& btn_close = child("btn_close");
  Button& btn_send = child("btn_send");
};

class Dialog_SwitchAccount : public Symbol {
 public:
  explicit Dialog_SwitchAccount(Gui& gui) : Symbol(gui, "asset_dlg_switch_account") {}
  struct Account {
    std::string title;
    std::uint32_t login_platform;
  };
  void fillup(const std::vector<Account>& accounts);
  void setActiveAccount(std::size_t index);  // outlines the account's button and disables it

  Button& btn_close = child("btn_close");
  std::array<Button*, 4> btn_accounts = children("btn_account");  // in the order of the accounts

 private:
  void fillupButton(Button& button, const Account& account);
};

}  // namespace lobby
