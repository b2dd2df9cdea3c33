#include "gui/developer_graphs.h"

#include <algorithm>
#include <sstream>

#include "runtime/shape.h"
#include "runtime/text_field.h"

namespace gui {

void DeveloperGraphs::addGraph(const std::string& name, std::function<double()> value) {
  graphs_[name].value = std::move(value);
}

void DeveloperGraphs::fixGraphRange(const std::string& name, double min, double max) {
  graphs_[name].fixedRange = {min, max};
}

void DeveloperGraphs::record() {
  for (auto& [name, graph] : graphs_) {
    if (!graph.value) continue;  // only its range has been set so far
    graph.values.push_back(graph.value());
    if (graph.values.size() > chartWidth) graph.values.pop_front();
  }
}

// Draws all charts again, one below the other.
void DeveloperGraphs::redraw() {
  removeChildren();
  double top = margin;
  for (const auto& [name, graph] : graphs_) {
    if (graph.values.empty()) continue;
    drawGraph(name, graph, top);
    top += chartHeight + margin;
  }
}

void DeveloperGraphs::drawGraph(const std::string& name, const Graph& graph, double top) {
  const auto [min, max] = rangeOf(graph);
  auto& chart = make<runtime::Shape>();
  chart.rectangle({0, top, chartWidth, chartHeight}, /*color=*/0xE0E0E0);
  runtime::Point previous;
  for (std::size_t i = 0; i < graph.values.size(); ++i) {
    double share = 0.5;  // of the chart's height; in the middle if all values are the same
    if (max > min) share = std::clamp((graph.values[i] - min) / (max - min), 0.0, 1.0);
    const runtime::Point point{static_cast<double>(i), top + chartHeight * (1 - share)};
    if (i > 0) chart.line(previous, point, /*thickness=*/1, /*color=*/0x3060A0);
    previous = point;
  }

  std::ostringstream caption;  // such as "speed: 5 (0 to 12)"
  caption << name << ": " << graph.values.back() << " (" << min << " to " << max << ')';
  const runtime::TextField::Style style{.size = 14, .color = 0x202020};
  make<runtime::TextField>(font_, caption.str(), style).y = top;
}

// Returns the values that belong to the lower and upper edge of the chart.
DeveloperGraphs::Range DeveloperGraphs::rangeOf(const Graph& graph) {
  if (graph.fixedRange) return *graph.fixedRange;
  const auto [min, max] = std::ranges::minmax(graph.values);
  return {min, max};
}

}  // namespace gui
