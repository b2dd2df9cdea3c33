// The cards of the deck editor's open category, in a list that the player scrolls.
//
// Only the rows in view have objects for their cards. These objects are reused during scrolling, and updated
// in each frame, so that changes of cards needn't be reported.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "gui/scroll_controller.h"
#include "gui/tap_handler.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/screens/deck_card.h"
#include "lobby/screens/deck_rows.h"
#include "runtime/shape.h"

namespace lobby {

class GameSession;
struct ServerVariables;

class DeckList {
 public:
  // `touched` is the card itself, or a part of it, such as a button.
  using CardTap = std::function<void(DeckCard& card, const runtime::DisplayObject& touched)>;
  DeckList(Gui& gui, double view_height, CardTap on_tap);

  using SessionGetter = std::function<GameSession&()>;  // the current session, which each login replaces
  void setSession(ItemIcons& icons, SessionGetter session);

  // Replaces the cards. Keeps the scroll position as far as possible. The row with `lesson_card` and the
  // first one are shown even outside the view, so that lessons can point at their cards.
  void reconstruct(DeckRows rows, const InventoryCardSKU* lesson_card);
  void update();  // once a frame, or when cards have changed
  // Loads portraits for rows in or near the view, for about this long.
  void readPortraits(double milliseconds);

  // Returns the object that shows the card; null if there is none, or if `card` is null.
  DeckCard* shownCard(const InventoryCardSKU* card) const;
  Symbol& firstHeader() const { return *headers_.front(); }
  const DeckRows& rows() const { return rows_; }

  // Scrolling
  void setViewHeight(double height);
  double height() const { return height_; }  // of all rows, and some space below them
  double scrollPosition() const { return scroll_ctrl_.scrollPosition().y; }
  void scrollTo(double y, bool animated = false) { scroll_ctrl_.scrollTo({0, y}, animated); }

  // The visible area, in which the list moves. The screen adds it to its children.
  const std::shared_ptr<runtime::Container> wg_scrollpad = std::make_shared<runtime::Container>();

 private:
  using Row = DeckRows::Row;
  struct ShownRow {
    const Row* row = nullptr;  // null if the cards are free to be reused
    std::array<DeckCard*, DeckRows::columns> cards;
  };

  void showHeaders(const ServerVariables& variables);
  std::string ratingsOf(const ServerVariables& variables, std::uint32_t tier) const;
  void rebindScroller();
  void createCards();

  bool isNeeded(const Row& row) const;
  bool isForLesson(const Row& row) const;
  bool isShown(const Row& row) const;
  ShownRow& freeRow();
  void showRow(ShownRow& shown, const Row& row);
  void loadPortrait(const InventoryCardSKU& card);

  void tap(const runtime::DisplayObject& touched);

  Gui& gui_;
  ItemIcons* icons_ = nullptr;
  SessionGetter session_;  // empty until `setSession` is called
  const CardTap on_tap_;

  DeckRows rows_;
  const InventoryCardSKU* lesson_card_ = nullptr;
  double height_ = 0, view_height_;
  std::set<std::string> loaded_portraits_;  // by card id

  const std::shared_ptr<runtime::Container> wg_list_ = std::make_shared<runtime::Container>();
  runtime::Shape& view_drag_area_ = wg_scrollpad->make<runtime::Shape>();
  runtime::Shape& list_drag_area_ = wg_list_->make<runtime::Shape>();
  std::vector<Symbol*> headers_;
  std::vector<ShownRow> shown_rows_;
  ScrollController scroll_ctrl_;
  TapHandler taps_;
};

}  // namespace lobby
