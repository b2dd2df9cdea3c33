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
      row.row.setClickable(true);
      row.row.onClick([this, place = wg_entries_.size()] {
        on_entry_click_fn_(bound_table_data_.at(page_offset_ + place).qvuid);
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
    const auto& [table, name] = ScoreTableType::all[i];
    SetDisplayObjectSelectionState(*btn_categories[i], table == id);
    if (table == id) lbl_category_name_.setText(gui.language.tr(name));
  }
}

void Screen_Ranking::setLoadingState(bool loading) {
  lbl_nodata_.visible = loading;
  lbl_nodata_.setText(gui.language.tr("Загрузка...", "Loading..."));
  for (Symbol* column : wg_columns_) column->visible = !loading;
  lbl_my_position_.visible = lbl_season.visible = lbl_season_info.visible = !loading;
  if (wg_pages_) wg_pages_->visible = !loading;
  wg_top_hilight_.visible = false;
}

// Tables

void Screen_Ranking::fillup(const std::optional<std::string>& table, const std::string& own_qvuid,
                            std::function<void(const std::string&)> on_entry_click_fn) {
  on_entry_click_fn_ = std::move(on_entry_click_fn);
  if (wg_pages_) removeChild(*wg_pages_);
  wg_pages_.reset();
  bound_table_data_.clear();
  if (table) readTable(*table);
  if (bound_table_data_.empty()) return showNoData();
  lbl_nodata_.visible = false;
  wg_navigation_bar_.visible = true;
  for (Symbol* column : wg_columns_) column->visible = true;

  const core::Language& language = gui.language;
  const auto own = std::ranges::find(bound_table_data_, own_qvuid, &ScoreTableEntry::qvuid);
  if (active_category_ == ScoreTableType::CLAN) {
    lbl_my_position_.setText(
        language.tr("Очки клана зарабатываются в войнах", "Clan points are earned in clan wars"));
  } else if (own == bound_table_data_.end()) {
    lbl_my_position_.setText(
        language.tr("Увы, вы пока не вошли в топ игроков.", "You are not among the best players yet."));
  } else {
    lbl_my_position_.setText(language.tr("Вы находитесь на почетном %1-м месте!", "You're ranked #%1!",
                                         {own - bound_table_data_.begin() + 1}));
  }

  const int numPages =
      static_cast<int>((bound_table_data_.size() + wg_entries_.size() - 1) / wg_entries_.size());
  wg_pages_ = std::make_shared<PageNavigationWidget>(
      gui, wg_navigation_bar_, "asset_btn_navigation_mark",
      PageNavigationWidget::GenerateUniformPages(numPages), PageNavigationWidget::Direction::vertical,
      [this](double, int page) { showPage(static_cast<std::size_t>(page) * wg_entries_.size()); });
  addChild(wg_pages_);
  showPage(0);
}

void Screen_Ranking::readTable(const std::string& table) {
  static constexpr std::size_t longestName = 14, longestPrice = 6, longestShortForm = 5;
  const bool clans = active_category_ == ScoreTableType::CLAN;
  std::vector<std::string> blocks = runtime::split(table, "\r");
  blocks.pop_back();  // the text after the last separator isn't a complete row
  for (const std::string& block : blocks) {
    const std::size_t value = block.find('\b');
    if (value == std::string::npos) continue;
    const std::vector<std::string> header = runtime::split(block.substr(0, value), "\n");
    ScoreTableEntry entry;
    entry.qvuid = header[0];
    entry.value = runtime::toUnsigned(runtime::Record(block.substr(value + 1)));
    entry.display_value = core::FormatPrice(entry.value);
    if (entry.display_value.size() > longestPrice)
      entry.display_value = core::FormatAndFitValue(entry.value, longestShortForm);
    entry.display_name = header.size() > 1 ? header[1] : gui.language.tr("Аноним", "Anonymous");
    if (!clans) {
      entry.display_name = core::TruncateCompositeName(entry.display_name, longestName);
      entry.loginplatform = User::LoginPlatformFromQVUID(entry.qvuid);
    }
    bound_table_data_.push_back(std::move(entry));
  }
  std::ranges::stable_sort(bound_table_data_, std::greater(), &ScoreTableEntry::value);
}

void Screen_Ranking::showNoData() {
  const bool clans = active_category_ == ScoreTableType::CLAN;
  for (Symbol* column : wg_columns_) column->visible = false;
  wg_top_hilight_.visible = wg_navigation_bar_.visible = false;
  lbl_nodata_.visible = true;
  lbl_nodata_.setText(gui.language.tr("НЕТ ДАННЫХ...", "NO DATA..."));
  lbl_my_position_.setText(clans ? gui.language.tr("Нет кланов.", "No clans found.")
                                 : gui.language.tr("Нет игроков.", "No players found."));
}

void Screen_Ranking::showPage(std::size_t offset) {
  page_offset_ = offset;
  wg_top_hilight_.visible = offset == 0;
  for (std::size_t i = 0; i < wg_top_rows_.size(); ++i) {
    wg_top_rows_[i]->visible = i < bound_table_data_.size();
  }
  for (std::size_t i = 0; i < wg_entries_.size(); ++i) {
    const bool used = offset + i < bound_table_data_.size();
    wg_entries_[i].row.visible = used;
    if (used) fillRow(wg_entries_[i], offset + i);
  }
}

void Screen_Ranking::fillRow(Row& row, std::size_t place) {
  static constexpr double iconSize = 35, iconX = 248;
  const ScoreTableEntry& entry = bound_table_data_[place];
  row.lbl_position.setText(core::Zeropad(static_cast<std::uint32_t>(place + 1), 2) + ".");
  row.lbl_score.setText(entry.display_value);
  const std::string icon(entry.loginplatform ? platform::StaticConfig::loginplatformIcon(*entry.loginplatform)
                                             : "");
  row.lbl_name.resize((icon.empty() ? row.lbl_score.x : iconX) - row.lbl_name.x,
                      row.lbl_name.style().boxHeight);
  row.lbl_name.setText(entry.display_name);
  row.row.removeChild("i");
  if (icon.empty()) return;
  const auto picture = std::make_shared<runtime::Image>(gui.picture(icon));
  if (picture->texture) {
    picture->setWidth(iconSize);
    picture->setHeight(iconSize);
  }
  picture->alpha = 0.5;
  row.row.addChild(picture, "i", iconX, (row.row.bounds().height - iconSize) / 2);
}

}  // namespace lobby
