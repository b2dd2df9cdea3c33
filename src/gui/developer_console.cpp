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

}  // namespace

DeveloperConsole::DeveloperConsole(Gui& gui)
    : graphs(std::make_shared<DeveloperGraphs>(gui.font)), gui_(gui) {
  visible = false;
  const auto onKey = [this](const runtime::KeyEvent& event) {
    if (event.code != consoleKey) return;
    if (visible) {
      close();
    } else {
      open();
    }
  };
  const auto onFrame = [this](double /*seconds*/) {
    graphs->record();  // even while the console is closed
    if (visible) graphs->redraw();
  };
  const auto onPointer = [this](runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::wheel) turnWheel(event.delta);
    event.stop();  // the console's parents don't receive it
  };
  runtime::Stage& stage = gui.application.stage;
  listeners_.push_back(stage.keyDown.add(onKey));
  listeners_.push_back(stage.frame.add(onFrame));
  listeners_.push_back(pointer().add(onPointer));
}

// Creates the console's content for the current size of the stage. From top to bottom, it consists of the
// log's rows, a thin line and the input field. The graphs are in front of the log, on the right.
void DeveloperConsole::open() {
  const runtime::Stage& stage = gui_.application.stage;
  const double width = stage.stageWidth();
  const double height = stage.stageHeight() * 0.35;
  const double inputTop = height - lineHeight - consoleMargin;
  removeChildren();

  auto& background = make<runtime::Shape>();
  background.rectangle({0, 0, width, height}, /*color=*/0xFFFFFF, /*alpha=*/0.95);
  background.line({0, inputTop}, {width, inputTop}, /*thickness=*/1, /*color=*/0x808080);
  addRows(inputTop);
  addInput(inputTop, width);
  addChild(graphs);
  graphs->x = width - DeveloperGraphs::chartWidth - consoleMargin;

  visible = true;
  showLines();
  input_->takeFocus();
}

// Adds empty rows for the log, as many as there is room for above `bottom`.
void DeveloperConsole::addRows(double bottom) {
  rows_.clear();  // `open` has already removed the old text fields from the console
  constexpr double gapBelowRows = 2;
  const runtime::TextField::Style style{.size = 16, .wrap = false};
  for (double y = bottom - gapBelowRows - lineHeight; y >= 0; y -= lineHeight) {  // from the lowest row up
    auto& row = make<runtime::TextField>(gui_.font, "", style);
    row.setPosition({consoleMargin, y});
    rows_.insert(rows_.begin(), &row);
  }
}

void DeveloperConsole::addInput(double top, double width) {
  constexpr double gapAboveInput = 4;
  const runtime::TextField::Style style{
      .size = 16, .color = 0x202020, .boxWidth = width - 2 * consoleMargin, .wrap = false};
  input_ = &make<runtime::InputField>(gui_.font, "", style);
  input_->setPosition({consoleMargin, top + gapAboveInput});
  // The key that closes the console also types a character, which is rejected here.
  input_->accepts = [](const std::string& text) { return text.find(consoleKey) == text.npos; };
  input_->keyPressed = [this](int code) { handleInputKey(code); };
}

// Handles a key that is pressed while the input field has the focus.
void DeveloperConsole::handleInputKey(int code) {
  if (code == consoleKey) {  // the console's other listener doesn't get keys that are typed into the field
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

// Adds a text to the log, and scrolls down to it.
void DeveloperConsole::write(const std::string& text, runtime::Rgb color) {
  for (const std::string& line : runtime::split(text, "\n")) lines_.push_back({line, color});
  while (lines_.size() > mostLines) lines_.pop_front();
  newerLines_ = 0;
  if (visible) showLines();
}

void DeveloperConsole::turnWheel(double delta) {
  constexpr int linesPerStep = 3;
  const bool isTurnedUp = delta > 0;  // scrolls to older lines
  newerLines_ += isTurnedUp ? linesPerStep : -linesPerStep;
  showLines();
}

// Fills the rows with the part of the log to which the user has scrolled.
void DeveloperConsole::showLines() {
  const int numLines = static_cast<int>(lines_.size());
  const int numRows = static_cast<int>(rows_.size());
  const int numHiddenLines = std::max(0, numLines - numRows);
  newerLines_ = std::clamp(newerLines_, 0, numHiddenLines);  // it can't be scrolled beyond the oldest line

  const int firstLine = numLines - newerLines_ - numRows;  // negative if there are fewer lines than rows
  for (int i = 0; i < numRows; ++i) {
    runtime::TextField& row = *rows_[i];
    const int lineIndex = firstLine + i;
    if (lineIndex < 0) {
      row.setText("");
    } else {
      const Line& line = lines_[lineIndex];
      row.setText(line.text);
      row.setColor(line.color);
    }
  }
}

// Handles what the user has entered: a command such as "/add me coins 5", or the path of a stored value.
void DeveloperConsole::execute(const std::string& input) {
  debug(">", input);
  const bool isCommand = input[0] == '/';
  if (isCommand) {
    runCommand(input);
  } else {
    showRecord(input);
  }
}

void DeveloperConsole::runCommand(const std::string& input) {
  const std::size_t blank = input.find(' ');
  std::string name = input.substr(0, blank);
  name.erase(0, 1);  // the slash
  std::string arguments;
  if (blank != input.npos) arguments = input.substr(blank + 1);

  const auto command = commands_.find(name);
  if (command == commands_.end()) return error("There is no such command");
  const Executor& executor = command->second;
  try {
    executor(arguments);
  } catch (const std::exception& fault) {
    error(fault.what());
  }
}

// Shows a stored record, such as "user_info", or a value in it, such as "user_info/cards/2".
void DeveloperConsole::showRecord(const std::string& path) {
  const std::size_t slash = path.find('/');
  const std::string name = path.substr(0, slash);
  std::string pathInRecord;  // such as "/cards/2"; empty for the whole record
  if (slash != path.npos) pathInRecord = path.substr(slash);

  const auto record = records_.find(name);
  if (record == records_.end()) return error("Nothing is stored under that name");
  try {
    const runtime::Record::json_pointer place(pathInRecord);  // throws if the path is malformed
    const runtime::Record& value = record->second.at(place);  // throws if there is no such value
    info(value.dump(/*indent=*/2));
  } catch (const std::exception& fault) {
    error(fault.what());
  }
}

}  // namespace gui
