// Commands for the developers' console. Almost all are sent to the server, which checks whether the player is
// a developer.
#pragma once

#include <cstdint>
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
  // To be called once the console exists. The commands are kept after battles, which only remove their own
  // ones.
  void bindConsoleCommands();

 private:
  using Words = std::vector<std::string>;
  using AnswerCallback = std::function<void(const runtime::Record& answer)>;
  void bindInspection();
  void bindChanges();
  void bindRestrictions();
  void bindClans();

  // Adds a command with a fixed number of arguments: `syntax` contains its name and theirs, such as
  // "addcard uid card_id". If it is called with a different number, it prints its syntax.
  enum class SyntaxHint { asText, asError };
  void addWithSyntax(const std::string& syntax, std::function<void(const Words& arguments)> run,
                     SyntaxHint hint = SyntaxHint::asText);
  // Sends a command to the server and prints errors. `on_success` is called if there is none.
  enum class OnTimeout { ignore, printError };
  void ask(const std::string& command, runtime::Record data, AnswerCallback on_success,
           OnTimeout on_timeout = OnTimeout::ignore);
  // Prints a record that the answer contains as text, and stores it as a variable of the console.
  void showRecord(const runtime::Record& answer, const char* field, const char* variable,
                  const char* caption);
  std::string idOf(const std::string& word) const;  // "me" stands for the player
  // "my" stands for the player's clan. If there is none, prints an error and returns "".
  std::string tagOf(const std::string& word) const;

  void showUser(const std::string& id);
  void saveDuelLog(const std::string& uuid);
  void addResource(const Words& words);
  runtime::Record highestSupportCardLevels() const;
  void addCard(const std::string& player, const std::string& card_id);
  void resetUser(const std::string& id);
  void broadcast(const std::string& pincode);
  void restrictUser(runtime::Record data);
  void showClan(const std::string& tag);
  void addClanFunds(const std::string& tag, std::uint32_t amount);

  Client& client_;
  gui::DeveloperConsole* console_ = nullptr;
};

}  // namespace lobby
