// Marks along a line, one for each page of a list. A click on a mark opens its page.
#pragma once

#include <functional>
#include <vector>

#include "gui/symbol.h"

namespace gui {

class PageNavigationWidget : public runtime::Container {
 public:
  enum class Direction { horizontal, vertical };
  using PageCallback = std::function<void(double value, int index)>;
  using ShowPage = std::function<void(std::size_t page)>;

  // Creates one mark for each value in `pages`, in ascending order. Values say what a page means to the
  // owner, such as its position in the list; they are only passed to `activated`. `mark` is the layout of a
  // button. The owner has to add the widget to the parent of `barLine`.
  PageNavigationWidget(Gui& gui, const DisplayObject& barLine, const std::string& mark,
                       std::vector<double> pages, Direction direction, PageCallback activated);

  // These return values from 0 to 1 in even steps, one for each page.
  static std::vector<double> GenerateUniformPages(int numPages);
  // For callers that only know the number of items on all pages
  static std::vector<double> GenerateUniformUnknownPages(int pageSize, int numItems);

  // Creates the marks for a list of `items` in a view, to be added beside its "wg_navigation_bar".
  static std::shared_ptr<PageNavigationWidget> createFor(Symbol& view, std::size_t pageSize,
                                                         std::size_t items, Direction direction,
                                                         ShowPage show);
  // Adds these marks to the view, in place of earlier ones, and opens the page that these have shown.
  static void replaceIn(Symbol& view, std::size_t pageSize, std::size_t items, Direction direction,
                        const ShowPage& show);

  int pageOnStage() const;  // the open page; the first one if the marks aren't on the stage
  void open(int index);     // calls `activated`, even if the page is open; the last page if there are fewer

  // These highlight a mark without calling `activated`.
  void hilightActiveButton(int index);
  void gotoStart() { hilightActiveButton(0); }

  DisplayObject* hit(runtime::Point point) override;  // on a phone, a tap on the line hits the nearest mark

 private:
  double markPosition(int index) const;
  Button& nearestMark(double position) const;

  const bool horizontal_, forFingers_;
  const double length_;  // of the line
  const std::vector<double> pages_;
  const PageCallback activated_;
  std::vector<Button*> marks_;
  int active_ = -1;  // index of the open page
};

}  // namespace gui
