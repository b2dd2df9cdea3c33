#include "lobby/people/name_change.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_change_name.h"

namespace lobby {

void NameChange::showChangeName() {
  Dialog_ChangeName& dialog = client_.dialogs.get<Dialog_ChangeName>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_set, [this] { changeName(); });
  dialog.lbl_name.keyPressed = [this, &dialog](int code) {
    constexpr int enter = 13;
    const bool is_on_top = client_.frame.modalDialog() == &dialog;
    const bool is_usable = is_on_top && !client_.frame.player_waits;
    if (code == enter && is_usable) changeName();
  };
  dialog.fillup();
  const auto focus_input = [&dialog] { dialog.lbl_name.takeFocus(); };
  client_.frame.showModalDialog(dialog, {.onOpen = focus_input});
}

// Sends the name that the player has typed.
void NameChange::changeName() {
  Dialog_ChangeName& dialog = client_.dialogs.get<Dialog_ChangeName>();
  const std::string name = dialog.lbl_name.text();
  const std::size_t letters = name.size();  // the dialog only accepts Latin ones, which have one byte each
  const bool is_too_short = letters < Dialog_ChangeName::min_chars;
  if (is_too_short) return dialog.falseInputReaction();

  const auto on_answer = [this, &dialog, name](const runtime::RecordPtr& answer) {
    if (!answer) return;
    const std::string error = runtime::toText(runtime::member(*answer, "error"));
    if (!error.empty()) return explainFailedChange(error);
    client_.frame.closeModalDialog(dialog, [this, name] { applyNewName(name); });
  };
  // "fixate" says that the player has chosen the name. Otherwise it comes from the social network.
  client_.requests.modalServerRequest("personal_data.update", {{"name", name}, {"fixate", true}}, on_answer);
}

// `error` is the server's reason.
void NameChange::explainFailedChange(const std::string& error) {
  core::Text text{"Не удалось изменить имя. Попробуйте чуть позже.",
                  "Your name could not be changed. Try again later."};
  if (error == "unable_to_sync_with_clan") {
    text = {"К сожалению, не удалось синхронизировать изменение с кланом. Попробуйте чуть позже.",
            "Unfortunately, the change could not be passed on to your clan. Try again later."};
  }
  const core::Language& language = client_.language;
  client_.messages.showNoticeBox(language.tr(captions::error), language.tr(text));
}

// Updates the local data after the server has accepted the name.
void NameChange::applyNewName(const std::string& name) {
  GameSession& session = *client_.session;
  User& user = session.user;
  Clan* clan = session.user_clan();
  if (clan) {
    const bool is_leader = clan->leader_qvuid == user.qvuid();
    if (is_leader) clan->leader_name = name;
    ClanMember* member = clan->findMember(user.qvuid());
    if (member) member->name = name;
  }
  user.updatePersonalDataNickname(name);
  session.login->last_pdata_set_time = client_.loop.clock.now();  // hides the button for changing the name
  on_changed_();
}

}  // namespace lobby
