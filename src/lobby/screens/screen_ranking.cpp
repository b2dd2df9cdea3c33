#include "lobby/screens/screen_ranking.h"

#include <algorithm>

#include "core/formats.h"
#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/rules/enums.h"
#include "platform/login_platform.h"
#include "runtime/image.h"
#include "runtime/lists.h"

namespace lobby {

Screen_Ranking::Screen_Ranking(Gui& gui) : Screen(gui, "asset_dlg_globalrating") {
  for (Symbol* column : wg_columns_) {
    const std::array<Row, 8> rows = column->children("wg_row");
    for (const Row& row : rows) {
      const std::size_t row_index = wg_entries_.size();  // counted across all columns
      row.symbol.setClickable(true);
      row.symbol.onClick([this, row_index] {
        const ScoreTableEntry& entry = bound_table_data_.at(page_offset_ + row_index);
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
    const bool is_active = category.id == id;
    SetDisplayObjectSelectionState(*btn_categories[i], is_active);
    if (is_active) lbl_category_name_.setText(gui.language.tr(category.name));
  }
}

void Screen_Ranking::showLoading() { show(Content::loading); }

void Screen_Ranking::fillup(const std::optional<std::string>& table, const std::string& own_qvuid,
                            std::function<void(const std::string&)> on_entry_click_fn) {
  on_entry_click_fn_ = std::move(on_entry_click_fn);
  bound_table_data_.clear();
  if (table) bound_table_data_ = readScoreTable(*table, active_category_, gui.language);
  lbl_my_position_.setText(positionText(own_qvuid));
  if (bound_table_data_.empty()) return show(Content::no_data);

  show(Content::table);
  addPageMarks();
  showPage(/*offset=*/0);
}

// Shows or hides all parts that depend on whether there is a table.
void Screen_Ranking::show(Content content) {
  const bool is_loading = content == Content::loading;
  const bool has_table = content == Content::table;
  for (Symbol* column : wg_columns_) column->visible = has_table;
  wg_top_hilight_.visible = has_table;
  lbl_my_position_.visible = !is_loading;
  lbl_season.visible = !is_loading;
  lbl_season_info.visible = !is_loading;

  lbl_nodata_.visible = !has_table;
  lbl_nodata_.setText(is_loading ? gui.language.tr("Загрузка...", "Loading...")
                                 : gui.language.tr("НЕТ ДАННЫХ...", "NO DATA..."));

  if (wg_pages_) removeChild(*wg_pages_);  // addPageMarks adds those of the new table
  wg_pages_.reset();
  if (!is_loading) wg_navigation_bar_.visible = has_table;  // while loading, it stays as it was
}

// Tables

// Adds the marks beside the table with which the player turns its pages.
void Screen_Ranking::addPageMarks() {
  const std::size_t rows_per_page = wg_entries_.size();
  const std::size_t num_pages = (bound_table_data_.size() + rows_per_page - 1) / rows_per_page;  // rounded up
  const auto open_page = [this, rows_per_page](double /*value*/, int page) {
    showPage(/*offset=*/static_cast<std::size_t>(page) * rows_per_page);
  };
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark",
      PageNavigationWidget::GenerateUniformPages(static_cast<int>(num_pages)),
      PageNavigationWidget::Direction::vertical, open_page);
  addChild(wg_pages_);
}

// Tells the players which place they have reached.
std::string Screen_Ranking::positionText(const std::string& own_qvuid) const {
  const core::Language& language = gui.language;
  const bool shows_clans = active_category_ == ScoreTableType::CLAN;
  if (bound_table_data_.empty()) {
    return std::string(shows_clans ? language.tr("Нет кланов.", "No clans found.")
                                   : language.tr("Нет игроков.", "No players found."));
  }
  if (shows_clans) {
    return std::string(
        language.tr("Очки клана за войны этого сезона", "Clan points from this season's wars"));
  }

  const auto own = std::ranges::find(bound_table_data_, own_qvuid, &ScoreTableEntry::qvuid);
  const bool is_in_table = own != bound_table_data_.end();
  if (!is_in_table) {
    return std::string(
        language.tr("Увы, вы пока не вошли в топ игроков.", "You are not among the best players yet."));
  }
  const auto position = own - bound_table_data_.begin() + 1;
  return language.tr("Вы находитесь на почетном %1-м месте!", "You're ranked #%1!", {position});
}

// Shows the page that begins with the entry at this index.
void Screen_Ranking::showPage(std::size_t offset) {
  page_offset_ = offset;

  // The first page highlights the best three.
  for (std::size_t i = 0; i < wg_top_rows_.size(); ++i) {
    wg_top_rows_[i]->visible = offset == 0 && i < bound_table_data_.size();
  }

  for (std::size_t i = 0; i < wg_entries_.size(); ++i) {
    const std::size_t index = offset + i;
    const bool is_used = index < bound_table_data_.size();
    wg_entries_[i].symbol.visible = is_used;
    if (is_used) fillRow(wg_entries_[i], index);
  }
}

static constexpr double platform_icon_x = 248;  // in its row

// Shows the entry at this index of the table.
void Screen_Ranking::fillRow(Row& row, std::size_t index) {
  const ScoreTableEntry& entry = bound_table_data_[index];
  const auto position = static_cast<std::uint32_t>(index + 1);
  row.lbl_position.setText(core::Zeropad(position, 2) + ".");  // such as "07."
  row.lbl_score.setText(entry.display_value);

  std::string icon;  // stays empty for clans, and for players without a known platform
  if (entry.loginplatform) icon = platform::LoginPlatform::iconOf(*entry.loginplatform);
  const double name_end = icon.empty() ? row.lbl_score.x : platform_icon_x;
  row.lbl_name.resize(name_end - row.lbl_name.x, row.lbl_name.style().boxHeight);
  row.lbl_name.setText(entry.display_name);
  replacePlatformIcon(row.symbol, icon);
}

// Removes the row's icon if `picture` is "".
void Screen_Ranking::replacePlatformIcon(Symbol& row, const std::string& picture) {
  static constexpr char name_of_icon[] = "i";  // among the children of the row
  row.removeChild(name_of_icon);
  if (picture.empty()) return;

  constexpr double size = 35;
  const auto icon = std::make_shared<runtime::Image>(gui.picture(picture));
  if (icon->texture) {
    icon->setWidth(size);
    icon->setHeight(size);
  }
  icon->alpha = 0.5;
  const double top = (row.bounds().height - size) / 2;  // vertically centred
  row.addChild(icon, name_of_icon, platform_icon_x, top);
}

}  // namespace lobby
