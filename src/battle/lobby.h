// The battle's connection to the lobby. The lobby may end the battle during any command.
#pragma once

#include <optional>
#include <utility>

#include "bridge/lobby_connection.h"

namespace battle {

class Lobby {
 public:
  using Commands = bridge::LobbyConnection;

  Lobby(Commands& lobby, runtime::Errors& errors) : commands_(&lobby), exit_(&lobby), callbacks_(errors) {}

  // Sends a command of a running battle. Returns false if the battle has ended; the caller must return at
  // once then.
  template <class... Parameters, class... Arguments>
  [[nodiscard]] bool Send(void (Commands::*command)(Parameters...), Arguments&&... arguments) {
    if (isOpen_) (commands_->*command)(std::forward<Arguments>(arguments)...);
    return isOpen_;
  }
  // Asks the lobby in a running battle. The answer isn't set if the battle has ended.
  [[nodiscard]] std::optional<bool> Ask(bool (Commands::*question)()) {
    const bool answer = isOpen_ && (commands_->*question)();
    return isOpen_ ? std::optional(answer) : std::nullopt;
  }
  // For the commands that follow the teardown: a retreat, and those that close the battle.
  template <class... Parameters, class... Arguments>
  void SendAfterTeardown(void (Commands::*command)(Parameters...), Arguments&&... arguments) {
    (exit_->*command)(std::forward<Arguments>(arguments)...);
  }

  // Wraps a function for the lobby, which may call it at any time. After the teardown the call does nothing.
  template <class Argument, class Function>
  bridge::Callback<Argument> MakeCallback(Function function) {
    return callbacks_.give<Argument>(std::move(function));
  }

  bool isEmulation() const { return commands_->isEmulation(); }

  void Open() { isOpen_ = true; }
  void Close() {  // called at the teardown
    isOpen_ = false;
    callbacks_.revoke();
  }
  void Attach(Commands& harness) { commands_ = exit_ = &harness; }  // the harness replaces the lobby
  void Detach() { commands_ = &nobody_; }          // a restarted replay only sends the commands that close it
  void Forget() { commands_ = exit_ = &nobody_; }  // the lobby has destroyed the battle: sends nothing more

 private:
  bridge::DetachedLobby nobody_;
  Commands *commands_, *exit_;
  bridge::Callbacks callbacks_;
  bool isOpen_ = true;
};

}  // namespace battle
