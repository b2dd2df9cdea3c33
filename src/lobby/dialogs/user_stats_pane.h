// Statistics about a player or a clan, on pages with buttons to turn them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/language.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Clan;
class GameSession;
class User;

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

  explicit Widget_UserStatsPane(Symbol& pane);  // an asset_mc_stats_page
  void setContent(std::vector<Page> content);   // at least one page; a visible pane keeps its page

 private:
  struct Line {
    Symbol& row;
    TextField& lbl_name = row.child("lbl_name");
    TextField& lbl_value = row.child("lbl_value");
  };
  void show(std::size_t page);

  TextField& lbl_title_;
  std::array<Line, 7> lines_;
  Button &btn_prev_, &btn_next_;
  std::vector<Page> content_;
  std::size_t page_ = 0;
};

// The four pages about any player. `session` is that of the player who opens them.
void fillupStatsPage(Widget_UserStatsPane& pane, User& player, const GameSession& session);
// The page about a clan
void fillupClanStatsPage(Widget_UserStatsPane& pane, const Clan& clan, const core::Language& language);

}  // namespace lobby
