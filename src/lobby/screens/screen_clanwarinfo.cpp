/*
 * Shows both teams of a clan war with their damage, and either the current turn or the final
 * result. `fillup` fills the whole screen and chooses between the two by whether the war has final
 * results. It also sets the visibility of the timer, which `update` uses as its only sign that
 * there is a time to show. The end of a war therefore appears only with another `fillup`.
 */
#include "lobby/screens/screen_clanwarinfo.h"

#include "core/durations.h"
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
  btn_action.x = (wg_slot_.bounds().width - btn_action.width()) / 2;  // centred
}

std::optional<std::string_view> Screen_ClanWarInfo::title() const {
  return gui.language.tr("СРАЖЕНИЕ", "CLAN WAR");
}

void Screen_ClanWarInfo::fillup(const ClanWar& clanwar, bool takes_part, bool enable_enter) {
  fillupClanWarSlot(clanwar.id, wg_slot_);
  btn_action.visible = enable_enter;

  lbl_tags_[0]->setText(clanwar.clan1_tag);
  lbl_tags_[1]->setText(clanwar.clan2_tag);
  const std::span players(clanwar.players);  // both teams, the first one first
  // Both teams must be equally large: of 10 players, 0 to 4 form the first team and 5 to 9 the
  // second. With an odd number, the last player would be in neither list.
  const std::size_t team_size = players.size() / 2;
  const auto first_team = players.first(team_size);
  const auto second_team = players.subspan(/*offset=*/team_size, /*count=*/team_size);
  const std::string_view total_caption = gui.language.tr("ВСЕГО", "TOTAL");
  fillList(lists_[0], first_team, total_caption);
  fillList(lists_[1], second_team, total_caption);

  const std::optional<ClanWarResults>& results = clanwar.final_results;  // not set while the war lasts
  wg_timer_block_.visible = !results && takes_part;
  lbl_status_.visible = results.has_value();
  if (results) {
    // Both branches write to the same notice label, so exactly one of them may run.
    showResults(clanwar, *results);
  } else {
    showCurrentTurn(clanwar);
  }
}

void Screen_ClanWarInfo::showCurrentTurn(const ClanWar& clanwar) {
  const std::string interval = core::FormatTimeInterval(gui.language, clanwar.turn_duration_ms);
  // This is only a view, so the formatted text stays in a variable of its own until the notice is
  // built.
  const std::string_view duration = runtime::trimmed(interval);  // such as "1H 30M"
  lbl_notice_.setText(
      gui.language.tr("ТЕКУЩИЙ ХОД: %1/%2. КАЖДЫЙ ДЛИТСЯ %3. ПОБЕЖДАЕТ КОМАНДА С НАИБОЛЬШИМ УРОНОМ.",
                      "CURRENT TURN: %1/%2. TURN DURATION: %3. THE TEAM WITH MORE DAMAGE WINS.",
                      {clanwar.turn, clanwar.total_turns, duration}));
}

// Shows which clan has won, how long the war took, and the damage of both teams.
void Screen_ClanWarInfo::showResults(const ClanWar& clanwar, const ClanWarResults& results) {
  const core::Language& language = gui.language;
  // Any winner other than 0 counts as the second clan.
  const bool has_first_clan_won = results.winner == 0;
  const std::string& winner = has_first_clan_won ? clanwar.clan1_tag : clanwar.clan2_tag;
  lbl_status_.setText(language.tr("ПОБЕДА %1!", "%1 VICTORY!", {winner}));

  // Russian needs three forms, as in 1 ход, 2 хода, 5 ходов. English repeats its plural to fill
  // the third place.
  const std::string turns = language.trCount(static_cast<std::int32_t>(results.turns),
                                             {"ход", "хода", "ходов"}, {"turn", "turns", "turns"});
  // Converted before multiplying, since a long war could overflow 32 bits: 30 turns of 172,800,000
  // ms make 5,184,000,000 ms.
  const double milliseconds = double(results.turns) * clanwar.turn_duration_ms;
  const std::string duration =  // such as "2d. 3h.", which also ends the sentence
      core::FormatTimeIntervalInLongForm(language, milliseconds);
  const auto damage_of = [&](std::size_t team) {
    const auto damage = static_cast<std::int32_t>(results.team_damage[team]);
    return core::FormatIntegerWithTriplets(damage);
  };
  const std::string text = language.tr("Сражение заняло %1 и длилось %2 Урон синих: %3, красных: %4.",
                                       "The war took %1 and lasted %2 Blue damage: %3, red damage: %4.",
                                       {turns, duration, damage_of(0), damage_of(1)});
  // Converted last, so that the inserted turns and duration become upper case too.
  lbl_notice_.setText(runtime::toUpper(text));
}

// Shows the players' damage, and in the last row the team's, with this caption.
void Screen_ClanWarInfo::fillList(const List& list, std::span<const ClanWarPlayer> team,
                                  std::string_view total_caption) {
  std::int32_t total_damage = 0;
  // With five players, rows 0 to 4 show them, row 5 the total, and row 6 is hidden. The total is
  // complete when its row is reached, because the players' rows come first. A team of seven would
  // leave no row for the total.
  for (std::size_t i = 0; i < list.size(); ++i) {
    const Row& row = list[i];
    const bool has_player = i < team.size();
    const bool shows_total = i == team.size();
    row.symbol.visible = has_player || shows_total;
    if (has_player) {
      const ClanWarPlayer& player = team[i];
      total_damage += player.dmg;
      row.lbl_index.setText(std::to_string(i + 1) + ".");
      row.lbl_name.setText(player.name);
      row.lbl_damage.setText(core::FormatPrice(player.dmg));
    } else if (shows_total) {
      // The row may still hold a player's number from an earlier, larger team.
      row.lbl_index.setText("");
      row.lbl_name.setText(total_caption);
      row.lbl_damage.setText(core::FormatPrice(total_damage));
    }
  }
}

void Screen_ClanWarInfo::update(std::optional<double> next_turn_ms) {
  if (!wg_timer_block_.visible) return;  // the war is over, or the player doesn't take part
  lbl_timer_.setText(next_turn_ms ? core::FormatClockTimeInterval(*next_turn_ms) : "---");
}

}  // namespace lobby
