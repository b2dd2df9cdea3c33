// The first lesson: a duel whose every move is explained when it is due. The battle plays along and says
// where the next arrow points.
#pragma once

#include <optional>

#include "bridge/callback.h"
#include "bridge/first_duel.h"
#include "runtime/geometry.h"

namespace runtime {
class DisplayObject;
}

namespace lobby {

class Client;

class FirstDuelTutorial {
 public:
  explicit FirstDuelTutorial(Client& client);

  void launch();    // for who hasn't passed it
  void finalize();  // the battle is over, and the next lesson follows; nothing for who has skipped it

  // What the battle tells
  void setup(bridge::Callback<bridge::FirstDuelStep> gameplay_callback);
  void gameplayArrow(runtime::Point on_stage, bool update_after_resize);
  void gameplayActionComplete();

 private:
  void pressPlayButton(runtime::DisplayObject& button);
  void executeNextStep();

  Client& client_;
  std::size_t gameplay_step_ = 0;
  bridge::Callback<bridge::FirstDuelStep> gameplay_callback_;
  std::optional<runtime::Point> pending_arrow_;
};

}  // namespace lobby
