// What developers type into their console. Almost every command asks the server, which looks at who they are.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace gui {
class DeveloperConsole;
}

namespace lobby {

class Client;

class DeveloperCommands {
 public:
  explicit DeveloperCommands(Client& client) : client_(client) {}
  void bindConsoleCommands();  // once the console is there; battles leave them alone

 private:
  using Words = std::vector<std::string>;
  using AnswerCallback = std::function<void(const runtime::Record& answer)>;
  void bindInspection();
  void bindChanges();
  void bindRestrictions();
  void bindClans();

  // A command of so many words, or its syntax
  void add(const std::string& name, std::size_t words, const std::string& syntax,
           std::function<void(const Words& words)> run);
  // Errors are printed; `timeout`: also that there is no answer.
  void ask(const std::string& command, runtime::Record data, bool timeout, AnswerCallback then);
  void showRecord(const runtime::Record& answer, const char* field, const char* name, const char* caption);
  std::string idOf(const std::string& word) const;   // "me"
  std::string tagOf(const std::string& word) const;  // "my"; "": he has no clan, and is told so

  void add_resource_cmd(const std::string& args_str);
  void broadcast(const std::string& pincode);
  void saveDuelLog(const std::string& uuid);

  Client& client_;
  gui::DeveloperConsole* console_ = nullptr;
};

}  // namespace lobby
