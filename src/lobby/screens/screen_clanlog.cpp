#include "lobby/screens/screen_clanlog.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

// The types of entries, and the group of controls that shows each of them
static constexpr std::pair<std::string_view, const char*> known_entry_types[] = {
    {"DEPOSIT", "wg_donate"},         {"MEMBER_JOIN", "wg_join"},       {"MEMBER_KICK", "wg_leave"},
    {"MEMBER_LEFT", "wg_leave"},      {"BUILD_COMPLETE", "wg_build"},   {"UPGRADE_COMPLETE", "wg_build"},
    {"RANK_PURCHASED", "wg_newrank"}, {"WAR_VICTORY", "wg_warvictory"}, {"WAR_DEFEAT", "wg_wardefeat"},
    {"WAR_STARTED", "wg_warstarted"}};

// Returns null for entries of unknown types.
static const char* groupOf(const Record& entry) {
  const std::string entryType = toText(member(entry, "type"));
  for (const auto& [type, group] : known_entry_types) {
    if (type == entryType) return group;
  }
  return nullptr;
}

Screen_ClanLog::Screen_ClanLog(Gui& gui) : Screen(gui, "asset_dlg_clan_log") {
  for (std::size_t i = 0; i < wg_rows_.size(); ++i) {
    for (const char* button : {"wg_warvictory.btn_goto", "wg_wardefeat.btn_goto"}) {
      wg_rows_[i]->button(button).onClick(
          [this, i] { on_entry_button_click_fn_(entries_->at(page_offset_ + i)); });
    }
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
  const auto isKnown = [](const Record& entry) { return groupOf(entry) != nullptr; };
  std::ranges::copy_if(raw_entries, std::back_inserter(entries), isKnown);
  entries_ = runtime::share(std::move(entries));
  PageNavigationWidget::replaceIn(*this, wg_rows_.size(), entries_->size(),
                                  PageNavigationWidget::Direction::vertical,
                                  [this](std::size_t page) { showPage(page); });
}

void Screen_ClanLog::showPage(std::size_t page) {
  page_offset_ = page * wg_rows_.size();
  for (std::size_t i = 0; i < wg_rows_.size(); ++i) {
    const std::size_t index = page_offset_ + i;
    const bool hasEntry = index < entries_->size();
    wg_rows_[i]->visible = hasEntry;
    if (hasEntry) showEntry(*wg_rows_[i], (*entries_)[index]);
  }
}

void Screen_ClanLog::showEntry(Symbol& row, const Record& entry) {
  const core::Language& language = gui.language;
  // A row contains a group of controls for each kind of entry. Only one of them is visible.
  const std::string group = groupOf(entry);
  for (const auto& [type, anyGroup] : known_entry_types) {
    row.displayObject(anyGroup).visible = anyGroup == group;
  }

  const double age = session_->serverTime() - runtime::toNumber(member(entry, "unixtime_ms"));
  row.textField("lbl_date").setText(core::FormatRemainingTimeInShortForm(language, std::max(age, 0.0), true));
  const Clan* clan = session_->user_clan();
  const bool isByLeader =
      clan && !clan->leader_qvuid.empty() && toText(member(entry, "qvuid")) == clan->leader_qvuid;
  row.displayObject("wg_leader_mark").visible = isByLeader;

  const auto write = [&](const char* field, std::string_view text) {
    row.textField(group + "." + field).setText(text);
  };
  const auto price = [&](const char* key) { return core::FormatPrice(toUnsigned(member(entry, key))); };
  const bool showsName = row.find(group + ".lbl_name");
  if (showsName) write("lbl_name", toText(member(entry, "dispname")));
  if (group == "wg_donate") {
    write("lbl_amount", price("amount"));
  } else if (group == "wg_build") {
    write("lbl_building", buildingText(entry));
    write("lbl_amount", price("price"));
  } else if (group == "wg_newrank") {
    const std::uint32_t rank = std::min(toUnsigned(member(entry, "rank")), MilitaryRankType::NUM_RANKS - 1);
    write("lbl_action", language.tr("ПОЛУЧАЕТ ЗВАНИЕ «%1»", "PROMOTED TO '%1'",
                                    {runtime::capitalized(language.tr(MilitaryRankType::names[rank]))}));
    fillupRankIcon(row.symbol(group + ".wg_rank_icon"), rank);
  } else if (group == "wg_warvictory") {
    write("lbl_action", language.tr("МЫ ПОБЕДИЛИ %1 В СРАЖЕНИИ!", "WE WON THE WAR AGAINST %1",
                                    {toText(member(entry, "tag"))}));
    write("lbl_reward", price("treasury_reward"));
  } else if (group == "wg_wardefeat") {
    write("lbl_action", language.tr("МЫ ПРОИГРАЛИ %1 В СРАЖЕНИИ", "WE LOST THE WAR AGAINST %1",
                                    {toText(member(entry, "tag"))}));
  } else if (group == "wg_warstarted") {
    write("lbl_action", language.tr("НАЧАЛАСЬ ВОЙНА С КЛАНОМ «%1»", "CLAN WAR AGAINST '%1' HAS STARTED",
                                    {toText(member(entry, "enemy"))}));
  }
}

// Returns the name of a new building, and also the level of one that has been upgraded.
std::string Screen_ClanLog::buildingText(const Record& entry) const {
  const InventorySKU* building = session_->items.find(toText(member(entry, "building")));
  if (!building) return "-";
  const bool isNew = toText(member(entry, "type")) == "BUILD_COMPLETE";
  if (isNew) return building->name;
  const std::uint32_t level = toUnsigned(member(entry, "level")) + 1;  // stored from 0, shown from 1
  return gui.language.tr("%1 ур. %2", "%1 Lvl. %2", {building->name, level});
}

}  // namespace lobby
