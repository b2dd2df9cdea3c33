// Charts of values over time, such as the duration of frames. Each has a point for every frame.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "runtime/container.h"
#include "runtime/font.h"

namespace gui {

class DeveloperGraphs : public runtime::Container {
 public:
  // In pixels; a chart shows as many frames as it has pixels in a row.
  static constexpr double chartWidth = 240, chartHeight = 60, margin = 6;

  explicit DeveloperGraphs(runtime::FontPtr font) : font_(std::move(font)) {}

  void addGraph(const std::string& name, std::function<double()> value);
  void removeGraph(const std::string& name) { graphs_.erase(name); }
  // By default, the range follows the values that are shown.
  void fixGraphRange(const std::string& name, double min, double max);

  void record();  // adds the current value of each graph; called once in each frame
  void redraw();

 private:
  struct Range {
    double min, max;
  };
  struct Graph {
    std::function<double()> value;
    std::deque<double> values;        // one value for each frame, the oldest first
    std::optional<Range> fixedRange;  // if not set, the graph shows all of its values
  };
  static Range rangeOf(const Graph& graph);
  void drawGraph(const std::string& name, const Graph& graph, double top);

  const runtime::FontPtr font_;
  std::map<std::string, Graph> graphs_;
};

}  // namespace gui
