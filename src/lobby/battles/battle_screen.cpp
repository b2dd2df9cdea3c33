/*
 * Switches the stage between the lobby and a battle, along with music, frame rate and developer
 * console. The battle's container is added hidden by open() and revealed by show(), so the lobby
 * stays visible while the battle loads. close() undoes whatever has happened so far, and also
 * works if the battle ended before open() or show().
 */
#include "lobby/battles/battle_screen.h"

#include <utility>

#include "gui/developer_console.h"
#include "lobby/client.h"
#include "lobby/frame/jukebox.h"

namespace lobby {

BattleScreen::BattleScreen(Client& client) : client_(client) {}
BattleScreen::~BattleScreen() = default;

void BattleScreen::open() {
  display_ = std::make_shared<runtime::Container>();
  display_->visible = false;
  client_.application.stage.addChild(display_);
}

// "dungeon" and any setting not listed here get the dungeon music.
static const char* musicOf(const std::string& setting) {
  if (setting == "air") return "mystics.mp3";
  if (setting == "water") return "wizards.mp3";
  if (setting == "earth") return "druids.mp3";
  if (setting == "fire") return "alchemists.mp3";
  return "dungeon.mp3";
}

void BattleScreen::playMusic(const std::string& setting) {
  client_.frame.muteLobbyJukebox();
  constexpr double volume = 0.4;
  music_ = Jukebox::play(client_.gui, musicOf(setting), volume);
}

// Needs open() first, because it uses `display_` without a check.
void BattleScreen::show() {
  client_.gui.displayList.container().visible = false;  // the lobby
  display_->visible = true;
  client_.application.frameRate = platform::StaticConfig::GAMEPLAY_FRAMERATE;

  const std::shared_ptr<gui::DeveloperConsole> console = client_.frame.dev_console;
  if (!console) return;
  client_.gui.displayList.remove(*console);     // since the lobby is hidden
  client_.application.stage.addChild(console);  // above the battle
}

void BattleScreen::close() {
  // Null if playMusic() wasn't called, as in lessons.
  if (music_) music_->stop();
  client_.frame.unmuteLobbyJukebox();
  // Null if the battle ended before open(), for example when it was cancelled while the avatars
  // were loading.
  if (display_) {
    display_->removeFromParent();
    client_.application.destroyLater(std::exchange(display_, nullptr));  // the battle's code may be running
  }
  returnConsoleToLobby();
  client_.gui.displayList.container().visible = true;
  client_.application.frameRate = platform::StaticConfig::LOBBY_FRAMERATE;
}

// The developers' console

void BattleScreen::log(const std::string& text) {
  if (client_.frame.dev_console) client_.frame.dev_console->info(text);
}

// Remembers the word, so that close() can remove the command together with the battle it belongs
// to.
void BattleScreen::addCommand(const std::string& word, std::function<void(const std::string&)> call) {
  if (!client_.frame.dev_console) return;
  client_.frame.dev_console->addCommand(word, std::move(call));
  commands_.push_back(word);
}

void BattleScreen::returnConsoleToLobby() {
  const std::shared_ptr<gui::DeveloperConsole> console = client_.frame.dev_console;
  if (!console) return;
  // The exchange empties the list, so the next battle starts without old words.
  for (const std::string& word : std::exchange(commands_, {})) console->removeCommand(word);
  console->hide();
  gui::DisplayPriorityList& list = client_.gui.displayList;
  const bool is_in_lobby = list.has(*console);  // it only leaves the lobby when the battle is shown
  if (!is_in_lobby) list.insert(*console, gui::LAYER::GUI_DEVCONSOLE);
}

}  // namespace lobby
