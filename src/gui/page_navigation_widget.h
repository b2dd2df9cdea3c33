// Marks along a line, one for each page of a list.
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

  // Creates one mark for each value in `pages`, in ascending order; `mark` is the layout of a button. The
  // values are only passed to `activated`. The owner has to add the widget to the parent of `barLine`.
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
  // Adds these marks to the view, in place of earlier ones, and shows a page by calling `show`: the current
  // one, or the first one if the earlier marks weren't on the stage.
  static void replaceIn(Symbol& view, std::size_t pageSize, std::size_t items, Direction direction,
                        const ShowPage& show);
  // Shows the page that `former` showed, or the first page if `former` is null or not on the stage.
  void showSamePageAs(const PageNavigationWidget* former);
  void showPageAgain() { showSamePageAs(this); }  // after its content has changed

  // These highlight a mark without calling `activated`.
  void hilightActiveButton(int index);
  void gotoStart() { hilightActiveButton(0); }

  DisplayObject* hit(runtime::Point point) override;  // on a phone, a tap on the line hits the nearest mark

 private:
  void open(int index);
  double markPosition(int index) const;
  const Button& nearestMark(double position) const;

  const bool horizontal_, forFingers_;
  const double length_;  // of the line
  const std::vector<double> pages_;
  const PageCallback activated_;
  std::vector<Button*> marks_;
  int active_ = -1;
};

}  // namespace gui
