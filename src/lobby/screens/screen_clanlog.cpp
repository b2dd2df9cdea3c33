/*
 * Shows the clan's log, page by page, with a layout that depends on the type of each entry. A
 * table links each type to a group of controls in the row and to the function that fills it.
 * `fillup` keeps only the entries whose type is in the table, and the page navigation then calls
 * `showPage`, which passes the entries of one page to `showEntry`. The rows are reused for every
 * page, so both drawing and clicks find their entry by adding the row number to `page_offset_`.
 */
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

// What the entries show. A row of the log contains a group of controls for each kind of entry.

// Returns a number of the entry, such as "12 345".
static std::string amountIn(const Record& entry, const char* key) {
  const std::uint32_t amount = toUnsigned(member(entry, key));
  return core::FormatPrice(amount);
}

// Serves as the whole display for joining and leaving, and as the first step for the other entries
// about a member. The session is unused, but the parameter is needed to fit
// `ClanLogEntryType::fill`.
static void showMember(Symbol& group, const Record& entry, const GameSession& /*session*/) {
  group.textField("lbl_name").setText(toText(member(entry, "dispname")));
}

static void showDonation(Symbol& group, const Record& entry, const GameSession& session) {
  showMember(group, entry, session);
  group.textField("lbl_amount").setText(amountIn(entry, "amount"));
}

static void showBuilding(Symbol& group, const Record& entry, const GameSession& session) {
  showMember(group, entry, session);
  const InventorySKU* building = session.items.find(toText(member(entry, "building")));
  // An id that isn't among the session's items shows a dash, while the member and the price still
  // appear.
  group.textField("lbl_building").setText(building ? building->name : "-");
  group.textField("lbl_amount").setText(amountIn(entry, "price"));
}

// Also shows the level that the building has reached.
static void showUpgradedBuilding(Symbol& group, const Record& entry, const GameSession& session) {
  // Fills in the name, the price and the plain building name. The last of these is replaced below
  // by the name with its level, so a stored level of 2 reads "Lvl. 3". For an unknown building the
  // dash stays.
  showBuilding(group, entry, session);
  const InventorySKU* building = session.items.find(toText(member(entry, "building")));
  if (!building) return;
  const std::uint32_t level = toUnsigned(member(entry, "level")) + 1;  // stored from 0, shown from 1
  group.textField("lbl_building")
      .setText(group.gui.language.tr("%1 ур. %2", "%1 Lvl. %2", {building->name, level}));
}

static void showNewRank(Symbol& group, const Record& entry, const GameSession& session) {
  showMember(group, entry, session);
  const core::Language& language = group.gui.language;
  constexpr std::uint32_t highest_rank = MilitaryRankType::NUM_RANKS - 1;
  // The rank is an index into the names, so a number above the highest rank is lowered to it
  // instead of reading past the end.
  const std::uint32_t rank = std::min(toUnsigned(member(entry, "rank")), highest_rank);
  const std::string rank_name = runtime::capitalized(language.tr(MilitaryRankType::names[rank]));
  group.textField("lbl_action").setText(language.tr("ПОЛУЧАЕТ ЗВАНИЕ «%1»", "PROMOTED TO '%1'", {rank_name}));
  fillupRankIcon(group.symbol("wg_rank_icon"), rank);
}

static void showWarStart(Symbol& group, const Record& entry, const GameSession& /*session*/) {
  // The start of a war names the other clan under "enemy", but its outcome names it under "tag".
  const std::string enemy = toText(member(entry, "enemy"));
  group.textField("lbl_action")
      .setText(group.gui.language.tr("НАЧАЛАСЬ ВОЙНА С КЛАНОМ «%1»", "CLAN WAR AGAINST '%1' HAS STARTED",
                                     {enemy}));
}

static void showVictory(Symbol& group, const Record& entry, const GameSession& /*session*/) {
  const std::string enemy = toText(member(entry, "tag"));
  group.textField("lbl_action")
      .setText(group.gui.language.tr("МЫ ПОБЕДИЛИ %1 В СРАЖЕНИИ!", "WE WON THE WAR AGAINST %1", {enemy}));
  group.textField("lbl_reward").setText(amountIn(entry, "treasury_reward"));
}

static void showDefeat(Symbol& group, const Record& entry, const GameSession& /*session*/) {
  const std::string enemy = toText(member(entry, "tag"));
  group.textField("lbl_action")
      .setText(group.gui.language.tr("МЫ ПРОИГРАЛИ %1 В СРАЖЕНИИ", "WE LOST THE WAR AGAINST %1", {enemy}));
}

