#include "gui/page_navigation_widget.h"

#include <algorithm>
#include <cmath>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/looks.h"

namespace gui {

static std::vector<double> sorted(std::vector<double> values) {
  std::ranges::sort(values);
  return values;
}

PageNavigationWidget::PageNavigationWidget(Gui& gui, const DisplayObject& barLine, const std::string& mark,
                                           std::vector<double> pages, Direction direction,
                                           PageCallback activated)
    : horizontal_(direction == Direction::horizontal),
      forFingers_(gui.mobile),
      length_(horizontal_ ? barLine.width() : barLine.height()),
      pages_(sorted(std::move(pages))),
      activated_(std::move(activated)) {
  ASSERT(!pages_.empty(), "there are no pages");
  constexpr double margin = 0.1;  // free space at each end, as a fraction of the line's length
  setPosition(barLine.position());
  const int count = static_cast<int>(pages_.size());
  for (int i = 0; i < count; ++i) {
    const double share = count == 1 ? 0.5 : margin + i * (1 - 2 * margin) / (count - 1);
    const double position = share * length_;
    Button& button = make<Button>(gui, mark);
    button.setPosition(horizontal_ ? runtime::Point{position, 0} : runtime::Point{0, position});
    button.onClick([this, i] { open(i); });
    marks_.push_back(&button);
  }
  gotoStart();
}

std::vector<double> PageNavigationWidget::GenerateUniformPages(int numPages) {
  std::vector<double> pages{0};
  for (int i = 1; i < numPages; ++i) pages.push_back(static_cast<double>(i) / (numPages - 1));
  return pages;
}

std::vector<double> PageNavigationWidget::GenerateUniformUnknownPages(int pageSize, int numItems) {
  // The caller doesn't know the number of pages, only that of the items.
  const int numPages = pageSize > 0 ? (numItems + pageSize - 1) / pageSize : 0;  // rounded up
  return GenerateUniformPages(numPages);
}

std::shared_ptr<PageNavigationWidget> PageNavigationWidget::createFor(Symbol& view, std::size_t page_size,
                                                                      std::size_t items, Direction direction,
                                                                      ShowPage show) {
  // One value per page, such as {0, 0.5, 1}. Only their number matters here, since `show` gets an index.
  const std::vector<double> pages =
      GenerateUniformUnknownPages(static_cast<int>(page_size), static_cast<int>(items));
  return std::make_shared<PageNavigationWidget>(
      view.gui, view.displayObject("wg_navigation_bar"), "asset_btn_navigation_mark", pages, direction,
      [show = std::move(show)](double /*value*/, int index) { show(static_cast<std::size_t>(index)); });
}

void PageNavigationWidget::replaceIn(Symbol& view, std::size_t page_size, std::size_t items,
                                     Direction direction, const ShowPage& show) {
  static constexpr char name[] = "wg_pages";
  const auto navigation = createFor(view, page_size, items, direction, show);
  navigation->showSamePageAs(view.find<PageNavigationWidget>(name));
  view.replaceChild(navigation, name);
}

runtime::DisplayObject* PageNavigationWidget::hit(runtime::Point point) {
  const double position = horizontal_ ? point.x : point.y;
  const bool isBesideLine = position >= 0 && position <= length_;
  if (!forFingers_ || !isBesideLine) return Container::hit(point);

  const Button& mark = nearestMark(position);
  return Container::hit(horizontal_ ? runtime::Point{mark.x, point.y} : runtime::Point{point.x, mark.y});
}

const Button& PageNavigationWidget::nearestMark(double position) const {
  return **std::ranges::min_element(
      marks_, {}, [&](const Button* mark) { return std::abs((horizontal_ ? mark->x : mark->y) - position); });
}

void PageNavigationWidget::open(int index) {
  hilightActiveButton(index);
  activated_(pages_[index], index);
}

void PageNavigationWidget::showSamePageAs(const PageNavigationWidget* former) {
  const int lastPage = static_cast<int>(pages_.size()) - 1;
  const bool wasShown = former && former->stage();
  open(wasShown ? std::min(former->active_, lastPage) : 0);
}

void PageNavigationWidget::hilightActiveButton(int index) {
  if (index == active_) return;
  active_ = index;
  for (int i = 0; i < static_cast<int>(marks_.size()); ++i) {
    SetDisplayObjectSelectionState(*marks_[i], i == index);
    marks_[i]->setEnabled(i != index);
  }
}

}  // namespace gui
