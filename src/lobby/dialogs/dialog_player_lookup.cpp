#include "lobby/dialogs/dialog_player_lookup.h"

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/avatars.h"
#include "lobby/dialogs/clan_brief.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"
#include "runtime/image.h"
#include "runtime/text.h"

namespace lobby {

void Dialog_PlayerLookup::fillup(User& player, const Clan* clan, const GameSession& session) {
  const UserPersonalData& personal = player.personalData();
  wg_admin_.visible = session.login->superuser_level && !gui.mobile;
  lbl_admin_id_.setText(player.qvuid());
  // Players without a page have a short placeholder such as "?" instead of an address.
  constexpr std::size_t longest_placeholder = 5;
  const bool hasPage = personal.profile_url.size() > longest_placeholder;
  btn_admin_goto.setEnabled(hasPage);

  fillupStatsPage(user_stats_pages_, player, session);
  const std::uint32_t rank = player.militaryRank();
  const std::string rank_name = runtime::capitalized(gui.language.tr(MilitaryRankType::names.at(rank)));
  lbl_player_name_.setText(rank_name + " " + personal.name);
  fillupRankIcon(wg_rank_icon_, rank);
  wg_vip_.filters.clear();
  if (!player.vipAccountActive()) wg_vip_.filters.push_back(gui.looks.filter_desat100);

  const runtime::Rectangle frame = wg_avatar_frame_.getBounds(this);
  const std::string avatar = platform::StaticConfig::GetAvatarUrl(player.qvuid(), personal.avatar_url);
  replaceChildUnder(createSquareAvatarWidget(gui, avatar, frame.width, frame.height), "avatar",
                    wg_avatar_frame_, frame.x, frame.y);

  // The icon of the login platform is in the avatar's lower right corner.
  constexpr double badgeSize = 40, badgeMargin = 10;
  const std::uint32_t login_platform = User::LoginPlatformFromQVUID(player.qvuid());
  const auto badge = std::make_shared<runtime::Image>(
      gui.picture(std::string(platform::StaticConfig::loginplatformIcon(login_platform))));
  replaceChild(badge, "icn", frame.x + frame.width - badgeMargin - badgeSize,
               frame.y + frame.height - badgeMargin - badgeSize);
  if (badge->texture) {
    badge->setWidth(badgeSize);
    badge->setHeight(badgeSize);
  }

  wg_clan_.visible = clan != nullptr;
  const bool isFromOwnClan = clan && clan == session.user_clan();
  btn_clan_kick.visible =
      isFromOwnClan && clan->leader_qvuid == session.user.qvuid() && clan->leader_qvuid != player.qvuid();
  if (clan) fillupClanBrief(wg_clan_, *clan);
}

}  // namespace lobby
