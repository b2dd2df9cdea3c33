/*
 * Shows what the player owns, the statistics, and the military rank with its bonus. The
 * constructor builds the grid of resource buttons once and records them in `counts`; `fillup` then
 * only writes amounts into those buttons, so it can be called again whenever the numbers change.
 * The statistics are left to `fillupStatsPage`.
 */
#include "lobby/screens/screen_playerinfo.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/dialogs/resource_icon.h"
#include "lobby/dialogs/statistics.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

// Adds a button for each resource: two in a row, or three smaller ones if there are many.
Screen_PlayerInfo::Screen_PlayerInfo(Gui& gui) : Screen(gui, "asset_dlg_playerinfo") {
  Symbol& wg_counts = child("wg_currencies.wg_counts");
  const auto num_shown = std::ranges::count_if(resources, &Resource::isInInventory);
  // Six resources make three rows of two at full size. With seven, there are three columns at a
  // scale of 2/3: each is about 187 wide instead of 280, so a row still takes 560.
  const std::size_t columns = num_shown <= 6 ? 2 : 3;
  const double scale = 2.0 / static_cast<double>(columns);  // the layout has room for two columns
  constexpr double width_in_layout = 280, height_in_layout = 72;
  const double width = width_in_layout * scale;
  const double height = height_in_layout * scale;
  for (const Resource& resource : resources) {
    if (!resource.isInInventory()) continue;

    const auto count = std::make_shared<Symbol>(gui, "inventory_count");
    Button& btn_info = count->child("btn_info");
    showResource(btn_info, resource.name);
    const std::string caption(gui.language.tr(resource.caption));
    btn_info.textField("lbl_name").setText(caption + ":");

    // Counts only the buttons added so far, so skipped resources leave no gaps. In two columns,
    // index 4 gets column 0 and row 2, at x 0 and y 144.
    const std::size_t index = counts.size();
    const auto column = static_cast<double>(index % columns);
    const auto row = static_cast<double>(index / columns);
    count->setScale(scale);
    wg_counts.addChild(count, "wg_" + std::string(resource.name), width * column, height * row);
    // `Count` holds references only. The button stays alive because `wg_counts` now shares
    // ownership of `count`.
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
  std::string rank_name;
  std::uint32_t bonus = 0;  // percent
  // The rank is an index into both tables below, so it has to be checked first. An unknown rank
  // gives an empty name and a bonus of 0%.
  const bool is_known_rank = rank < MilitaryRankType::NUM_RANKS;
  if (is_known_rank) {
    rank_name = runtime::toUpper(gui.language.tr(MilitaryRankType::names[rank]));
    bonus = session.server_vars.military_rank_softcurrency_mod[rank];
  }
  lbl_rank_.setText(rank_name);
  fillupRankIcon(wg_rank_icon_, rank);
  lbl_notice_.setText(gui.language.tr(
      "ЗВАНИЕ УВЕЛИЧИВАЕТ ДОХОД В МОНЕТАХ НА %1%. НОВЫЕ ЗВАНИЯ ЕСТЬ В ВОЕНТОРГЕ.",
      "THIS RANK INCREASES INCOME IN COINS BY %1%. GET NEW RANKS IN THE CLAN SHOP.", {bonus}));
}

}  // namespace lobby
