#include "lobby/screens/screen_ranking.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/rules/enums.h"
#include "platform/login_platform.h"
#include "platform/static_config.h"
#include "runtime/image.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

Screen_Ranking::Screen_Ranking(Gui& gui) : Screen(gui, "asset_dlg_globalrating") {
  for (Symbol* column : wg_columns_) {
    const std::array<Row, 8> rows = column->children("wg_row");
    for (const Row& row : rows) {
      const std::size_t rowIndex = wg_entries_.size();  // counted across all columns
      row.symbol.setClickable(true);
      row.symbol.onClick([this, rowIndex] {
        const ScoreTableEntry& entry = bound_table_data_.at(page_offset_ + rowIndex);
        on_entry_click_fn_(entry.qvuid);
      });
      wg_entries_.push_back(row);
    }
  }
  wg_top_hilight_.setUnaffectedByInteractions(true);
}

std::optional<std::string_view> Screen_Ranking::title() const {
  return gui.language.tr("ТОП-100", "TOP-100");
}

void Screen_Ranking::setActiveCategory(std::string_view id) {
  if (id == active_category_) return;
  active_category_ = id;
  for (std::size_t i = 0; i < ScoreTableType::all.size(); ++i) {
    const ScoreTableType::Table& category = ScoreTableType::all[i];
    const bool isActive = category.id == id;
    SetDisplayObjectSelectionState(*btn_categories[i], isActive);
    if (isActive) lbl_category_name_.setText(gui.language.tr(category.name));
  }
}

void Screen_Ranking::setLoadingState(bool loading) {
  lbl_nodata_.visible = loading;
  lbl_nodata_.setText(gui.language.tr("Загрузка...", "Loading..."));
  for (Symbol* column : wg_columns_) column->visible = !loading;
  lbl_my_position_.visible = !loading;
  lbl_season.visible = !loading;
  lbl_season_info.visible = !loading;
  if (wg_pages_) wg_pages_->visible = !loading;
  wg_top_hilight_.visible = false;  // only the first page has highlights
}

// Tables

void Screen_Ranking::fillup(const std::optional<std::string>& table, const std::string& own_qvuid,
                            std::function<void(const std::string&)> on_entry_click_fn) {
  on_entry_click_fn_ = std::move(on_entry_click_fn);
  if (wg_pages_) removeChild(*wg_pages_);
  wg_pages_.reset();
  bound_table_data_.clear();
  if (table) readTable(*table);
  if (bound_table_data_.empty()) {
    showNoData();
    return;
  }

  lbl_nodata_.visible = false;
  wg_navigation_bar_.visible = true;
  for (Symbol* column : wg_columns_) column->visible = true;
  showOwnPosition(own_qvuid);

  addPageMarks();
  showPage(/*offset=*/0);
}

// Adds the marks beside the table with which the player turns its pages.
void Screen_Ranking::addPageMarks() {
  const std::size_t rowsPerPage = wg_entries_.size();
  const std::size_t numPages = (bound_table_data_.size() + rowsPerPage - 1) / rowsPerPage;  // rounded up
  const auto openPage = [this, rowsPerPage](double /*value*/, int page) {
    showPage(/*offset=*/static_cast<std::size_t>(page) * rowsPerPage);
  };
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark",
      PageNavigationWidget::GenerateUniformPages(static_cast<int>(numPages)),
      PageNavigationWidget::Direction::vertical, openPage);
  addChild(wg_pages_);
}

// Tells the players which place they have reached.
void Screen_Ranking::showOwnPosition(const std::string& own_qvuid) {
  const core::Language& language = gui.language;
  if (active_category_ == ScoreTableType::CLAN) {  // the table contains no players
    lbl_my_position_.setText(
        language.tr("Очки клана зарабатываются в войнах", "Clan points are earned in clan wars"));
    return;
  }

  const auto own = std::ranges::find(bound_table_data_, own_qvuid, &ScoreTableEntry::qvuid);
  const bool isInTable = own != bound_table_data_.end();
  if (isInTable) {
    const auto position = own - bound_table_data_.begin() + 1;
    lbl_my_position_.setText(
        language.tr("Вы находитесь на почетном %1-м месте!", "You're ranked #%1!", {position}));
  } else {
    lbl_my_position_.setText(
        language.tr("Увы, вы пока не вошли в топ игроков.", "You are not among the best players yet."));
  }
}

// Reads the server's text into `bound_table_data_`, and sorts the entries by their scores.
void Screen_Ranking::readTable(const std::string& table) {
  std::vector<std::string> rows = runtime::split(table, "\r");
  rows.pop_back();  // the text after the last separator isn't a complete row
  for (const std::string& row : rows) addEntry(row);
  std::ranges::stable_sort(bound_table_data_, std::greater(), &ScoreTableEntry::value);
}

