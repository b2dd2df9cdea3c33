#include "lobby/screens/screen_clanlog.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "core/formats.h"
#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

struct ClanLogEntryType {
  std::string_view type;  // as in the server's records
  const char* group;      // the group of controls that shows such entries
};
static constexpr ClanLogEntryType known_entry_types[] = {
    {"DEPOSIT", "wg_donate"},         {"MEMBER_JOIN", "wg_join"},       {"MEMBER_KICK", "wg_leave"},
    {"MEMBER_LEFT", "wg_leave"},      {"BUILD_COMPLETE", "wg_build"},   {"UPGRADE_COMPLETE", "wg_build"},
    {"RANK_PURCHASED", "wg_newrank"}, {"WAR_VICTORY", "wg_warvictory"}, {"WAR_DEFEAT", "wg_wardefeat"},
    {"WAR_STARTED", "wg_warstarted"}};

// Returns null for entries of unknown types.
static const char* groupOf(const Record& entry) {
  const std::string entry_type = toText(member(entry, "type"));
  for (const ClanLogEntryType& known : known_entry_types) {
    if (known.type == entry_type) return known.group;
  }
  return nullptr;
}

Screen_ClanLog::Screen_ClanLog(Gui& gui) : Screen(gui, "asset_dlg_clan_log") {
  // Entries about wars that are over have a button for watching the war.
  for (std::size_t i = 0; i < wg_rows_.size(); ++i) {
    const auto watch_war = [this, i] {
      const Record& entry = entries_->at(page_offset_ + i);
      on_entry_button_click_fn_(entry);
    };
    wg_rows_[i]->button("wg_warvictory.btn_goto").onClick(watch_war);
    wg_rows_[i]->button("wg_wardefeat.btn_goto").onClick(watch_war);
  }
}

std::optional<std::string_view> Screen_ClanLog::title() const {
  return gui.language.tr("ЖУРНАЛ КЛАНА", "CLAN LOG");
}

void Screen_ClanLog::fillup(const GameSession& session, const Record& raw_entries,
                            WatchWar on_entry_button_click_fn) {
  session_ = &session;
  on_entry_button_click_fn_ = std::move(on_entry_button_click_fn);
  Record entries = Record::array();
  for (const Record& entry : raw_entries) {
    const bool is_known = groupOf(entry) != nullptr;
    if (is_known) entries.push_back(entry);
  }
  entries_ = runtime::share(std::move(entries));
  // Creates the marks that turn the pages, and shows one of the pages.
  PageNavigationWidget::replaceIn(*this, wg_rows_.size(), entries_->size(),
                                  PageNavigationWidget::Direction::vertical,
                                  [this](std::size_t page) { showPage(page); });
}

void Screen_ClanLog::showPage(std::size_t page) {
  page_offset_ = page * wg_rows_.size();
  for (std::size_t i = 0; i < wg_rows_.size(); ++i) {
    const std::size_t index = page_offset_ + i;
    const bool has_entry = index < entries_->size();
    wg_rows_[i]->visible = has_entry;
    if (has_entry) showEntry(*wg_rows_[i], (*entries_)[index]);
  }
}

void Screen_ClanLog::showEntry(Symbol& row, const Record& entry) {
  // A row contains a group of controls for each kind of entry. Only one of them is visible.
  const std::string_view group = groupOf(entry);
  for (const ClanLogEntryType& known : known_entry_types) {
    row.displayObject(known.group).visible = known.group == group;
  }

  const double age = session_->serverTime() - runtime::toNumber(member(entry, "unixtime_ms"));
  const std::string shown_age =
      core::FormatRemainingTimeInShortForm(gui.language, std::max(age, 0.0), /*longUnits=*/true);
  row.textField("lbl_date").setText(shown_age);  // such as "3 d."

  const Clan* clan = session_->user_clan();
  const bool has_leader = clan && !clan->leader_qvuid.empty();
  const bool is_by_leader = has_leader && toText(member(entry, "qvuid")) == clan->leader_qvuid;
  row.displayObject("wg_leader_mark").visible = is_by_leader;
  showDetails(row.symbol(group), group, entry);
}

// Returns a number of the entry, such as "12 345".
static std::string amountIn(const Record& entry, const char* key) {
  const std::uint32_t amount = toUnsigned(member(entry, key));
  return core::FormatPrice(amount);
}

// Fills the visible group of controls.
void Screen_ClanLog::showDetails(Symbol& wg_group, std::string_view group, const Record& entry) {
  const core::Language& language = gui.language;
  TextField* lbl_name = wg_group.find<TextField>("lbl_name");  // null in groups about the whole clan
  if (lbl_name) lbl_name->setText(toText(member(entry, "dispname")));

  if (group == "wg_donate") {
    wg_group.textField("lbl_amount").setText(amountIn(entry, "amount"));
  } else if (group == "wg_build") {
    wg_group.textField("lbl_building").setText(buildingText(entry));
    wg_group.textField("lbl_amount").setText(amountIn(entry, "price"));
  } else if (group == "wg_newrank") {
    constexpr std::uint32_t highest_rank = MilitaryRankType::NUM_RANKS - 1;
    const std::uint32_t rank = std::min(toUnsigned(member(entry, "rank")), highest_rank);
    const std::string rank_name = runtime::capitalized(language.tr(MilitaryRankType::names[rank]));
    wg_group.textField("lbl_action")
        .setText(language.tr("ПОЛУЧАЕТ ЗВАНИЕ «%1»", "PROMOTED TO '%1'", {rank_name}));
    fillupRankIcon(wg_group.symbol("wg_rank_icon"), rank);
  } else if (group == "wg_warvictory") {
    const std::string enemy = toText(member(entry, "tag"));
    wg_group.textField("lbl_action")
        .setText(language.tr("МЫ ПОБЕДИЛИ %1 В СРАЖЕНИИ!", "WE WON THE WAR AGAINST %1", {enemy}));
    wg_group.textField("lbl_reward").setText(amountIn(entry, "treasury_reward"));
  } else if (group == "wg_wardefeat") {
    const std::string enemy = toText(member(entry, "tag"));
    wg_group.textField("lbl_action")
        .setText(language.tr("МЫ ПРОИГРАЛИ %1 В СРАЖЕНИИ", "WE LOST THE WAR AGAINST %1", {enemy}));
  } else if (group == "wg_warstarted") {
    const std::string enemy = toText(member(entry, "enemy"));
    wg_group.textField("lbl_action")
        .setText(language.tr("НАЧАЛАСЬ ВОЙНА С КЛАНОМ «%1»", "CLAN WAR AGAINST '%1' HAS STARTED", {enemy}));
  }
}

// Returns the name of a new building, and also the level of one that has been upgraded.
std::string Screen_ClanLog::buildingText(const Record& entry) const {
  const InventorySKU* building = session_->items.find(toText(member(entry, "building")));
  if (!building) return "-";
  const bool is_new = toText(member(entry, "type")) == "BUILD_COMPLETE";
  if (is_new) return building->name;
  const std::uint32_t level = toUnsigned(member(entry, "level")) + 1;  // stored from 0, shown from 1
  return gui.language.tr("%1 ур. %2", "%1 Lvl. %2", {building->name, level});
}

}  // namespace lobby
