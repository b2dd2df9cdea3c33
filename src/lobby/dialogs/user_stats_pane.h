// Shows statistics, one page at a time, with buttons for the previous and the next page.
#pragma once

#include <string>
#include <vector>

#include "lobby/dialogs/view.h"

namespace lobby {

class Widget_UserStatsPane {
 public:
  static constexpr runtime::Rgb plain = 0xCCCCCC;
  struct Row {
    std::string name, value;
    runtime::Rgb color = plain;
  };
  struct Page {
    std::string_view title;
    std::vector<Row> rows;  // the first seven are shown
  };

  explicit Widget_UserStatsPane(Symbol& pane);  // its layout is asset_mc_stats_page
  // `content` needs at least one page. If the pane is already visible, the same page stays open.
  void setContent(std::vector<Page> content);

 private:
  struct Line {
    Symbol& row;
    TextField& lbl_name = row.child("lbl_name");
    TextField& lbl_value = row.child("lbl_value");
  };
  void showPage(std::size_t index);

  TextField& lbl_title_;
  std::array<Line, 7> lines_;
  Button &btn_prev_, &btn_next_;
  std::vector<Page> content_;
  std::size_t page_ = 0;
};

}  // namespace lobby
