#include "gui/developer_console.h"

#include <algorithm>

#include "gui/gui.h"
#include "runtime/keys.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace gui {

namespace {

constexpr std::size_t mostLines = 3000;
constexpr int key = '`';
constexpr double lineHeight = 22;
// In pixels; a chart shows one frame per pixel of its width
constexpr double chartWidth = 240, chartHeight = 60;

}  // namespace

DeveloperConsole::DeveloperConsole(Gui& gui) : gui_(gui) {
  visible = false;
  listeners_.push_back(gui.application.stage.keyDown.add([this](const runtime::KeyEvent& event) {
    if (event.code == key) visible ? close() : open();
  }));
  listeners_.push_back(gui.application.stage.frame.add([this](double) { drawGraphs(); }));
  listeners_.push_back(pointer().add([this](runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::wheel) scroll(event.delta > 0 ? 3 : -3);
    event.stop();
  }));
}

// Creates the console's content for the current size of the stage.
void DeveloperConsole::open() {
  const runtime::Stage& stage = gui_.application.stage;
  const double width = stage.stageWidth(), height = stage.stageHeight() * 0.35;
  removeChildren();
  rows_.clear();
  make<runtime::Shape>()
      .rectangle({0, 0, width, height}, 0xFFFFFF, 0.95)
      .line({0, height - lineHeight - 6}, {width, height - lineHeight - 6}, 1, 0x808080);
  runtime::TextField::Style style{.size = 16, .wrap = false};
  for (double y = height - 2 * lineHeight - 8; y >= 0; y -= lineHeight) {
    rows_.insert(rows_.begin(), &make<runtime::TextField>(gui_.font, "", style));
    rows_.front()->setPosition({6, y});
  }
  style.color = 0x202020;
  style.boxWidth = width - 12;
  input_ = &make<runtime::InputField>(gui_.font, "", style);
  input_->setPosition({6, height - lineHeight - 2});
  input_->accepts = [](const std::string& text) { return text.find(key) == text.npos; };
  input_->keyPressed = [this](int code) {
    // The key also has to be handled here, since other listeners don't get keys that are typed into the
    // field.
    if (code == key) {
      close();
    } else if (code == runtime::keyEnter && !input_->text().empty()) {
      lastCommand_ = input_->text();
      input_->setText("");
      execute(lastCommand_);
    } else if (code == runtime::arrowUp) {
      input_->setText(lastCommand_);
    }
  };
  charts_ = &make<runtime::Container>();
  charts_->x = width - chartWidth - 6;
  visible = true;
  scroll(0);
  input_->takeFocus();
}

void DeveloperConsole::close() {
  visible = false;
  if (input_) input_->dropFocus();
}

void DeveloperConsole::hide() {
  close();
  lines_.clear();
  scrolled_ = 0;
}

void DeveloperConsole::write(const std::string& text, runtime::Rgb color) {
  for (const std::string& line : runtime::split(text, "\n")) lines_.push_back({line, color});
  while (lines_.size() > mostLines) lines_.pop_front();
  scrolled_ = 0;
  if (visible) scroll(0);
}

void DeveloperConsole::scroll(int lines) {
  const int all = static_cast<int>(lines_.size()), shown = static_cast<int>(rows_.size());
  scrolled_ = std::clamp(scrolled_ + lines, 0, std::max(0, all - shown));
  for (int row = 0, line = all - scrolled_ - shown; row < shown; ++row, ++line) {
    rows_[row]->setText(line < 0 ? "" : lines_[line].text);
    if (line >= 0) rows_[row]->setColor(lines_[line].color);
  }
}

void DeveloperConsole::addGraph(const std::string& name, std::function<double()> value) {
  graphs_[name].value = std::move(value);
}

void DeveloperConsole::fixGraphRange(const std::string& name, double min, double max) {
  graphs_[name].range = {min, max};
}

void DeveloperConsole::drawGraphs() {
  for (auto& [name, graph] : graphs_) {
    if (!graph.value) continue;
    graph.values.push_back(graph.value());
    if (graph.values.size() > chartWidth) graph.values.pop_front();
  }
  if (!visible) return;
  charts_->removeChildren();
  double top = 6;
  for (const auto& [name, graph] : graphs_) {
    if (graph.values.empty()) continue;
    const auto [least, most] = std::ranges::minmax(graph.values);
    const auto [min, max] = graph.range.value_or(std::pair(least, most));
    auto& chart = charts_->make<runtime::Shape>();
    chart.rectangle({0, top, chartWidth, chartHeight}, 0xE0E0E0);
    runtime::Point before;
    for (std::size_t i = 0; i < graph.values.size(); ++i) {
      const double share = max > min ? std::clamp((graph.values[i] - min) / (max - min), 0., 1.) : 0.5;
      const runtime::Point here{static_cast<double>(i), top + chartHeight * (1 - share)};
      if (i > 0) chart.line(before, here, 1, 0x3060A0);
      before = here;
    }
    std::ostringstream caption;
    caption << name << ": " << graph.values.back() << " (" << min << " to " << max << ')';
    const runtime::TextField::Style style{.size = 14, .color = 0x202020};
    charts_->make<runtime::TextField>(gui_.font, caption.str(), style).y = top;
    top += chartHeight + 6;
  }
}

void DeveloperConsole::execute(const std::string& input) {
  debug(">", input);
  if (input[0] != '/') return show(input);
  const std::size_t blank = input.find(' ');
  const auto command = commands_.find(input.substr(1, blank == input.npos ? blank : blank - 1));
  if (command == commands_.end()) return error("There is no such command");
  const std::string arguments = blank == input.npos ? "" : input.substr(blank + 1);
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
    const runtime::Record::json_pointer rest(slash == path.npos ? "" : path.substr(slash));
    info(record->second.at(rest).dump(2));
  } catch (const std::exception& fault) {
    error(fault.what());
  }
}

}  // namespace gui