// One kind of entry. Types may share a group, as leaving and being kicked do, and may still fill
// it differently, as building and upgrading do.
struct ClanLogEntryType {
  std::string_view type;   // as in the server's records
  std::string_view group;  // the controls that show such entries
  void (*fill)(Symbol& group, const Record& entry, const GameSession& session);
};
// A new type needs only a line here, provided that its group exists in every row, since
// `showEntry` sets the visibility of all the groups.
static constexpr ClanLogEntryType known_entry_types[] = {
    {"DEPOSIT", "wg_donate", showDonation},        {"MEMBER_JOIN", "wg_join", showMember},
    {"MEMBER_KICK", "wg_leave", showMember},       {"MEMBER_LEFT", "wg_leave", showMember},
    {"BUILD_COMPLETE", "wg_build", showBuilding},  {"UPGRADE_COMPLETE", "wg_build", showUpgradedBuilding},
    {"RANK_PURCHASED", "wg_newrank", showNewRank}, {"WAR_STARTED", "wg_warstarted", showWarStart},
    {"WAR_VICTORY", "wg_warvictory", showVictory}, {"WAR_DEFEAT", "wg_wardefeat", showDefeat}};

// Returns null for entries of unknown types.
static const ClanLogEntryType* typeOf(const Record& entry) {
  const std::string name = toText(member(entry, "type"));
  // The search yields the end of the table if nothing matches, which becomes null for the callers.
  // Otherwise the pointer stays valid, since the table is static.
  const auto* found = std::ranges::find(known_entry_types, name, &ClanLogEntryType::type);
  return found == std::end(known_entry_types) ? nullptr : found;
}

// The screen

Screen_ClanLog::Screen_ClanLog(Gui& gui) : Screen(gui, "asset_dlg_clan_log") {
  // Entries about wars that are over have a button for watching the war.
  for (std::size_t i = 0; i < wg_rows_.size(); ++i) {
    const auto watch_war = [this, i] {
      // The handler outlives the page it was made on, so it reads the offset when clicked: at
      // offset 14, row 3 stands for entry 17.
      const Record& entry = entries_->at(page_offset_ + i);
      on_entry_button_click_fn_(entry);
    };
    // Both buttons can share the handler, because a row shows the group of only one type at a
    // time.
    wg_rows_[i]->button("wg_warvictory.btn_goto").onClick(watch_war);
    wg_rows_[i]->button("wg_wardefeat.btn_goto").onClick(watch_war);
  }
}

std::optional<std::string_view> Screen_ClanLog::title() const {
  return gui.language.tr("ЖУРНАЛ КЛАНА", "CLAN LOG");
}

void Screen_ClanLog::fillup(const GameSession& session, const Record& raw_entries,
                            WatchWar on_entry_button_click_fn) {
  // Kept beyond this call, since turning a page later reads the items, the server time and the
  // clan from it.
  session_ = &session;
  on_entry_button_click_fn_ = std::move(on_entry_button_click_fn);
  Record entries = Record::array();
  for (const Record& entry : raw_entries) {
    // Dropped before paging, so that unknown entries leave no blank rows and don't count towards
    // the pages.
    const bool is_known = typeOf(entry) != nullptr;
    if (is_known) entries.push_back(entry);
  }
  // Must be set before the navigation is created, since showing a page reads it.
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
  // Never null here, since `fillup` has kept only entries of known types.
  const ClanLogEntryType& type = *typeOf(entry);
  for (const ClanLogEntryType& known : known_entry_types) {
    // Compares the groups, not the types. Otherwise, for a MEMBER_KICK entry, the later table line
    // for MEMBER_LEFT would hide "wg_leave" again.
    row.displayObject(known.group).visible = known.group == type.group;
  }
  type.fill(row.symbol(type.group), entry, *session_);

  // Negative if the entry is stamped later than the session's server time; it is then shown as an
  // age of 0.
  const double age = session_->serverTime() - runtime::toNumber(member(entry, "unixtime_ms"));
  const std::string shown_age =
      core::FormatRemainingTimeInShortForm(gui.language, std::max(age, 0.0), /*longUnits=*/true);
  row.textField("lbl_date").setText(shown_age);  // such as "3 d."

  const Clan* clan = session_->user_clan();
  // Without a known leader no entry is marked; an empty id in an entry would otherwise equal the
  // empty id of the leader.
  const bool has_leader = clan && !clan->leader_qvuid.empty();
  // Compares with the leader at the time of drawing, so older entries of a former leader lose the
  // mark.
  const bool is_by_leader = has_leader && toText(member(entry, "qvuid")) == clan->leader_qvuid;
  row.displayObject("wg_leader_mark").visible = is_by_leader;
}

}  // namespace lobby
