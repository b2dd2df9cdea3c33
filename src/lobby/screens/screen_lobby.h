// The player's kingdom, which is the home screen: buildings, notifications, and the buttons for battles.
// Opened after the login by `Home::showLobbyScreen`; all other screens are above it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "lobby/screens/lobby_notification.h"
#include "lobby/screens/screen.h"

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class GameSession;
class InventoryBuilding;

class Screen_Lobby : public Screen {
 public:
  explicit Screen_Lobby(Gui& gui);
  std::optional<std::string_view> title() const override;
  void layoutControls(double height) override;

  // Shows the buildings with their levels. The row of friends is only visible if the player's social network
  // supports invitations.
  void fillup(GameSession& session, std::uint32_t social_capabilities);
  void reconstructAppfriendsRibbon(const GameSession& session);
  // Called once a frame while the screen is on top
  void update(GameSession& session, bool tutorial_runs);

  // The notification bar at the side, which shows notifications in this order, as far as there is room.
  void clearNotifications();
  void appendNotification(std::shared_ptr<LobbyNotification> notification);
  std::vector<std::string> shownNotifications() const;  // the ids of those in the bar
  std::function<void(const LobbyNotification&)> notification_click_fn;
  std::function<void()> invite_fn;

  Button& btn_quick_match = child("btn_quick_match");
  Button& btn_deck_builder = child("btn_deck_builder");
  Button& btn_shop = child("btn_shop");
  Button& btn_workshop = child("btn_workshop");
  Symbol& wg_portal = child("wg_portal");
  DisplayObject& wg_play_exclamation = child("wg_play_exclamation");
  DisplayObject& wg_deck_exclamation = child("wg_deck_exclamation");
  DisplayObject& wg_portal_exclamation = child("wg_portal_exclamation");
  DisplayObject& wg_clanhall_exclamation = child("wg_map.wg_clanhall.wg_clanhall_exclamation");
  Symbol& wg_slot_refprog = child("wg_appfriends.wg_slot_refprog");

  // The place of each building. The names in these comments are those of the smith.
  struct Site {
    std::string building;  // "bld_smith"
    Symbol& cell;          // wg_smith
    Button* btn_build;     // btn_selector_smith, to build it; null for the castle, which every player has
    Symbol& speedup;       // wg_speedup_smith, visible during an upgrade
    Button& btn_speedup = speedup.child("btn_speedup");
    TextField& lbl_timer = speedup.child("lbl_timer");
    TextField& lbl_price = speedup.child("lbl_price");
    TextField& lbl_title = cell.child("lbl_title");
    DisplayObject& wg_image = cell.child("wg_image");
    DisplayObject* wg_exclamation = cell.find("wg_exclamation");  // only for mines and the warehouse
    std::optional<long> shown_seconds = {};  // on `lbl_timer`; not set if the label is outdated
  };
  const std::vector<Site>& sites() const { return sites_; }

 private:
  struct Notice {
    std::shared_ptr<LobbyNotification> notification;
    std::optional<LobbyNotification::State> state;  // not set before the first frame
  };
  void addSites();
  void listenToClicks(DisplayObject& object, std::function<void(const runtime::PointerEvent&)> handler);
  void openNotification(DisplayObject& touched);
  void showBuilding(Site& site, const InventoryBuilding* building);
  void updateSite(Site& site, GameSession& session);
  void setUpgrading(Site& site, bool is_upgrading);
  void showRemainingTime(Site& site, const GameSession& session, const InventoryBuilding& building);
  void addAvatar(Symbol& slot, const platform::SocialNetworkUser& user);
  void updateNotifications(User& user);
  void reconstructNotificationBar();
  std::vector<const Notice*> noticesInBar() const;
  static std::size_t leastImportant(const std::vector<const Notice*>& notices);

  std::vector<Site> sites_;
  Symbol& wg_appfriends_ = child("wg_appfriends");
  Symbol& wg_slot7_ = child("wg_appfriends.wg_slot7");
  DisplayObject& wg_title_ru_ = child("wg_title_ru");
  DisplayObject& wg_title_en_ = child("wg_title_en");
  runtime::Container& wg_notifications_ = make<runtime::Container>();
  std::vector<Notice> notifications_;
  double max_notificationbar_height_ = 0;
  const std::shared_ptr<runtime::Filter> filter_shadow_;  // the shadow of the icons in the notification bar
  std::uint32_t social_capabilities_ = 0;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
