#include "gui/developer_console.h"

#include <algorithm>

#include "gui/gui.h"
#include "runtime/keys.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace gui {

namespace {

constexpr std::size_t mostLines = 3000;
constexpr char consoleKey = '`';  // the key's code, and the character that it types
constexpr double lineHeight = 22, consoleMargin = 6;
// In pixels; a chart shows one frame per pixel of its width
constexpr double chartWidth = 240, chartHeight = 60;

}  // namespace

DeveloperConsole::DeveloperConsole(Gui& gui) : gui_(gui) {
  visible = false;
  listeners_.push_back(gui.application.stage.keyDown.add([this](const runtime::KeyEvent& event) {
    if (event.code != consoleKey) return;
    if (visible) {
      close();
    } else {
      open();
    }
  }));
  listeners_.push_back(gui.application.stage.frame.add([this](double) {
    recordGraphs();
    if (visible) drawGraphs();
  }));
  listeners_.push_back(pointer().add([this](runtime::PointerEvent& event) {
    constexpr int linesPerStep = 3;
    if (event.kind == runtime::PointerEvent::wheel) scroll(event.delta > 0 ? linesPerStep : -linesPerStep);
    event.stop();
  }));
}

// Creates the console's content for the current size of the stage.
void DeveloperConsole::open() {
  const runtime::Stage& stage = gui_.application.stage;
  const double width = stage.stageWidth(), height = stage.stageHeight() * 0.35;
  removeChildren();
  rows_.clear();

  const double inputTop = height - lineHeight - consoleMargin;  // a line is drawn here, between log and input
  constexpr double gapAboveLine = 2, gapBelowLine = 4;
  make<runtime::Shape>()
      .rectangle({0, 0, width, height}, 0xFFFFFF, 0.95)
      .line({0, inputTop}, {width, inputTop}, 1, 0x808080);
  runtime::TextField::Style style{.size = 16, .wrap = false};
  for (double y = inputTop - gapAboveLine - lineHeight; y >= 0; y -= lineHeight) {  // from the lowest row up
    rows_.insert(rows_.begin(), &make<runtime::TextField>(gui_.font, "", style));
    rows_.front()->setPosition({consoleMargin, y});
  }

  style.color = 0x202020;
  style.boxWidth = width - 2 * consoleMargin;
  input_ = &make<runtime::InputField>(gui_.font, "", style);
  input_->setPosition({consoleMargin, inputTop + gapBelowLine});
  // The key that closes the console also types a character, which is rejected here.
  input_->accepts = [](const std::string& text) { return text.find(consoleKey) == text.npos; };
  input_->keyPressed = [this](int code) { handleKey(code); };

  charts_ = &make<runtime::Container>();
  charts_->x = width - chartWidth - consoleMargin;
  visible = true;
  showLines();
  input_->takeFocus();
}

// Handles a key that is pressed while the input field has the focus.
void DeveloperConsole::handleKey(int code) {
  if (code == consoleKey) {  // other listeners don't get keys that are typed into the field
    close();
  } else if (code == runtime::keyEnter && !input_->text().empty()) {
    lastCommand_ = input_->text();
    input_->setText("");
    execute(lastCommand_);
  } else if (code == runtime::arrowUp) {
    input_->setText(lastCommand_);
  }
}

void DeveloperConsole::close() {
  visible = false;
  if (input_) input_->dropFocus();
}

void DeveloperConsole::hide() {
  close();
  lines_.clear();
  newerLines_ = 0;
}

void DeveloperConsole::write(const std::string& text, runtime::Rgb color) {
  for (const std::string& line : runtime::split(text, "\n")) lines_.push_back({line, color});
  while (lines_.size() > mostLines) lines_.pop_front();
  newerLines_ = 0;
  if (visible) showLines();
}

void DeveloperConsole::scroll(int lines) {
  newerLines_ += lines;
  showLines();
}

void DeveloperConsole::showLines() {
  const int numLines = static_cast<int>(lines_.size()), numRows = static_cast<int>(rows_.size());
  newerLines_ = std::clamp(newerLines_, 0, std::max(0, numLines - numRows));
  const int firstLine = numLines - newerLines_ - numRows;  // negative if there are fewer lines than rows
  for (int row = 0; row < numRows; ++row) {
    const int line = firstLine + row;
    if (line < 0) {
      rows_[row]->setText("");
    } else {
      rows_[row]->setText(lines_[line].text);
      rows_[row]->setColor(lines_[line].color);
    }
  }
}

void DeveloperConsole::addGraph(const std::string& name, std::function<double()> value) {
  graphs_[name].value = std::move(value);
}

void DeveloperConsole::fixGraphRange(const std::string& name, double min, double max) {
  graphs_[name].range = {min, max};
}

void DeveloperConsole::recordGraphs() {
  for (auto& [name, graph] : graphs_) {
    if (!graph.value) continue;
    graph.values.push_back(graph.value());
    if (graph.values.size() > chartWidth) graph.values.pop_front();
  }
}

void DeveloperConsole::drawGraphs() {
  charts_->removeChildren();
  double top = consoleMargin;
  for (const auto& [name, graph] : graphs_) {
    if (graph.values.empty()) continue;
    drawGraph(name, graph, top);
    top += chartHeight + consoleMargin;
  }
}

void DeveloperConsole::drawGraph(const std::string& name, const Graph& graph, double top) {
  const auto [least, most] = std::ranges::minmax(graph.values);
  const auto [min, max] = graph.range.value_or(std::pair(least, most));
  auto& chart = charts_->make<runtime::Shape>();
  chart.rectangle({0, top, chartWidth, chartHeight}, 0xE0E0E0);
  runtime::Point previous;
  for (std::size_t i = 0; i < graph.values.size(); ++i) {
    const double height = max > min ? std::clamp((graph.values[i] - min) / (max - min), 0., 1.) : 0.5;
    const runtime::Point point{static_cast<double>(i), top + chartHeight * (1 - height)};
    if (i > 0) chart.line(previous, point, 1, 0x3060A0);
    previous = point;
  }

  std::ostringstream caption;
  caption << name << ": " << graph.values.back() << " (" << min << " to " << max << ')';
  const runtime::TextField::Style style{.size = 14, .color = 0x202020};
  charts_->make<runtime::TextField>(gui_.font, caption.str(), style).y = top;
}

void DeveloperConsole::execute(const std::string& input) {
  debug(">", input);
  const bool isCommand = input[0] == '/';
  if (!isCommand) return show(input);

  const std::size_t blank = input.find(' ');
  const std::string name = input.substr(0, blank).substr(1);
  const std::string arguments = blank == input.npos ? "" : input.substr(blank + 1);
  const auto command = commands_.find(name);
  if (command == commands_.end()) return error("There is no such command");
  try {
    command->second(arguments);
  } catch (const std::exception& fault) {
    error(fault.what());
  }
}

void DeveloperConsole::show(const std::string& path) {
  const std::size_t slash = path.find('/');
  const auto record = records_.find(path.substr(0, slash));
  if (record == records_.end()) return error("Nothing is stored under that name");
  try {
    const runtime::Record::json_pointer pathInRecord(slash == path.npos ? "" : path.substr(slash));
    constexpr int indent = 2;
    info(record->second.at(pathInRecord).dump(indent));
  } catch (const std::exception& fault) {
    error(fault.what());
  }
}

}  // namespace gui
