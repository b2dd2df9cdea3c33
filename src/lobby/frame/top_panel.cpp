/*
 * Connects the buttons of the top panel to the dialogs and screens they open, and keeps the
 * panel's contents in step with the session. wireButtons() registers a listener for each button,
 * either plain or with a check that the target screen isn't open yet, and most of the actions go
 * through the client's navigator. refill() sets the name, the picture and the button for changing
 * the name, while update() renews the rest and switches between player and clan. Both dereference
 * the session, so it must exist before they run.
 */
#include "lobby/frame/top_panel.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "lobby/screens/screen_playerinfo.h"
#include "runtime/lists.h"

namespace lobby {

// Screens are recognised by the names of their layouts.
namespace layouts {
// These must equal the layout names exactly. A misspelt one still compiles, but then openOnClick()
// no longer rejects the click for that screen, or update() shows the player on a clan's screen.
static constexpr std::string_view bank = "asset_dlg_bank", clan_hall = "asset_dlg_clanhall",
                                  clan_info = "asset_dlg_clan_info", clan_log = "asset_dlg_clan_log",
                                  clan_shop = "asset_dlg_clanshop", clan_treasury = "asset_dlg_treasury",
                                  player_info = "asset_dlg_playerinfo", shop = "asset_dlg_shop";
}  // namespace layouts

TopPanel::TopPanel(Client& client)
    : client_(client), name_change_(client, /*on_changed=*/[this] { refill(); }) {
  // The navigator keeps a function that captures `this`, as does `name_change_`, so the panel must
  // stay at its address for as long as either can call back.
  client.navigator.showPlayerInfoScreen = [this](User& user) { showPlayerInfoScreen(user); };
}

void TopPanel::wireButtons() {
  listeners_.clear();  // not empty if the lobby is built again after an error
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  // The actions below capture this by reference. It refers to the client's member and not to a
  // local variable, so it remains valid after this method has returned.
  Navigator& navigator = client_.navigator;

  // The player and the clan
  callOnClick(panel.btn_change_name, [this] { name_change_.showChangeName(); });
  // The session is read at the time of the click, so the screen shows the user of the session that
  // is current then.
  openOnClick(panel.btn_player_info, layouts::player_info,
              [this] { showPlayerInfoScreen(client_.session->user); });
  openOnClick(panel.btn_vip, layouts::shop,
              [&navigator] { navigator.showShop(ShopItemType::CATEGORY_VIP, {}); });
  openOnClick(panel.btn_clanlog, layouts::clan_log, [this] { fetchAndShowClanLog(); });

  // Emeralds and coins
  const BankEvents bank_events{.purchased = platform::Metric::PURCHASEINTENT_FREEWILL_SUCCESS,
                               .skipped = platform::Metric::PURCHASEINTENT_FREEWILL_FAILED};
  // `bank_events` is local to this method, so the action needs its own copy.
  openOnClick(panel.btn_hard_currency, layouts::bank,
              [&navigator, bank_events] { navigator.showBank(/*on_close=*/{}, bank_events); });
  // Shares its layout with the VIP button. While the shop is open for VIP, a click here is
  // therefore rejected and doesn't switch to the chests, and vice versa.
  openOnClick(panel.btn_soft_currency, layouts::shop,
              [&navigator] { navigator.showShop(ShopItemType::CATEGORY_CHESTS, {}); });

  // Dialogs
  callOnClick(panel.btn_achievements,
              [this, &navigator] { navigator.showAchievements(client_.session->user); });
  callOnClick(panel.btn_mailbox, [&navigator] { navigator.showMailbox(); });
  callOnClick(panel.btn_chatbox, [&navigator] { navigator.showChat(); });
  callOnClick(panel.btn_settings, [&navigator] { navigator.showSettings(); });
}

void TopPanel::callOnClick(gui::Button& button, std::function<void()> action) {
  const auto on_click = [this, &button, action = std::move(action)](const runtime::PointerEvent&) {
    client_.gui.ClickHandlerShim(&button, action);  // plays the sound of a click, and calls `action`
  };
  listeners_.push_back(gui::addClickListener(client_.gui, button, on_click));
}

// The same for a button that opens a screen. If the screen is already open, even below others, the click is
// rejected.
void TopPanel::openOnClick(gui::Button& button, std::string_view screen, std::function<void()> open) {
  // `screen` and `open` are copied because the listener outlives this call. The copied view still
  // points to the caller's characters, which must last as long as the listener; the constants in
  // `layouts` do.
  const auto on_click = [=, this, &button](const runtime::PointerEvent&) {
    // Checked at each click, since screens open and close after the buttons have been wired.
    const bool is_open_already = client_.frame.isOpen(screen);
    if (is_open_already) {
      client_.gui.sounds.Play("gui_cancel");
    } else {
      client_.gui.ClickHandlerShim(&button, open);
    }
  };
  listeners_.push_back(gui::addClickListener(client_.gui, button, on_click));
}

// Shows what the player owns.
void TopPanel::showPlayerInfoScreen(User& user) {
  Screen_PlayerInfo& screen = client_.screens.get<Screen_PlayerInfo>();
  client_.track.CustomEvent(platform::Metric::VISIT_PLAYERINFO);
  client_.track.ScreenView("player_info");
  // A click on the amount of a resource explains what the resource is for.
  for (const auto& [resource, btn_info] : screen.counts) {
    const core::Text& explanation = resource.help;
    client_.frame.onClick(btn_info, [this, &explanation] {
      // Translated only when clicked, so the text is in the language that is set at that moment.
      client_.messages.showNoticeBox(client_.language.tr(captions::help), client_.language.tr(explanation));
    });
  }
  // Holds `user` by reference, so the user must exist whenever the frame fills the screen. The
  // session is looked up anew each time.
  const auto fill = [this, &screen, &user] { screen.fillup(user, *client_.session); };
  client_.frame.showScreen(screen, {.fill = fill});
}

void TopPanel::fetchAndShowClanLog() {
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    // Without an answer, or without this key in it, no screen opens and the player stays where
    // they were.
    const bool is_fetched = answer && answer->contains("log");
    if (!is_fetched) return;
    // The log arrives as text inside the answer, so it has to be parsed a second time before it
    // can be shown.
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
  // Offered only while the network supplies a made-up name and the login has no time at which the
  // player's data was set. Once there is such a time, the next refill() hides the button.
  panel.btn_change_name.visible = has_generated_name && !has_chosen_name;
  panel.fillupUserName(user.personalData().name);
  panel.replaceAvatar(user);
}

void TopPanel::update() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.fillup(*client_.session);

  // On the clan's screens, the panel shows the clan instead of the player.
  static constexpr std::string_view clan_screens[] = {
      layouts::clan_info, layouts::clan_hall, layouts::clan_log, layouts::clan_shop, layouts::clan_treasury};
  const Screen* screen = client_.frame.screen();
  // There may be no screen at all, in which case the player is shown.
  const bool is_clan_screen = screen && runtime::holds(clan_screens, screen->name);
  const Clan* clan = client_.session->user_clan();
  // Both conditions are needed: a player without a clan who opens the clan's shop still sees the
  // player's block.
  if (clan && is_clan_screen) {
    panel.fillupClanBlock(*clan);
  } else {
    panel.fillupPlayerBlock(client_.session->user);
  }
}

}  // namespace lobby
