#include "lobby/screens/screen_clanwarinfo.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/screens/clan_war_slot.h"
#include "runtime/text.h"

namespace lobby {

Screen_ClanWarInfo::Screen_ClanWarInfo(Gui& gui) : Screen(gui, "asset_dlg_clanwar_info") {
  btn_action.setText(gui.language.tr("СМОТРЕТЬ", "WATCH"));
  // The slot is the same as in the list of wars, where it has more controls.
  wg_slot_.displayObject("btn_info").visible = false;
  wg_slot_.displayObject("wg_register_exclamation").visible = false;
  btn_action.x = (wg_slot_.bounds().width - btn_action.width()) / 2;
}

std::optional<std::string_view> Screen_ClanWarInfo::title() const {
  return gui.language.tr("СРАЖЕНИЕ", "CLAN WAR");
}

void Screen_ClanWarInfo::fillup(const ClanWar& clanwar, bool takes_part, bool enable_enter) {
  const core::Language& language = gui.language;
  fillupClanWarSlot(clanwar.id, wg_slot_);
  btn_action.visible = enable_enter;

  lbl_tags_[0]->setText(clanwar.clan1_tag);
  lbl_tags_[1]->setText(clanwar.clan2_tag);
  const std::span players(clanwar.players);
  const std::size_t teamSize = players.size() / 2;
  const std::string_view totalCaption = language.tr("ВСЕГО", "TOTAL");
  fillList(lists_[0], players.first(teamSize), totalCaption);
  fillList(lists_[1], players.subspan(teamSize, teamSize), totalCaption);

  const std::optional<ClanWarResults>& results = clanwar.final_results;
  wg_timer_block_.visible = !results && takes_part;
  lbl_status_.visible = results.has_value();
  if (results) {
    showResults(clanwar, *results);
  } else {
    lbl_notice_.setText(
        language.tr("ТЕКУЩИЙ ХОД: %1/%2. КАЖДЫЙ ДЛИТСЯ %3. ПОБЕЖДАЕТ КОМАНДА С НАИБОЛЬШИМ УРОНОМ.",
                    "CURRENT TURN: %1/%2. TURN DURATION: %3. THE TEAM WITH MORE DAMAGE WINS.",
                    {clanwar.turn, clanwar.total_turns,
                     runtime::trimmed(core::FormatTimeInterval(language, clanwar.turn_duration_ms))}));
  }
}

void Screen_ClanWarInfo::showResults(const ClanWar& clanwar, const ClanWarResults& results) {
  const core::Language& language = gui.language;
  const std::string& winner = results.winner == 0 ? clanwar.clan1_tag : clanwar.clan2_tag;
  lbl_status_.setText(language.tr("ПОБЕДА %1!", "%1 VICTORY!", {winner}));

  const std::string turns = language.trCount(static_cast<std::int32_t>(results.turns),
                                             {"ход", "хода", "ходов"}, {"turn", "turns", "turns"});
  // Ends with a full stop, such as "2d. 3h.", so the text below has none after it.
  const std::string duration =
      core::FormatTimeIntervalInLongForm(language, double(results.turns) * clanwar.turn_duration_ms);
  const auto damageOf = [&](std::size_t team) {
    return core::FormatIntegerWithTriplets(static_cast<std::int32_t>(results.team_damage[team]));
  };
  lbl_notice_.setText(
      runtime::toUpper(language.tr("Сражение заняло %1 и длилось %2 Урон синих: %3, красных: %4.",
                                   "The war took %1 and lasted %2 Blue damage: %3, red damage: %4.",
                                   {turns, duration, damageOf(0), damageOf(1)})));
}

// Shows the players' damage, and in the last row the team's, with this caption.
void Screen_ClanWarInfo::fillList(const List& list, std::span<const ClanWarPlayer> team,
                                  std::string_view totalCaption) {
  std::int32_t totalDamage = 0;
  for (std::size_t i = 0; i < list.size(); ++i) {
    const Row& row = list[i];
    row.symbol.visible = i <= team.size();
    if (i < team.size()) {
      totalDamage += team[i].dmg;
      row.lbl_index.setText(std::to_string(i + 1) + ".");
      row.lbl_name.setText(team[i].name);
      row.lbl_damage.setText(core::FormatPrice(team[i].dmg));
    } else if (i == team.size()) {
      row.lbl_index.setText("");
      row.lbl_name.setText(totalCaption);
      row.lbl_damage.setText(core::FormatPrice(totalDamage));
    }
  }
}

void Screen_ClanWarInfo::update(std::optional<double> next_turn_ms) {
  if (!wg_timer_block_.visible) return;
  lbl_timer_.setText(next_turn_ms ? core::FormatClockTimeInterval(*next_turn_ms) : "---");
}

}  // namespace lobby
