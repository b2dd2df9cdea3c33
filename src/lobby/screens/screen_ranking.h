// The best hundred players or clans of a season. Opened by `Navigator::showRanking`.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lobby/screens/score_table.h"
#include "lobby/screens/screen.h"

namespace gui {
class PageNavigationWidget;
}

namespace lobby {

class Screen_Ranking : public Screen {
 public:
  explicit Screen_Ranking(Gui& gui);
  std::optional<std::string_view> title() const override;

  // Highlights the button of this ScoreTableType. The caller then fills its table.
  void setActiveCategory(std::string_view id);
  const std::string& activeCategory() const { return active_category_; }
  void showLoading();  // in place of the table, until the next call of fillup
  // `table` is the server's text. If it isn't set, shows that there is no data.
  void fillup(const std::optional<std::string>& table, const std::string& own_qvuid,
              std::function<void(const std::string& id)> on_entry_click_fn);

  Button& btn_back = child("btn_back");
  std::array<Button*, 4> btn_categories{// in the order of ScoreTableType
                                        &button("btn_category_rating"), &button("btn_category_mmr"),
                                        &button("btn_category_coins"), &button("btn_category_clans")};
  Symbol& wg_season_block = child("wg_season_block");
  TextField& lbl_season = child("wg_season_block.lbl_season");
  TextField& lbl_season_info = child("wg_season_block.lbl_season_info");
  Button& btn_season_prev = child("wg_season_block.btn_season_prev");
  Button& btn_season_next = child("wg_season_block.btn_season_next");
  Button& btn_info = child("wg_season_block.btn_info");

 private:
  struct Row {
    Symbol& symbol;
    TextField& lbl_position = symbol.child("lbl_position");
    TextField& lbl_name = symbol.child("lbl_name");
    TextField& lbl_score = symbol.child("lbl_score");
  };
  enum class Content { loading, no_data, table };
  void show(Content content);
  void addPageMarks();
  std::string positionText(const std::string& own_qvuid) const;
  void showPage(std::size_t offset);
  void fillRow(Row& row, std::size_t index);
  void replacePlatformIcon(Symbol& row, const std::string& picture);

  std::array<Symbol*, 3> wg_columns_ = children("wg_column");
  std::vector<Row> wg_entries_;  // the rows of all columns
  TextField& lbl_category_name_ = child("lbl_category_name");
  TextField& lbl_nodata_ = child("lbl_nodata");  // shown in place of the table
  TextField& lbl_my_position_ = child("lbl_my_position");
  Symbol& wg_top_hilight_ = child("wg_top_hilight");  // behind the best three
  std::array<DisplayObject*, 3> wg_top_rows_ = wg_top_hilight_.children("wg_row");
  DisplayObject& wg_navigation_bar_ = child("wg_navigation_bar");
  std::shared_ptr<PageNavigationWidget> wg_pages_;
  std::string active_category_;
  std::vector<ScoreTableEntry> bound_table_data_;  // the best first
  std::size_t page_offset_ = 0;                    // index of the first entry that is shown
  std::function<void(const std::string&)> on_entry_click_fn_;
};

}  // namespace lobby
