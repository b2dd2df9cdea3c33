// A console for developers, with commands, the log and stored records.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "gui/developer_graphs.h"
#include "runtime/container.h"
#include "runtime/input_field.h"
#include "runtime/record.h"

namespace gui {

class Gui;

// The key ` opens and closes it. "/name arguments" runs a command; "name" shows a stored record, and
// "name/key/2" a value in it.
class DeveloperConsole : public runtime::Container {
 public:
  using Executor = std::function<void(const std::string& arguments)>;

  explicit DeveloperConsole(Gui& gui);

  void addCommand(const std::string& name, Executor executor) { commands_[name] = std::move(executor); }
  void removeCommand(const std::string& name) { commands_.erase(name); }
  void store(const std::string& name, runtime::Record record) { records_[name] = std::move(record); }

  template <class... Values>
  void info(const Values&... values) {
    log(0x202020, values...);
  }
  template <class... Values>
  void debug(const Values&... values) {
    log(0x3060A0, values...);
  }
  template <class... Values>
  void error(const Values&... values) {
    log(0xB02010, values...);
  }

  const std::shared_ptr<DeveloperGraphs> graphs;  // beside the log

  void hide();  // closes the console and clears its log, but keeps commands, records and graphs

 private:
  struct Line {
    std::string text;
    runtime::Rgb color;
  };
  template <class... Values>
  void log(runtime::Rgb color, const Values&... values) {
    std::ostringstream text;
    bool isFirst = true;
    const auto append = [&](const auto& value) {
      if (!isFirst) text << ' ';
      text << value;
      isFirst = false;
    };
    (append(values), ...);  // for each value
    write(text.str(), color);
  }
  void write(const std::string& text, runtime::Rgb color);
  void turnWheel(double delta);
  void showLines();
  void handleInputKey(int code);
  void open();
  void addRows(double bottom);
  void addInput(double top, double width);
  void close();
  void execute(const std::string& input);
  void runCommand(const std::string& input);
  void showRecord(const std::string& path);

  Gui& gui_;
  std::map<std::string, Executor> commands_;
  std::map<std::string, runtime::Record> records_;
  std::deque<Line> lines_;
  int newerLines_ = 0;  // how many lines were added after the lowest visible one
  std::string lastCommand_;

  std::vector<runtime::TextField*> rows_;  // the visible lines, from top to bottom
  runtime::InputField* input_ = nullptr;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace gui
