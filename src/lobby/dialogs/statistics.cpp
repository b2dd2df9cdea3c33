#include "lobby/dialogs/statistics.h"

#include <cstdio>

#include "core/durations.h"
#include "core/formats.h"
#include "lobby/data/clan.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using StatsPage = Widget_UserStatsPane::Page;
using StatsRow = Widget_UserStatsPane::Row;

static constexpr runtime::Rgb standing_color = 0xFF7A66;  // for rating, MMR and league

static StatsRow statsRow(const core::Language& language, const core::Text& name, std::string value,
                         runtime::Rgb color = Widget_UserStatsPane::plain) {
  return {std::string(language.tr(name)), std::move(value), color};
}
static StatsRow statsRow(const core::Language& language, const core::Text& name, std::uint32_t number) {
  return statsRow(language, name, core::FormatPrice(number));  // such as "12 345"
}

// Returns the percentage of victories, such as "52.3%", or "-" if there were no battles.
static std::string victoryRatio(double victories, double battles) {
  const bool has_fought = battles > 0;
  if (!has_fought) return "-";
  const double percent = 100 * victories / battles;
  char text[16];
  std::snprintf(text, sizeof text, "%.1f%%", percent);
  return text;
}

// Shows the health that the player has in the next duel.
static StatsRow healthRow(const User& player, const GameSession& session) {
  const std::uint32_t league = std::min<std::uint32_t>(player.league(), LeagueType::TOP_LEAGUE);
  const std::uint32_t health = session.login->duel_hp_tab[league];
  const core::Text name("ОЧКИ ЗДОРОВЬЯ", "HEALTH");
  if (!player.hasBonusHP()) return statsRow(session.language, name, health);

  constexpr runtime::Rgb green = 0x7FE36A;
  const std::string health_with_bonus = core::FormatPrice(health + 1) + " (+1)";
  return statsRow(session.language, name, health_with_bonus, green);
}

static StatsPage duelsPage(const User& player, const GameSession& session) {
  const core::Language& language = session.language;
  const PlayerStats& stats = player.stats;
  const std::string rating = core::FormatPrice(player.rating());
  const std::string mmr = core::FormatPrice(player.MMR());
  const std::string win_ratio = victoryRatio(stats.duel_victories, stats.duels_played);
  const std::uint32_t league = std::min<std::uint32_t>(player.league(), LeagueType::TOP_LEAGUE);
  const std::string league_name(language.tr(LeagueType::names[league]));
  return {language.tr("Статистика PvP", "PvP statistics"),
          {healthRow(player, session), statsRow(language, {"РЕЙТИНГ", "RATING"}, rating, standing_color),
           statsRow(language, {"MMR", "MMR"}, mmr, standing_color),
           statsRow(language, {"ДУЭЛИ", "DUELS PLAYED"}, stats.duels_played),
           statsRow(language, {"ПОБЕДЫ", "VICTORIES"}, stats.duel_victories),
           statsRow(language, {"ДОЛЯ ПОБЕД", "WIN RATIO"}, win_ratio),
           statsRow(language, {"ЛИГА", "LEAGUE"}, league_name, standing_color)}};
}

// What the player has done outside duels
static StatsPage adventuresPage(const PlayerStats& stats, const core::Language& language) {
  const std::uint32_t boss_kills = stats.boss_kills + stats.resboss_kills;  // with those of revived bosses
  return {language.tr("Статистика PvE", "PvE statistics"),
          {statsRow(language, {"РЕЙДЫ", "RAIDS"}, stats.raids_made),
           statsRow(language, {"ПОРТАЛОВ ПРОЙДЕНО", "PORTALS COMPLETED"}, stats.portals_completed),
           statsRow(language, {"КВЕСТОВ СДЕЛАНО", "QUESTS DONE"}, stats.quests_done),
           statsRow(language, {"БУСТЕРОВ ОТКРЫТО", "BOOSTERS OPENED"}, stats.boosters_got),
           statsRow(language, {"БОССОВ УБИТО", "BOSSES KILLED"}, boss_kills),
           statsRow(language, {"ПОПЫТОК АПГРЕЙДА", "UPGRADE ATTEMPTS"}, stats.card_upgrade_attempts),
           statsRow(language, {"ЛАРЦОВ СОБРАНО", "TROPHY CHESTS"}, stats.trophies_got)}};
}

// Returns the player's best unit of each element. It is null if the player has none that the league admits.
static std::array<const InventoryCard*, CardElementType::MAX_ELEMENTS> bestUnits(const User& player,
                                                                                 const GameSession& session) {
  std::array<const InventoryCard*, CardElementType::MAX_ELEMENTS> best{};
  const std::uint32_t highest_tier = highestTierIn(player.league());
  for (const std::string& id : session.items.unit_cards) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(player.inventoryCard(id));
    const bool is_admitted = card && card->sku().tier <= highest_tier;
    if (!is_admitted) continue;

    const std::uint32_t element = card->sku().element_type;
    const InventoryCard* best_so_far = best.at(element);
    const double value_to_beat = best_so_far ? best_so_far->rankValue() : 0;
    if (card->rankValue() > value_to_beat) best[element] = card;
  }
  return best;
}

