// Shows a battle instead of the lobby, with music and a frame rate of its own. Developers have their console
// in both.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/container.h"

namespace lobby {

class Client;
class Jukebox;

class BattleScreen {
 public:
  explicit BattleScreen(Client& client);
  ~BattleScreen();

  void open();                                         // creates the display, which is hidden until `show`
  runtime::Container& display() { return *display_; }  // for the battle's pictures; only while it is open
  void show();                                         // hides the lobby
  // Plays the battle's music instead of the lobby's. `setting` is what surrounds the board.
  void playMusic(const std::string& setting);
  // Shows the lobby again. May be called at any time, even if the battle was never shown.
  void close();

  // The developers' console. If the player isn't a developer, these do nothing.
  void log(const std::string& text);
  void addCommand(const std::string& word, std::function<void(const std::string& arguments)> call);

 private:
  void returnConsoleToLobby();

  Client& client_;
  std::shared_ptr<runtime::Container> display_;  // null while no battle is open
  std::unique_ptr<Jukebox> music_;               // still fades out after the battle
  std::vector<std::string> commands_;            // console commands that only work in this battle
};

}  // namespace lobby
