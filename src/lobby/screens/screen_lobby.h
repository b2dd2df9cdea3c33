// The player's kingdom, which is the home screen: buildings, notifications, friends, and the buttons for
// battles. Opened after the login by `Home::showLobbyScreen`; all other screens are above it.
#pragma once

#include <string_view>
#include <vector>

#include "lobby/screens/building_site.h"
#include "lobby/screens/friends_ribbon.h"
#include "lobby/screens/notification_bar.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Lobby : public Screen {
 public:
  explicit Screen_Lobby(Gui& gui);
  std::optional<std::string_view> title() const override;
  void layoutControls(double height) override;

  // Called when the player's buildings have changed. The ribbon of friends is only visible if the player's
  // social network supports invitations.
  void fillup(GameSession& session, std::uint32_t social_capabilities);
  void update(GameSession& session, bool tutorial_runs);  // once a frame while the screen is on top

  const std::vector<BuildingSite>& sites() const { return sites_; }
  const BuildingSite& siteOf(std::string_view building) const;  // such as BuildingType::SMITH

  Button& btn_quick_match = child("btn_quick_match");
  Button& btn_deck_builder = child("btn_deck_builder");
  Button& btn_shop = child("btn_shop");
  Button& btn_workshop = child("btn_workshop");
  Symbol& wg_portal = child("wg_portal");
  DisplayObject& wg_play_exclamation = child("wg_play_exclamation");
  DisplayObject& wg_deck_exclamation = child("wg_deck_exclamation");
  DisplayObject& wg_portal_exclamation = child("wg_portal_exclamation");
  DisplayObject& wg_clanhall_exclamation = child("wg_map.wg_clanhall.wg_clanhall_exclamation");
  NotificationBar& notification_bar = make<NotificationBar>(gui);
  FriendsRibbon friends_ribbon{symbol("wg_appfriends")};

 private:
  Symbol& wg_appfriends_ = child("wg_appfriends");
  DisplayObject& wg_title_ru_ = child("wg_title_ru");
  DisplayObject& wg_title_en_ = child("wg_title_en");
  std::vector<BuildingSite> sites_;
  bool can_invite_friends_ = false;
};

}  // namespace lobby