// Shows the player's best unit of each element, and how strong the player's cards are in clan wars.
static StatsPage unitsPage(const User& player, const GameSession& session) {
  const core::Language& language = session.language;
  StatsPage page{language.tr("Лучшие бойцы", "Best units"), {}};
  const auto best = bestUnits(player, session);
  for (std::uint32_t element = 0; element < best.size(); ++element) {
    std::string name(language.tr(CardElementType::names[element]));  // the element's, if there is no unit
    std::string level = "-";
    if (const InventoryCard* card = best[element]) {
      name = card->sku().name;
      level = language.tr("ур. %1", "Lvl. %1", {card->level() + 1});  // texts count levels from 1
    }
    page.rows.push_back({runtime::toUpper(name), level, CardElementType::hex_colors[element]});
  }

  const auto [unit_power, spell_power, weapon_power] = player.evalClanWarPowers();
  page.rows.push_back(statsRow(language, {"МОЩЬ БОЙЦОВ", "UNIT POWER"}, unit_power));
  page.rows.push_back(statsRow(language, {"МОЩЬ ЗАКЛЯТИЙ", "SPELL POWER"}, spell_power));
  page.rows.push_back(statsRow(language, {"МОЩЬ ОРУЖИЯ", "WEAPON POWER"}, weapon_power));
  return page;
}

// What has happened since the player's registration
static StatsPage historyPage(const User& player, const GameSession& session) {
  const core::Language& language = session.language;
  const double now = session.serverTime();  // milliseconds, like the other times
  std::string membership = "-";             // such as "300D"
  if (const std::optional<double> registration = player.registrationDate()) {
    membership = core::FormatRemainingTimeInShortFormCeil(language, now - *registration);
  }
  std::string absence = "-";  // such as "3H"
  const std::optional<double> last_login = player.lastLoginTimeMS();
  if (last_login && now >= *last_login) {
    absence = core::FormatRemainingTimeInShortForm(language, now - *last_login);
  }

  const PlayerStats& stats = player.stats;
  return {language.tr("За время игры", "Since joining"),
          {statsRow(language, {"В ИГРЕ УЖЕ", "PLAYING FOR"}, membership),
           statsRow(language, {"ПОСЛЕДНИЙ ВХОД", "LAST LOGIN"}, absence),
           statsRow(language, {"ВОСКРЕШЕНИЯ", "REVIVALS"}, stats.ressurections),
           statsRow(language, {"КАРТ СКЛЕЕНО", "CARDS FUSED"}, stats.cards_fused),
           statsRow(language, {"СПЕЦУМЕНИЯ КАРТ", "SKILLS UNLOCKED"}, stats.unit_skills_unlocked),
           statsRow(language, {"КАТАЛИЗАТОРЫ", "CATALYSTS EARNED"}, stats.catalysts_earned),
           statsRow(language, {"ПОЛУЧЕНО ЧЕСТИ", "HONOR EARNED"}, stats.honor_earned)}};
}

void fillupStatsPage(Widget_UserStatsPane& pane, User& player, const GameSession& session) {
  pane.setContent({duelsPage(player, session), adventuresPage(player.stats, session.language),
                   unitsPage(player, session), historyPage(player, session)});
}

void fillupClanStatsPage(Widget_UserStatsPane& pane, const Clan& clan, const core::Language& language) {
  const ClanStats stats = clan.clan_stats.value_or(ClanStats());  // all 0 if only a brief record is known
  const std::string citadel_level = std::to_string(stats.citadel + 1);  // texts count levels from 1
  const std::string win_ratio = victoryRatio(stats.clanwars_victories, stats.clanwars);
  const std::string treasury = core::FormatAndFitValue(clan.softcurrency, /*max_chars=*/6, core::is_price);
  const StatsPage page{
      language.tr("Общие данные", "General"),
      {statsRow(language, {"Очки клана", "Clan points"}, clan.points),
       statsRow(language, {"Участники", "Members"}, std::to_string(clan.members_count)),
       statsRow(language, {"Уровень Цитадели", "Citadel level"}, citadel_level),
       statsRow(language, {"Всего войн", "Total wars"}, std::to_string(stats.clanwars)),
       statsRow(language, {"Выиграно войн", "Wars won"}, std::to_string(stats.clanwars_victories)),
       statsRow(language, {"Доля побед", "Win ratio"}, win_ratio),
       statsRow(language, {"Казна", "Treasury"}, treasury)}};
  pane.setContent({page});
}

}  // namespace lobby
