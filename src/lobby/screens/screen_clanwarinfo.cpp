#include "lobby/screens/screen_clanwarinfo.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/screens/clan_war_slot.h"
#include "runtime/text.h"

namespace lobby {

Screen_ClanWarInfo::Screen_ClanWarInfo(Gui& gui) : Screen(gui, "asset_dlg_clanwar_info") {
  btn_action.setText(gui.language.tr("СМОТРЕТЬ", "WATCH"));
  for (const char* of_list : {"btn_info", "wg_register_exclamation"}) {
    wg_slot_.displayObject(of_list).visible = false;
  }
  btn_action.x = (wg_slot_.bounds().width - btn_action.width()) / 2;
}

std::optional<std::string_view> Screen_ClanWarInfo::title() const {
  return gui.language.tr("СРАЖЕНИЕ", "CLAN WAR");
}

void Screen_ClanWarInfo::fillup(const ClanWar& clanwar, bool takes_part, bool enable_enter) {
  const core::Language& language = gui.language;
  fillupClanWarSlot(clanwar.id, wg_slot_);
  btn_action.visible = enable_enter;
  const std::string* const tags[] = {&clanwar.clan1_tag, &clanwar.clan2_tag};
  const std::span players(clanwar.players);
  const std::size_t size = players.size() / 2;
  for (std::size_t team = 0; team < lists_.size(); ++team) {
    lbl_tags_[team]->setText(*tags[team]);
    show(lists_[team], players.subspan(team * size, size), language.tr("ВСЕГО", "TOTAL"));
  }

  const std::optional<ClanWarResults>& results = clanwar.final_results;
  wg_timer_block_.visible = !results && takes_part;
  lbl_status_.visible = results.has_value();
  if (results) {
    lbl_status_.setText(language.tr("ПОБЕДА %1!", "%1 VICTORY!", {*tags[results->winner == 0 ? 0 : 1]}));
    lbl_notice_.setText(runtime::toUpper(language.tr(
        "Сражение заняло %1 и длилось %2 Урон синих: %3, красных: %4.",
        "The war took %1 and lasted %2 Blue damage: %3, red damage: %4.",
        {language.trCount(static_cast<std::int32_t>(results->turns), {"ход", "хода", "ходов"},
                          {"turn", "turns", "turns"}),
         core::FormatTimeIntervalInLongForm(language, double(results->turns) * clanwar.turn_duration_ms),
         core::FormatIntegerWithTriplets(static_cast<std::int32_t>(results->team_damage[0])),
         core::FormatIntegerWithTriplets(static_cast<std::int32_t>(results->team_damage[1]))})));
  } else {
    lbl_notice_.setText(
        language.tr("ТЕКУЩИЙ ХОД: %1/%2. КАЖДЫЙ ДЛИТСЯ %3. ПОБЕЖДАЕТ КОМАНДА С НАИБОЛЬШИМ УРОНОМ.",
                    "CURRENT TURN: %1/%2. TURN DURATION: %3. THE TEAM WITH MORE DAMAGE WINS.",
                    {clanwar.turn, clanwar.total_turns,
                     runtime::trimmed(core::FormatTimeInterval(language, clanwar.turn_duration_ms))}));
  }
}

void Screen_ClanWarInfo::show(const List& list, std::span<const ClanWarPlayer> team,
                              std::string_view summary) {
  std::int32_t total = 0;
  for (std::size_t i = 0; i < list.size(); ++i) {
    const Row& row = list[i];
    row.row.visible = i <= team.size();
    if (i < team.size()) {
      total += team[i].dmg;
      row.lbl_index.setText(std::to_string(i + 1) + ".");
      row.lbl_name.setText(team[i].name);
      row.lbl_damage.setText(core::FormatPrice(team[i].dmg));
    } else if (i == team.size()) {
      row.lbl_index.setText("");
      row.lbl_name.setText(summary);
      row.lbl_damage.setText(core::FormatPrice(total));
    }
  }
}

void Screen_ClanWarInfo::update(std::optional<double> next_turn_ms) {
  if (!wg_timer_block_.visible) return;
  lbl_timer_.setText(next_turn_ms ? core::FormatClockTimeInterval(*next_turn_ms) : "---");
}

}  // namespace lobby
