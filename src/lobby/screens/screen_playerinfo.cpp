#include "lobby/screens/screen_playerinfo.h"

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

std::optional<std::string_view> Screen_PlayerInfo::title() const {
  return gui.language.tr("ИГРОК", "PLAYER");
}

void Screen_PlayerInfo::fillup(User& user, const GameSession& session) {
  const std::pair<const char*, std::uint32_t> counts[] = {
      {"catalysts", user.catalysts()}, {"chestkeys", user.chestkeys()}, {"honor", user.honor()},
      {"runes", user.runes()},         {"scrolls", user.scrolls()},     {"tomes", user.tomes()}};
  for (const auto& [kind, amount] : counts) {
    textField(std::string("wg_currencies.wg_") + kind + ".btn_info.lbl_amount")
        .setText(std::to_string(amount));
  }
  fillupStatsPage(user_stats_pages_, user, session);

  const std::uint32_t rank = user.militaryRank();
  const auto& bonuses = session.server_vars.military_rank_softcurrency_mod;
  lbl_rank_.setText(rank < MilitaryRankType::names.size()
                        ? runtime::toUpper(gui.language.tr(MilitaryRankType::names[rank]))
                        : "");
  fillupRankIcon(wg_rank_icon_, rank);
  lbl_notice_.setText(
      gui.language.tr("ЭТО ЗВАНИЕ УВЕЛИЧИВАЕТ ДОХОД В МОНЕТАХ НА %1%. ПОВЫШАЕТ ЗВАНИЕ ВОЕНТОРГ КЛАНА.",
                      "THIS RANK INCREASES COINS INCOME BY %1%. GET NEW RANKS IN CLANSHOP.",
                      {rank < bonuses.size() ? bonuses[rank] : 0}));
}

}  // namespace lobby
