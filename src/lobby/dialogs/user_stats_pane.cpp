#include "lobby/dialogs/user_stats_pane.h"

#include <cstdio>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/data/clan.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

Widget_UserStatsPane::Widget_UserStatsPane(Symbol& pane)
    : lbl_title_(pane.child("lbl_title")),
      lines_(pane.children("wg_row")),
      btn_prev_(pane.child("btn_statpage_prev")),
      btn_next_(pane.child("btn_statpage_next")) {
  btn_prev_.onClick([this] { showPage(page_ - 1); });
  btn_next_.onClick([this] { showPage(page_ + 1); });
}

void Widget_UserStatsPane::setContent(std::vector<Page> content) {
  content_ = std::move(content);
  const bool isVisible = lbl_title_.stage();
  const std::size_t last_page = content_.size() - 1;
  showPage(isVisible ? std::min(page_, last_page) : 0);
}

void Widget_UserStatsPane::showPage(std::size_t index) {
  page_ = index;
  const Page& page = content_.at(index);
  lbl_title_.setText(page.title);
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const Line& line = lines_[i];
    line.row.visible = i < page.rows.size();
    if (!line.row.visible) continue;
    const Row& row = page.rows[i];
    line.lbl_name.setText(row.name + ":");
    line.lbl_value.setText(row.value);
    line.lbl_name.setColor(row.color);
    line.lbl_value.setColor(row.color);
  }
  btn_prev_.setEnabled(index > 0);
  btn_next_.setEnabled(index + 1 < content_.size());
}

// The player's best unit of each element among those that the league admits; null if there is none
static std::array<const InventoryCard*, CardElementType::MAX_ELEMENTS> bestUnits(const User& player,
                                                                                 const GameSession& session) {
  std::array<const InventoryCard*, CardElementType::MAX_ELEMENTS> best{};
  for (const std::string& id : session.items.unit_cards) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(player.inventoryCard(id));
    const bool isAdmitted = card && card->sku().tier <= player.league() + 1;
    if (!isAdmitted) continue;
    const InventoryCard*& best_of_element = best.at(card->sku().element_type);
    const double value_to_beat = best_of_element ? best_of_element->rankValue() : 0;
    if (card->rankValue() > value_to_beat) best_of_element = card;
  }
  return best;
}

// The percentage of victories; "-" if there were no battles
static std::string victoryRatio(double victories, double battles) {
  if (!(battles > 0)) return "-";
  char text[16];
  std::snprintf(text, sizeof text, "%.1f%%", 100 * victories / battles);
  return text;
}

