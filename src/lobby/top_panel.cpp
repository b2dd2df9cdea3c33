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
    const auto on_click = [=, this, &button](const runtime::PointerEvent&) {
      const bool is_open_already = client_.frame.isOpen(screen);
      if (is_open_already) {
        client_.gui.sounds.Play("gui_cancel");
      } else {
        client_.gui.ClickHandlerShim(&button, action);  // plays the sound of a click, and calls `action`
      }
    };
    listeners_.push_back(gui::addClickListener(client_.gui, button, on_click));
  };

  // The player and the clan
  wire(panel.btn_change_name, no_screen, [this] { showChangeName(); });
  wire(panel.btn_player_info, "asset_dlg_playerinfo",
       [this, &navigator] { navigator.showPlayerInfoScreen(client_.session->user); });
  wire(panel.btn_vip, "asset_dlg_shop", [&navigator] { navigator.showShop(ShopItemType::CATEGORY_VIP, {}); });
  wire(panel.btn_clanlog, "asset_dlg_clan_log", [this] { fetchAndShowClanLog(); });

  // Emeralds and coins
  const BankEvents bank_events{.purchased = platform::Metric::PURCHASEINTENT_FREEWILL_SUCCESS,
                               .skipped = platform::Metric::PURCHASEINTENT_FREEWILL_FAILED};
  wire(panel.btn_hard_currency, "asset_dlg_bank",
       [&navigator, bank_events] { navigator.showBank(/*on_close=*/{}, bank_events); });
  wire(panel.btn_soft_currency, "asset_dlg_shop",
       [&navigator] { navigator.showShop(ShopItemType::CATEGORY_CHESTS, {}); });

  // Dialogs
  wire(panel.btn_achievements, no_screen,
       [this, &navigator] { navigator.showAchievements(client_.session->user); });
  wire(panel.btn_mailbox, no_screen, [&navigator] { navigator.showMailbox(); });
  wire(panel.btn_chatbox, no_screen, [&navigator] { navigator.showChat(); });
  wire(panel.btn_settings, no_screen, [&navigator] { navigator.showSettings(); });
}

void TopPanel::fetchAndShowClanLog() {
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    const bool is_fetched = answer && answer->contains("log");
    if (!is_fetched) return;
    const std::string log = runtime::toText((*answer)["log"]);
    client_.navigator.showClanLog(runtime::parse(log), /*on_close=*/{});
  };
  client_.requests.modalCommand("clan", "fetch_log", runtime::Record::object(), on_answer);
}

void TopPanel::refill() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  const User& user = client_.session->user;
  const std::uint32_t capabilities = client_.launcher.currentAccount()->social_api->capabilities();
  const bool has_generated_name = capabilities & platform::SocialNetworkCapabilities::FAKE_VIEWER_NAME;
  const bool has_chosen_name = client_.session->login->last_pdata_set_time.has_value();
  panel.btn_change_name.visible = has_generated_name && !has_chosen_name;
  panel.fillupUserName(user.personalData().name);
  panel.replaceAvatar(user);
}

void TopPanel::update() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.fillup(*client_.session);

  // On the clan's screens, the panel shows the clan instead of the player.
  static constexpr std::string_view clan_screens[] = {"asset_dlg_clan_info", "asset_dlg_clanhall",
                                                      "asset_dlg_clan_log", "asset_dlg_clanshop",
                                                      "asset_dlg_treasury"};
  const Screen* screen = client_.frame.screen();
  const bool is_clan_screen = screen && runtime::holds(clan_screens, screen->name);
  const Clan* clan = client_.session->user_clan();
  if (clan && is_clan_screen) {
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
    const bool is_on_top = client_.frame.modalDialog() == &dialog;
    const bool is_usable = is_on_top && !client_.frame.player_waits;
    if (code == enter && is_usable) changeName();
  };
  dialog.fillup();
  const auto focus_input = [&dialog] { dialog.lbl_name.takeFocus(); };
  client_.frame.showModalDialog(dialog, {.on_open = focus_input});
}

// Sends the name that the player has typed.
void TopPanel::changeName() {
  Dialog_ChangeName& dialog = client_.dialogs.get<Dialog_ChangeName>();
  const std::string name = dialog.lbl_name.text();
  const bool is_too_short = name.size() < Dialog_ChangeName::min_chars;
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
void TopPanel::explainFailedChange(const std::string& error) {
  core::Text text{"Не удалось изменить имя. Попробуйте чуть позже.",
                  "Your name could not be changed. Try again later."};
  if (error == "unable_to_sync_with_clan") {
    text = {"К сожалению, не удалось синхронизировать изменение с кланом. Попробуйте чуть позже.",
            "Unfortunately, the change could not be passed on to your clan. Try again later."};
  }
  const core::Language& language = client_.language;
  client_.requests.showNoticeBox(language.tr(captions::error), language.tr(text));
}

// Updates the local data after the server has accepted the name.
void TopPanel::applyNewName(const std::string& name) {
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
  refill();
}

}  // namespace lobby
