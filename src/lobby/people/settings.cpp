#include "lobby/people/settings.h"

#include "lobby/client.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/people/account.h"
#include "lobby/people/support.h"

namespace lobby {

Settings::Settings(Client& client, Account& account, Support& support)
    : client_(client), account_(account), support_(support) {
  client.navigator.showSettings = [this] { showSettings(); };
}

void Settings::showSettings() {
  Dialog_Settings& dialog = client_.dialogs.get<Dialog_Settings>();
  Frame& frame = client_.frame;
  client_.track.CustomEvent(platform::Metric::VISIT_SETTINGS);
  frame.closeOnClick(dialog.btn_close, dialog);
  handleSwitches();  // for sound, music and full screen
  frame.onClick(dialog.btn_support, [this] { support_.showSupport(); });
  frame.onClick(dialog.btn_switch_account, [this] { account_.showAccounts(); });
  frame.onClick(dialog.btn_goto_community, [this] {
    const UserAccountBundle& account = *client_.launcher.currentAccount();
    client_.device.openURL(account.community_uri);  // the game's page in the social network
  });

  account_.sync_active_account();  // fills the dialog with the account's data
  frame.showModalDialog(dialog, {.onTick = [&dialog] { dialog.update(); }});
}

// Each setting has two buttons, of which one is visible.
void Settings::handleSwitches() {
  Dialog_Settings& dialog = client_.dialogs.get<Dialog_Settings>();
  Frame& frame = client_.frame;
  // These show the current state: btn_sound_off is visible while the sound is off, and turns it on.
  frame.onClick(dialog.btn_sound_off, [this] { setSound(true); });
  frame.onClick(dialog.btn_sound_on, [this] { setSound(false); });
  frame.onClick(dialog.btn_music_off, [this] { setMusic(true); });
  frame.onClick(dialog.btn_music_on, [this] { setMusic(false); });

  // These say what a click does.
  frame.onClick(dialog.btn_turn_fullscreen_on, [this] {
    client_.track.CustomEvent(platform::Metric::ENTERED_FULLSCREEN);
    client_.frame.turnFullscreenOn();
  });
  frame.onClick(dialog.btn_turn_fullscreen_off, [this] { client_.application.stage.fullScreen = false; });
}

void Settings::setSound(bool on) {
  client_.options.sound_on = on;
  client_.gui.sounds.SetMasterSoundVolume(on ? 1 : 0);
  client_.dialogs.get<Dialog_Settings>().showSound(on);
}

void Settings::setMusic(bool on) {
  client_.options.music_on = on;
  client_.gui.sounds.SetMasterMusicVolume(on ? 1 : 0);
  client_.dialogs.get<Dialog_Settings>().showMusic(on);
}

}  // namespace lobby
