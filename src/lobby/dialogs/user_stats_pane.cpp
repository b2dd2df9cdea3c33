#include "lobby/dialogs/user_stats_pane.h"

#include <algorithm>

#include "gui/gui.h"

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
  std::size_t page = 0;
  const bool is_visible = lbl_title_.stage();  // null while no dialog or screen shows the pane
  if (is_visible) {
    const std::size_t last_page = content_.size() - 1;
    page = std::min(page_, last_page);  // there may be fewer pages now
  }
  showPage(page);
}

void Widget_UserStatsPane::showPage(std::size_t index) {
  page_ = index;
  const Page& page = content_.at(index);
  lbl_title_.setText(page.title);
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const Line& line = lines_[i];
    const bool is_used = i < page.rows.size();
    line.row.visible = is_used;
    if (!is_used) continue;

    const Row& row = page.rows[i];
    line.lbl_name.setText(row.name + ":");
    line.lbl_value.setText(row.value);
    line.lbl_name.setColor(row.color);
    line.lbl_value.setColor(row.color);
  }

  const std::size_t last_page = content_.size() - 1;
  btn_prev_.setEnabled(index > 0);
  btn_next_.setEnabled(index < last_page);
}

}  // namespace lobby
