#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "battle/game.h"
#include "battle/main.h"
#include "host/willing_lobby.h"

namespace duel {

using runtime::Record;

// What all battles of the process share: cards, maps, and empty pictures with the names of the real ones.
class Library {
 public:
  explicit Library(const std::filesystem::path& applicationFolder);
  bridge::BattleAssets assetsFor(runtime::Application& application) const;

  const std::filesystem::path folder;
  const std::shared_ptr<const bridge::CardDatabase> cards;

 private:
  std::map<std::string, runtime::XmlPtr> maps_;
  std::shared_ptr<runtime::TextureAtlas> pictures_;
};

// Properties in which the two devices of a duel may differ
struct Machine {
  double frame = 1000.0 / 60;  // milliseconds
  int width = 1280, height = 720;
  std::uint64_t random = 1;  // seed for random choices that may differ between the devices
  // Folder where four pictures of the battle are saved each second. If it is empty, nothing is drawn.
  std::filesystem::path film = {};
};

// One player's game in a battle, without a window. The lobby is a stand-in.
// Time only passes in `turn` and the functions that wait.
class Arena {
 public:
  Arena(const Library& library, bridge::Session session, const Machine& machine = {});
  ~Arena();

  void turn();  // runs one frame
  void wait(double seconds);
  // Returns once the condition holds, or after the time limit in seconds.
  void waitUntil(const std::function<bool()>& condition, double limit = 120);
  double seconds() const { return clock_->milliseconds() / 1000; }

  battle::Game& game() const { return main_->game(); }
  bool hasStarted() const;
  bool isOver() const { return isClosed_; }  // true once the battle has sent its closing command
  std::vector<std::string> errors;           // messages of uncaught exceptions
  std::string logged;                        // all lines of the log

  // Acknowledges the battle's moves, unless a test sets one of these values.
  struct Lobby : host::WillingLobby {
    using WillingLobby::WillingLobby;
    bool acknowledges = true;   // false: moves are never answered
    bool losesAnswers = false;  // true: each request is reported as failed, at once
    void acknowledge(AnswerCallback answer) override {
      if (losesAnswers) {
        answer(/*success=*/false);
      } else if (acknowledges) {
        WillingLobby::acknowledge(std::move(answer));
      }
    }
  };
  Lobby& lobby() { return *lobby_; }

 private:
  void loadPicturesAndSounds();
  void savePicture();

  const std::shared_ptr<runtime::ManualClock> clock_ = std::make_shared<runtime::ManualClock>();
  const double frame_;
  const std::filesystem::path film_;
  double nextPicture_ = 0;  // time in seconds
  bridge::Session session_;
  runtime::Application application_;
  std::unique_ptr<Lobby> lobby_;
  bridge::BattleAssets assets_;
  std::unique_ptr<battle::Main> main_;
  bool isClosed_ = false;
};

}  // namespace duel
