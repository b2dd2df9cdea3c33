#include "lobby/screens/screen_playerinfo.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

// Shows two resources in each row, or three smaller ones if there are many
Screen_PlayerInfo::Screen_PlayerInfo(Gui& gui) : Screen(gui, "asset_dlg_playerinfo") {
  Symbol& wg_counts = child("wg_currencies.wg_counts");
  const auto numShown = std::ranges::count_if(resources, &Resource::isInInventory);
  const std::size_t columns = numShown <= 6 ? 2 : 3;
  const double scale = 2.0 / static_cast<double>(columns);
  for (const Resource& resource : resources) {
    if (!resource.isInInventory()) continue;

    const auto count = std::make_shared<Symbol>(gui, "inventory_count");
    Button& btn_info = count->child("btn_info");
    showResource(btn_info, resource.name);
    btn_info.textField("lbl_name").setText(std::string(gui.language.tr(resource.caption)) + ":");
    count->scaleX = count->scaleY = scale;

    constexpr double width = 280, height = 72;  // at scale 1
    const auto column = static_cast<double>(counts.size() % columns);
    const auto row = static_cast<double>(counts.size() / columns);
    wg_counts.addChild(count, "wg_" + std::string(resource.name), width * scale * column,
                       height * scale * row);
    counts.push_back({resource, btn_info});
  }
}

std::optional<std::string_view> Screen_PlayerInfo::title() const {
  return gui.language.tr("ИГРОК", "PLAYER");
}

void Screen_PlayerInfo::fillup(User& user, const GameSession& session) {
  for (const auto& [resource, btn_info] : counts) {
    btn_info.textField("lbl_amount").setText(core::FormatPrice(user.total(resource.name)));
  }
  fillupStatsPage(user_stats_pages_, user, session);

  const std::uint32_t rank = user.militaryRank();
  const auto& bonuses = session.server_vars.military_rank_softcurrency_mod;
  lbl_rank_.setText(rank < MilitaryRankType::names.size()
                        ? runtime::toUpper(gui.language.tr(MilitaryRankType::names[rank]))
                        : "");
  fillupRankIcon(wg_rank_icon_, rank);
  lbl_notice_.setText(
      gui.language.tr("ЗВАНИЕ УВЕЛИЧИВАЕТ ДОХОД В МОНЕТАХ НА %1%. НОВЫЕ ЗВАНИЯ ЕСТЬ В ВОЕНТОРГЕ.",
                      "THIS RANK INCREASES INCOME IN COINS BY %1%. GET NEW RANKS IN THE CLAN SHOP.",
                      {rank < bonuses.size() ? bonuses[rank] : 0}));
}

}  // namespace lobby
