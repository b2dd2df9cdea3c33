#include "lobby/top_panel.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "runtime/lists.h"

namespace lobby {

void TopPanel::wireButtons() {
  listeners_.clear();  // not empty if the lobby is built again after an error
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  Navigator& navigator = client_.navigator;
  // `screen` is the layout of the screen that the button opens. If it is already open, even below others, the
  // click is rejected. Buttons that open a dialog have no such condition.
  constexpr const char* no_screen = "";
  const auto wire = [this](gui::Button& button, const char* screen, std::function<void()> action) {
    listeners_.push_back(gui::addClickListener(client_.gui, button, [=, this, &button](const auto&) {
      if (client_.frame.isOpen(screen)) {
        client_.gui.sounds.Play("gui_cancel");
      } else {
        client_.gui.ClickHandlerShim(&button, action);  // plays the sound of a click, and calls `action`
      }
    }));
  };
  wire(panel.btn_change_name, no_screen, [this] { showChangeName(); });
  wire(panel.btn_player_info, "asset_dlg_playerinfo",
       [this, &navigator] { navigator.showPlayerInfoScreen(client_.session->user); });
  wire(panel.btn_vip, "asset_dlg_shop", [&navigator] { navigator.showShop(ShopItemType::CATEGORY_VIP, {}); });
  wire(panel.btn_clanlog, "asset_dlg_clan_log", [this, &navigator] {
    client_.requests.modalCommand("clan", "fetch_log", runtime::Record::object(),
                                  [&navigator](const runtime::RecordPtr& answer) {
                                    if (!answer || !answer->contains("log")) return;
                                    const std::string log = runtime::toText((*answer)["log"]);
                                    navigator.showClanLog(runtime::parse(log), {});
                                  });
  });
  wire(panel.btn_hard_currency, "asset_dlg_bank", [&navigator] {
    navigator.showBank({}, {platform::Metric::PURCHASEINTENT_FREEWILL_SUCCESS,
                            platform::Metric::PURCHASEINTENT_FREEWILL_FAILED});
  });
  wire(panel.btn_soft_currency, "asset_dlg_shop",
       [&navigator] { navigator.showShop(ShopItemType::CATEGORY_CHESTS, {}); });
  wire(panel.btn_achievements, no_screen,
       [this, &navigator] { navigator.showAchievements(client_.session->user); });
  wire(panel.btn_mailbox, no_screen, [&navigator] { navigator.showMailbox(); });
  wire(panel.btn_chatbox, no_screen, [&navigator] { navigator.showChat(); });
  wire(panel.btn_settings, no_screen, [&navigator] { navigator.showSettings(); });
}

void TopPanel::refill() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  const User& user = client_.session->user;
  const std::uint32_t capabilities = client_.launcher.currentAccount()->social_api->capabilities();
  const bool hasGeneratedName = capabilities & platform::SocialNetworkCapabilities::FAKE_VIEWER_NAME;
  const bool hasChosenName = client_.session->login->last_pdata_set_time.has_value();
  panel.btn_change_name.visible = hasGeneratedName && !hasChosenName;
  panel.fillupUserName(user.personalData().name);
  panel.replaceAvatar(user);
}

void TopPanel::update() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.fillup(*client_.session);
  static constexpr std::string_view clanScreens[] = {"asset_dlg_clan_info", "asset_dlg_clanhall",
                                                     "asset_dlg_clan_log", "asset_dlg_clanshop",
                                                     "asset_dlg_treasury"};
  const Clan* clan = client_.session->user_clan();
  const Screen* screen = client_.frame.screen();
  if (clan && screen && runtime::holds(clanScreens, screen->name)) {
    panel.fillupClanBlock(*clan);
  } else {
    panel.fillupPlayerBlock(client_.session->user);
  }
}

// The player's name

void TopPanel::showChangeName() {
  Dialog_ChangeName& dialog = client_.dialogs.get<Dialog_ChangeName>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_set, [this] { changeName(); });
  dialog.lbl_name.keyPressed = [this, &dialog](int code) {
    constexpr int enter = 13;
    const bool isUsable = !client_.frame.player_waits && client_.frame.modalDialog() == &dialog;
    if (code == enter && isUsable) changeName();
  };
  dialog.fillup();
  client_.frame.showModalDialog(dialog, {.on_open = [&dialog] { dialog.lbl_name.takeFocus(); }});
}

void TopPanel::changeName() {
  Dialog_ChangeName& dialog = client_.dialogs.get<Dialog_ChangeName>();
  const std::string name = dialog.lbl_name.text();
  if (name.size() < Dialog_ChangeName::min_chars) return dialog.falseInputReaction();
  client_.requests.modalServerRequest(
      "personal_data.update", {{"name", name}, {"fixate", true}},
      [this, &dialog, name](const runtime::RecordPtr& answer) {
        if (!answer) return;
        const std::string error = runtime::toText(runtime::member(*answer, "error"));
        if (!error.empty()) return explainFailedChange(error);
        client_.frame.closeModalDialog(dialog, [this, name] { applyNewName(name); });
      });
}

void TopPanel::explainFailedChange(const std::string& error) {
  constexpr core::Text clan_failure{
      "К сожалению, не удалось синхронизировать изменение с кланом. Попробуйте чуть позже.",
      "Unfortunately, the change could not be passed on to your clan. Try again later."};
  constexpr core::Text other_failure{"Не удалось изменить имя. Попробуйте чуть позже.",
                                     "Your name could not be changed. Try again later."};
  const core::Language& language = client_.language;
  client_.requests.showNoticeBox(
      language.tr(captions::error),
      language.tr(error == "unable_to_sync_with_clan" ? clan_failure : other_failure));
}

// Updates the local data after the server has accepted the name.
void TopPanel::applyNewName(const std::string& name) {
  GameSession& session = *client_.session;
  User& user = session.user;
  if (Clan* clan = session.user_clan()) {
    if (clan->leader_qvuid == user.qvuid()) clan->leader_name = name;
    if (ClanMember* member = clan->findMember(user.qvuid())) member->name = name;
  }
  user.updatePersonalDataNickname(name);
  session.login->last_pdata_set_time = client_.loop.clock.now();
  refill();
}

}  // namespace lobby
