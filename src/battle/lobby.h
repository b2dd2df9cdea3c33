// The battle's way to the lobby, which may end the battle inside any command.
#pragma once

#include <optional>
#include <utility>

#include "bridge/lobby_connection.h"

namespace battle {

class Lobby {
 public:
  using Commands = bridge::LobbyConnection;

  Lobby(Commands& lobby, runtime::Errors& errors) : commands_(&lobby), exit_(&lobby), callbacks_(errors) {}

  // Sends a command of a running battle. False: the battle has ended, and whoever sent it returns at once.
  template <class... Parameters, class... Arguments>
  [[nodiscard]] bool Send(void (Commands::*command)(Parameters...), Arguments&&... arguments) {
    if (isOpen_) (commands_->*command)(std::forward<Arguments>(arguments)...);
    return isOpen_;
  }
  // The same for a question. No answer: the battle has ended.
  [[nodiscard]] std::optional<bool> Ask(bool (Commands::*question)()) {
    const bool answer = isOpen_ && (commands_->*question)();
    return isOpen_ ? std::optional(answer) : std::nullopt;
  }
  // For what the teardown comes before: the closing commands and the retreat that one of them follows.
  template <class... Parameters, class... Arguments>
  void SendAfterTeardown(void (Commands::*command)(Parameters...), Arguments&&... arguments) {
    (exit_->*command)(std::forward<Arguments>(arguments)...);
  }

  // Functions for the lobby, which may call them whenever it likes. They end with the battle.
  template <class Argument, class Function>
  bridge::Callback<Argument> MakeCallback(Function function) {
    return callbacks_.give<Argument>(std::move(function));
  }

  bool isEmulation() const { return commands_->isEmulation(); }

  void Open() { isOpen_ = true; }
  void Close() {  // at the teardown
    isOpen_ = false;
    callbacks_.revoke();
  }
  void Attach(Commands& harness) { commands_ = exit_ = &harness; }  // the developers', in the lobby's place
  void Detach() { commands_ = &nobody_; }          // a restarted replay only says that it leaves
  void Forget() { commands_ = exit_ = &nobody_; }  // the lobby has destroyed the battle

 private:
  bridge::DetachedLobby nobody_;
  Commands *commands_, *exit_;
  bridge::Callbacks callbacks_;
  bool isOpen_ = true;
};

}  // namespace battle