// Returns the score as the table shows it, such as "12 345", or "123K" if that would be too long.
static std::string shownScore(std::uint32_t score) {
  constexpr std::size_t longestScore = 6, longestShortScore = 5;  // characters
  const std::string allDigits = core::FormatPrice(score);
  if (allDigits.size() <= longestScore) return allDigits;
  return core::FormatAndFitValue(score, longestShortScore);
}

// `row` is "id\nname\bscore", of a player or a clan; the name can be missing. Ignores rows without a score.
void Screen_Ranking::addEntry(const std::string& row) {
  const std::size_t separator = row.find('\b');
  if (separator == std::string::npos) return;
  const std::vector<std::string> idAndName = runtime::split(row.substr(0, separator), "\n");
  const std::string score = row.substr(separator + 1);

  ScoreTableEntry entry;
  entry.qvuid = idAndName[0];
  entry.value = runtime::toUnsigned(runtime::Record(score));  // parses the text
  entry.display_value = shownScore(entry.value);
  const bool hasName = idAndName.size() > 1;
  entry.display_name = hasName ? idAndName[1] : gui.language.tr("Аноним", "Anonymous");

  const bool isPlayer = active_category_ != ScoreTableType::CLAN;
  if (isPlayer) {
    constexpr std::size_t longestName = 14;
    entry.display_name = core::TruncateCompositeName(entry.display_name, longestName);
    entry.loginplatform = User::LoginPlatformFromQVUID(entry.qvuid);
  }
  bound_table_data_.push_back(std::move(entry));
}

void Screen_Ranking::showNoData() {
  for (Symbol* column : wg_columns_) column->visible = false;
  wg_top_hilight_.visible = false;
  wg_navigation_bar_.visible = false;
  lbl_nodata_.visible = true;
  lbl_nodata_.setText(gui.language.tr("НЕТ ДАННЫХ...", "NO DATA..."));
  const bool showsClans = active_category_ == ScoreTableType::CLAN;
  if (showsClans) {
    lbl_my_position_.setText(gui.language.tr("Нет кланов.", "No clans found."));
  } else {
    lbl_my_position_.setText(gui.language.tr("Нет игроков.", "No players found."));
  }
}

// Shows the page that begins with the entry at this index.
void Screen_Ranking::showPage(std::size_t offset) {
  page_offset_ = offset;

  // The first page highlights the best three.
  wg_top_hilight_.visible = offset == 0;
  for (std::size_t i = 0; i < wg_top_rows_.size(); ++i) {
    wg_top_rows_[i]->visible = i < bound_table_data_.size();
  }

  for (std::size_t i = 0; i < wg_entries_.size(); ++i) {
    const std::size_t index = offset + i;
    const bool isUsed = index < bound_table_data_.size();
    wg_entries_[i].symbol.visible = isUsed;
    if (isUsed) fillRow(wg_entries_[i], index);
  }
}

static constexpr double platformIconX = 248;  // in its row

// Shows the entry at this index of the table.
void Screen_Ranking::fillRow(Row& row, std::size_t index) {
  const ScoreTableEntry& entry = bound_table_data_[index];
  const auto position = static_cast<std::uint32_t>(index + 1);
  row.lbl_position.setText(core::Zeropad(position, 2) + ".");  // such as "07."
  row.lbl_score.setText(entry.display_value);

  std::string icon;  // stays empty for clans, and for players without a known platform
  if (entry.loginplatform) icon = platform::StaticConfig::loginplatformIcon(*entry.loginplatform);
  const double nameEnd = icon.empty() ? row.lbl_score.x : platformIconX;
  row.lbl_name.resize(nameEnd - row.lbl_name.x, row.lbl_name.style().boxHeight);
  row.lbl_name.setText(entry.display_name);
  replacePlatformIcon(row.symbol, icon);
}

// Removes the row's icon if `picture` is "".
void Screen_Ranking::replacePlatformIcon(Symbol& row, const std::string& picture) {
  static constexpr char nameOfIcon[] = "i";  // among the children of the row
  row.removeChild(nameOfIcon);
  if (picture.empty()) return;

  constexpr double size = 35;
  const auto icon = std::make_shared<runtime::Image>(gui.picture(picture));
  if (icon->texture) {
    icon->setWidth(size);
    icon->setHeight(size);
  }
  icon->alpha = 0.5;
  const double top = (row.bounds().height - size) / 2;  // vertically centred
  row.addChild(icon, nameOfIcon, platformIconX, top);
}

}  // namespace lobby
