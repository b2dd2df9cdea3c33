#include "lobby/screens/screen_lobby.h"

#include <algorithm>

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/building_kinds.h"
#include "platform/social_network.h"
#include "platform/static_config.h"

namespace lobby {

Screen_Lobby::Screen_Lobby(Gui& gui) : Screen(gui, "asset_dlg_lobby") {
  const Symbol& map = symbol("wg_map");
  for (const BuildingKind& kind : BuildingKind::all) {
    const bool is_in_clan_hall = kind.is(BuildingKind::CLAN);
    if (!is_in_clan_hall) sites_.emplace_back(std::string(kind.id), map, std::string(kind.place));
  }

  wg_portal.setClickable(true);
  // The exclamation marks partly cover the buttons that they belong to, so clicks have to pass through them.
  wg_play_exclamation.touchable = false;
  wg_deck_exclamation.touchable = false;
  wg_portal_exclamation.touchable = false;

  const bool is_russian = gui.language.index() == core::Language::russian;
  wg_title_ru_.visible = is_russian;
  wg_title_en_.visible = !is_russian;

  const double near_right_edge = 0.95 * bounds().width;
  notification_bar.setPosition({near_right_edge, 170});
}

std::optional<std::string_view> Screen_Lobby::title() const {
  return gui.language.tr("КОРОЛЕВСТВО", "KINGDOM");
}

// Called when the screen opens, and when the display's size has changed.
void Screen_Lobby::layoutControls(double height) {
  Screen::layoutControls(height);
  const double title_top = height - 42;
  wg_title_ru_.y = title_top;
  wg_title_en_.y = title_top;
  wg_appfriends_.y = height;  // its slots are above its position

  constexpr double bottom_margin = 20;
  notification_bar.fitInto(height - notification_bar.y - bottom_margin);
}

void Screen_Lobby::fillup(GameSession& session, std::uint32_t social_capabilities) {
  for (BuildingSite& site : sites_) site.update(session);

  can_invite_friends_ = platform::SocialNetworkCapabilities::canInviteFriends(social_capabilities);
  wg_appfriends_.visible = can_invite_friends_;
  // The ribbon leads to the referral program until the player has got its prize.
  const bool has_prize = session.user.inventoryGenericItem(platform::StaticConfig::REFPROG_PRIZE_ID);
  friends_ribbon.offerPrize(can_invite_friends_ && !has_prize);
}

void Screen_Lobby::update(GameSession& session, bool tutorial_runs) {
  for (BuildingSite& site : sites_) site.update(session);
  wg_appfriends_.visible = can_invite_friends_ && !tutorial_runs;
  notification_bar.update();
}

const BuildingSite& Screen_Lobby::siteOf(std::string_view building) const {
  const auto site = std::ranges::find(sites_, building, &BuildingSite::building);
  ASSERT(site != sites_.end(), std::string(building).c_str());
  return *site;
}

}  // namespace lobby
