// The clan's log, seven entries on a page. Opened by `Navigator::showClanLog`.
#pragma once

#include <functional>

#include "lobby/screens/screen.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

class Screen_ClanLog : public Screen {
 public:
  using WatchWar = std::function<void(const runtime::Record& entry)>;

  explicit Screen_ClanLog(Gui& gui);
  // Entries of unknown types are left out. `on_entry_button_click_fn` is called for the button of a war that
  // is over. The session must exist as long as the screen is open.
  void fillup(const GameSession& session, const runtime::Record& raw_entries,
              WatchWar on_entry_button_click_fn);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");

 private:
  void showPage(std::size_t page);
  void showEntry(Symbol& row, const runtime::Record& entry);

  std::array<Symbol*, 7> wg_rows_ = children("wg_row");
  const GameSession* session_ = nullptr;
  runtime::RecordPtr entries_;   // all that are shown, on any page
  std::size_t page_offset_ = 0;  // index of the first entry on the page
  WatchWar on_entry_button_click_fn_;
};

}  // namespace lobby
