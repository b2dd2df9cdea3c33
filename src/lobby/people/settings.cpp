#include "lobby/people/settings.h"

#include "lobby/client.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/people/support.h"

namespace lobby {

Settings::Settings(Client& client, Support& support, std::function<void()> on_account_switched)
    : client_(client),
      support_(support),
      account_switch_(
          client, /*sync_active_account=*/[this] { fillDialog(); }, std::move(on_account_switched)) {
  client.navigator.showSettings = [this] { showSettings(); };
}

void Settings::showSettings() {
  Dialog_Settings& dialog = client_.dialogs.get<Dialog_Settings>();
  Frame& frame = client_.frame;
  client_.track.CustomEvent(platform::Metric::VISIT_SETTINGS);
  frame.closeOnClick(dialog.btn_close, dialog);
  handleSwitches();  // for sound, music and full screen
  frame.onClick(dialog.btn_support, [this] { support_.showSupport(); });
  frame.onClick(dialog.btn_switch_account, [this] { account_switch_.showAccounts(); });
  frame.onClick(dialog.btn_goto_community, [this] {
    const UserAccountBundle& account = *client_.launcher.currentAccount();
    client_.device.openURL(account.community_uri);  // the game's page in the social network
  });

  fillDialog();
  frame.showModalDialog(dialog, {.onTick = [&dialog] { dialog.update(); }});
}

// Shows the account and the settings. Also called if the player switches to another account, since the dialog
// stays open meanwhile.
void Settings::fillDialog() {
  const Launcher& launcher = client_.launcher;
  const GameSession& session = *client_.session;
  Dialog_Settings::State state;
  state.qvuid = session.user.qvuid();
  const std::string& chosen_avatar = session.user.personalData().avatar_url;
  state.avatar_url = platform::StaticConfig::GetAvatarUrl(state.qvuid, chosen_avatar);
  state.has_community = !launcher.currentAccount()->community_uri.empty();
  state.can_switch = launcher.accounts().size() > 1;
  state.can_ask_support = support_.canSendTicket();
  state.version = versionAndLanguages();
  state.sound_on = client_.options.sound_on;
  state.music_on = client_.options.music_on;
  client_.dialogs.get<Dialog_Settings>().fillup(state);
}

// Such as "v1.1.0en (de)", if the game is in English and the device in German
std::string Settings::versionAndLanguages() const {
  const std::string version = client_.device.appVersion().value_or("");
  const std::string game_language(client_.language.code());
  const std::string device_language = client_.device.language();
  return "v" + version + game_language + " (" + device_language + ")";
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
  client_.options.wants_music = on;
  client_.gui.sounds.SetMasterMusicVolume(on ? 1 : 0);
  client_.dialogs.get<Dialog_Settings>().showMusic(on);
}

}  // namespace lobby
