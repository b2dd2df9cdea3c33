#include "lobby/dialogs/dialog_player_lookup.h"

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/avatars.h"
#include "lobby/dialogs/clan_brief.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/dialogs/statistics.h"
#include "lobby/rules/enums.h"
#include "platform/login_platform.h"
#include "platform/player_defaults.h"
#include "runtime/image.h"
#include "runtime/text.h"

namespace lobby {

void Dialog_PlayerLookup::fillup(User& player, const Clan* clan, const GameSession& session) {
  showName(player);
  showAvatar(player);
  fillupStatsPage(user_stats_pages_, player, session);

  wg_clan_.visible = clan != nullptr;
  if (clan) fillupClanBrief(wg_clan_, *clan);
  btn_clan_kick.visible = canKick(player, clan, session);

  const bool is_developer = session.login->superuser_level.has_value();
  wg_admin_.visible = is_developer && !gui.mobile;
  lbl_admin_id_.setText(player.qvuid());
  // Players without a page have a short placeholder such as "?" instead of an address.
  constexpr std::size_t longest_placeholder = 5;
  const bool has_page = player.personalData().profile_url.size() > longest_placeholder;
  btn_admin_goto.setEnabled(has_page);
}

// Shows the player's rank and name, and whether the player has a VIP account.
void Dialog_PlayerLookup::showName(const User& player) {
  const std::uint32_t rank = player.militaryRank();
  const std::string rank_name = runtime::capitalized(gui.language.tr(MilitaryRankType::names.at(rank)));
  lbl_player_name_.setText(rank_name + " " + player.personalData().name);  // such as "Knight Ben"
  fillupRankIcon(wg_rank_icon_, rank);
  wg_vip_.filters.clear();
  if (!player.vipAccountActive()) wg_vip_.filters.push_back(gui.looks.filter_desat100);
}

// Shows the player's picture, with the icon of the login platform in its lower right corner.
void Dialog_PlayerLookup::showAvatar(const User& player) {
  const runtime::Rectangle frame = wg_avatar_frame_.getBounds(this);
  const std::string url =
      platform::StaticConfig::GetAvatarUrl(player.qvuid(), player.personalData().avatar_url);
  const auto avatar = createSquareAvatarWidget(gui, url, frame.width, frame.height);
  replaceChildUnder(avatar, "avatar", wg_avatar_frame_, frame.x, frame.y);

  constexpr double badge_size = 40, badge_margin = 10;
  const std::uint32_t login_platform = User::LoginPlatformFromQVUID(player.qvuid());
  const std::string badge_name(platform::LoginPlatform::iconOf(login_platform));
  const auto badge = std::make_shared<runtime::Image>(gui.picture(badge_name));
  const double badge_x = frame.right() - badge_margin - badge_size;
  const double badge_y = frame.bottom() - badge_margin - badge_size;
  replaceChild(badge, "icn", badge_x, badge_y);

  const bool is_known_platform = badge->texture != nullptr;
  if (!is_known_platform) return;  // without a picture, there is nothing to resize
  badge->setWidth(badge_size);
  badge->setHeight(badge_size);
}

// Whether the player who has opened the dialog can remove this player from their common clan. `clan` is that
// of `player`, or null.
bool Dialog_PlayerLookup::canKick(const User& player, const Clan* clan, const GameSession& session) {
  const bool is_from_own_clan = clan && clan == session.user_clan();
  if (!is_from_own_clan) return false;
  const bool is_leader = clan->leader_qvuid == session.user.qvuid();
  const bool is_player_leader = clan->leader_qvuid == player.qvuid();  // leaders can't remove themselves
  return is_leader && !is_player_leader;
}

}  // namespace lobby
