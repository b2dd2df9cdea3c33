// Waits for the server's answer to the player's last move. A connection may stall for half a minute, more
// than once, so the server has about 90 seconds to answer. After 100 seconds, it skips the turn.
#pragma once

#include <functional>

#include "battle/lobby.h"
#include "runtime/timer.h"

namespace battle {

class Game;

class Acknowledgement {
 public:
  // After a call of Wait, one of these functions is called: `onReceived` if the server has acknowledged the
  // move, or `onLost` if the time is up.
  Acknowledgement(Game& game, std::function<void()> onReceived, std::function<void()> onLost);

  void Expect();  // to be called when a move is sent
  // Returns a callback for the lobby, which calls it when the server has answered or the request has failed.
  Lobby::Commands::AnswerCallback callback();
  bool isReceived() const { return isReceived_; }
  void Wait();
  void Clear();

 private:
  void WaitingTimerComplete();

  Game& game_;
  const std::function<void()> onReceived_, onLost_;
  bool isReceived_ = true;  // no move has been sent yet
  int secondsWaited_ = 0;
  runtime::Timer waitingTimer_;  // ticks after a second
};

}  // namespace battle
