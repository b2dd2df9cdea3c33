#include "lobby/dialogs/dialog_settings.h"

#include "gui/gui.h"
#include "lobby/dialogs/avatars.h"
#include "platform/login_platform.h"
#include "runtime/image.h"

namespace lobby {

Dialog_Settings::Dialog_Settings(Gui& gui) : Symbol(gui, "asset_dlg_settings") {
  if (!gui.mobile) return;
  // Phones and tablets have no buttons for full screen.
  lbl_fullscreen_.visible = false;
  btn_turn_fullscreen_on.visible = false;
  btn_turn_fullscreen_off.visible = false;
}

void Dialog_Settings::fillup(const State& state) {
  lbl_id_value_.setText(state.qvuid);
  const runtime::Rectangle frame = wg_avatar_frame_.getBounds(this);
  const auto avatar = createSquareAvatarWidget(gui, state.avatar_url, /*width=*/100, /*height=*/100);
  replaceChildUnder(avatar, "avatar", wg_avatar_frame_, frame.x, frame.y);
  btn_goto_community.visible = state.has_community;
  btn_support.setEnabled(state.can_ask_support);
  btn_switch_account.setEnabled(state.can_switch);
  lbl_version_.setText(state.version);
  showSound(state.sound_on);
  showMusic(state.music_on);
  update();
}

void Dialog_Settings::showSound(bool on) {
  btn_sound_on.visible = on;
  btn_sound_off.visible = !on;
}

void Dialog_Settings::showMusic(bool on) {
  btn_music_on.visible = on;
  btn_music_off.visible = !on;
}

// Shows whether the game fills the screen, which the player can also change without this dialog.
void Dialog_Settings::update() {
  if (gui.mobile) return;
  const bool is_full_screen = gui.application.stage.fullScreen;
  btn_turn_fullscreen_on.visible = !is_full_screen;
  btn_turn_fullscreen_off.visible = is_full_screen;
}

void Dialog_SwitchAccount::fillup(const std::vector<Account>& accounts) {
  for (std::size_t i = 0; i < btn_accounts.size(); ++i) {
    Button& button = *btn_accounts[i];
    const bool is_used = i < accounts.size();
    button.visible = is_used;
    if (is_used) fillupButton(button, accounts[i]);
  }
}

// Shows the account's name and the icon of its login platform.
void Dialog_SwitchAccount::fillupButton(Button& button, const Account& account) {
  button.textField("lbl_name").setText(account.title);
  const std::string icon_name(platform::LoginPlatform::iconOf(account.login_platform));
  const auto icon = std::make_shared<runtime::Image>(gui.picture(icon_name));
  icon->touchable = false;                                       // so that the pointer only hits the button
  const DisplayObject& place = button.displayObject("wg_icon");  // an empty box that marks the place
  button.replaceChild(icon, "icon", place.x, place.y);           // replaces the icon of the previous call
  constexpr double size = 113;
  icon->setWidth(size);
  icon->setHeight(size);
}

void Dialog_SwitchAccount::setActiveAccount(std::size_t index) {
  for (std::size_t i = 0; i < btn_accounts.size(); ++i) {
    const bool is_active = i == index;
    btn_accounts[i]->touchable = !is_active;
    btn_accounts[i]->displayObject("wg_outline").visible = is_active;
  }
}

}  // namespace lobby
