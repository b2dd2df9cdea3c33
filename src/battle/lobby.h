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
    return isOpen_;  // false now if the command has ended the battle
  }
  // Asks the lobby in a running battle. The answer isn't set if the battle has ended.
  [[nodiscard]] std::optional<bool> Ask(bool (Commands::*question)()) {
    if (!isOpen_) return std::nullopt;
    const bool answer = (commands_->*question)();
    if (!isOpen_) return std::nullopt;  // the lobby has ended the battle during the call
    return answer;
  }
  // Sends a command after the teardown. This can be a retreat, or a command that closes the battle.
  template <class... Parameters, class... Arguments>
  void SendAfterTeardown(void (Commands::*command)(Parameters...), Arguments&&... arguments) {
    (exit_->*command)(std::forward<Arguments>(arguments)...);
  }

  // Saves the player's sound setting, which also applies to the lobby's music. Restarted replays do so, too.
  void SaveSoundSetting(bool isOn) {
    if (isOpen_) exit_->set_sound_on(isOn);
  }

  // Wraps a function for the lobby, which may call it at any time. After the teardown the call does nothing.
  template <class Argument, class Function>
  bridge::Callback<Argument> MakeCallback(Function function) {
    return callbacks_.create<Argument>(std::move(function));
  }

  bool isEmulation() const { return commands_->isEmulation(); }

  void Open() { isOpen_ = true; }
  void Close() {  // called at the teardown
    isOpen_ = false;
    callbacks_.revoke();
  }
  // Sends all commands to the developers' harness from now on.
  void Attach(Commands& harness) { commands_ = exit_ = &harness; }
  // From now on, sends only the sound setting and the commands that close the battle. Used for restarted
  // replays.
  void Detach() { commands_ = &nobody_; }
  // Sends nothing from now on, because the lobby has closed the battle.
  void Forget() { commands_ = exit_ = &nobody_; }

 private:
  bridge::DetachedLobby nobody_;
  Commands *commands_, *exit_;
  bridge::Callbacks callbacks_;
  bool isOpen_ = true;
};

}  // namespace battle
