// The first lesson: a duel in which every move is explained. The battle module reports where the next arrow
// points.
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

  void launch();  // begins the lesson if the player hasn't passed it
  // Starts the next lesson after the battle. Does nothing if this lesson was skipped.
  void finalize();

  // Called by the battle, with positions in pixels of the stage
  void setup(bridge::Callback<bridge::FirstDuelStep> gameplay_callback);
  void gameplayArrow(runtime::Point place);      // where the next step's arrow will point
  void moveGameplayArrow(runtime::Point place);  // after the stage's size has changed
  void gameplayActionComplete();                 // the current step is over

 private:
  void pressPlayButton(runtime::DisplayObject& button);
  void executeNextStep();

  Client& client_;
  std::size_t gameplay_step_ = 0;  // index of the battle's current step
  bridge::Callback<bridge::FirstDuelStep> begin_step_in_battle_;
  std::optional<runtime::Point> next_arrow_;  // not set if the next step has none
};

}  // namespace lobby