void fillupStatsPage(Widget_UserStatsPane& pane, User& player, const GameSession& session) {
  using core::FormatPrice;
  using Row = Widget_UserStatsPane::Row;
  constexpr runtime::Rgb raised = 0x7FE36A;    // the colour of values that are increased by a bonus
  constexpr runtime::Rgb standing = 0xFF7A66;  // the colour of rating, MMR and league
  const core::Language& language = session.language;
  const auto row = [&](std::string_view ru, std::string_view en, std::string value,
                       runtime::Rgb color = Widget_UserStatsPane::plain) {
    return Row{std::string(language.tr(ru, en)), std::move(value), color};
  };
  const auto number = [](auto value) { return FormatPrice(static_cast<std::uint32_t>(value)); };
  const PlayerStats& stats = player.stats;

  const std::uint32_t league = std::min<std::uint32_t>(player.league(), LeagueType::TOP_LEAGUE);
  const std::uint32_t hp = session.login->duel_hp_tab[league];
  const bool hasBonus = player.hasBonusHP();
  std::vector<Widget_UserStatsPane::Page> pages;
  pages.push_back({language.tr("Статистика PvP", "PvP statistics"),
                   {row("ОЧКИ ЗДОРОВЬЯ", "HEALTH", hasBonus ? number(hp + 1) + " (+1)" : number(hp),
                        hasBonus ? raised : Widget_UserStatsPane::plain),
                    row("РЕЙТИНГ", "RATING", FormatPrice(player.rating()), standing),
                    row("MMR", "MMR", FormatPrice(player.MMR()), standing),
                    row("ДУЭЛИ", "DUELS PLAYED", number(stats.duels_played)),
                    row("ПОБЕДЫ", "VICTORIES", number(stats.duel_victories)),
                    row("ДОЛЯ ПОБЕД", "WIN RATIO", victoryRatio(stats.duel_victories, stats.duels_played)),
                    row("ЛИГА", "LEAGUE", std::string(language.tr(LeagueType::names[league])), standing)}});
  pages.push_back({language.tr("Статистика PvE", "PvE statistics"),
                   {row("РЕЙДЫ", "RAIDS", number(stats.raids_made)),
                    row("ПОРТАЛОВ ПРОЙДЕНО", "PORTALS COMPLETED", number(stats.portals_completed)),
                    row("КВЕСТОВ СДЕЛАНО", "QUESTS DONE", number(stats.quests_done)),
                    row("БУСТЕРОВ ОТКРЫТО", "BOOSTERS OPENED", number(stats.boosters_got)),
                    row("БОССОВ УБИТО", "BOSSES KILLED", number(stats.boss_kills + stats.resboss_kills)),
                    row("ПОПЫТОК АПГРЕЙДА", "UPGRADE ATTEMPTS", number(stats.card_upgrade_attempts)),
                    row("ЛАРЦОВ СОБРАНО", "TROPHY CHESTS", number(stats.trophies_got))}});

  Widget_UserStatsPane::Page units{language.tr("Лучшие бойцы", "Best units"), {}};
  const auto best = bestUnits(player, session);
  for (std::uint32_t element = 0; element < best.size(); ++element) {
    const InventoryCard* card = best[element];
    const std::string name(card ? std::string_view(card->sku().name)
                                : language.tr(CardElementType::names[element]));
    units.rows.push_back({runtime::toUpper(name),
                          card ? language.tr("ур. %1", "Lvl. %1", {card->level + 1}) : "-",
                          CardElementType::hex_colors[element]});
  }
  const auto [unit_power, spell_power, weapon_power] = player.evalClanWarPowers();
  units.rows.push_back(row("МОЩЬ БОЙЦОВ", "UNIT POWER", number(unit_power)));
  units.rows.push_back(row("МОЩЬ ЗАКЛЯТИЙ", "SPELL POWER", number(spell_power)));
  units.rows.push_back(row("МОЩЬ ОРУЖИЯ", "WEAPON POWER", number(weapon_power)));
  pages.push_back(std::move(units));

  const double now = session.serverTime();
  const auto registered = player.registrationDate(), login = player.lastLoginTimeMS();
  pages.push_back(
      {language.tr("За время игры", "Since joining"),
       {row("В ИГРЕ УЖЕ", "PLAYING FOR",
            registered ? core::FormatRemainingTimeInShortFormCeil(language, now - *registered) : "-"),
        row("ПОСЛЕДНИЙ ВХОД", "LAST LOGIN",
            login && now >= *login ? core::FormatRemainingTimeInShortForm(language, now - *login) : "-"),
        row("ВОСКРЕШЕНИЯ", "REVIVALS", number(stats.ressurections)),
        row("КАРТ СКЛЕЕНО", "CARDS FUSED", number(stats.cards_fused)),
        row("СПЕЦУМЕНИЯ КАРТ", "SKILLS UNLOCKED", number(stats.unit_skills_unlocked)),
        row("КАТАЛИЗАТОРЫ", "CATALYSTS EARNED", number(stats.catalysts_earned)),
        row("ПОЛУЧЕНО ЧЕСТИ", "HONOR EARNED", number(stats.honor_earned))}});
  pane.setContent(std::move(pages));
}

void fillupClanStatsPage(Widget_UserStatsPane& pane, const Clan& clan, const core::Language& language) {
  const ClanStats stats = clan.clan_stats.value_or(ClanStats());
  Widget_UserStatsPane::Page page{language.tr("Общие данные", "General"), {}};
  const std::pair<core::Text, std::string> rows[] = {
      {{"Очки клана", "Clan points"}, core::FormatPrice(clan.points)},
      {{"Участники", "Members"}, std::to_string(clan.members_count)},
      {{"Уровень Цитадели", "Citadel level"}, std::to_string(stats.citadel + 1)},
      {{"Всего войн", "Total wars"}, std::to_string(stats.clanwars)},
      {{"Выиграно войн", "Wars won"}, std::to_string(stats.clanwars_victories)},
      {{"Доля побед", "Win ratio"}, victoryRatio(stats.clanwars_victories, stats.clanwars)},
      {{"Казна", "Treasury"}, core::FormatAndFitValue(clan.softcurrency, 6, core::is_price)}};
  for (const auto& [name, value] : rows) page.rows.push_back({std::string(language.tr(name)), value});
  pane.setContent({std::move(page)});
}

}  // namespace lobby
