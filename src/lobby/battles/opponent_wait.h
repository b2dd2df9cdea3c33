// Waits until the server has found an opponent, runs the duel and shows its results.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "core/language.h"
#include "lobby/battles/battle_data.h"
#include "lobby/frame.h"
#include "net/bayeux_server_backend.h"
#include "runtime/signal.h"
#include "runtime/timer.h"

namespace lobby {

class Client;
class Dialog_LFGProgress;

class OpponentWait {
 public:
  struct Kind {
    Dialog_LFGProgress& dialog;
    core::Text must_stay;                  // shown if the wait ends because the player has left the game
    std::function<void()> give_up;         // tells the server that the player is no longer waiting
    std::function<void()> on_reconnected;  // called when the server may have forgotten the waiting player
    std::function<void()> on_tick = {};    // once a frame
    std::function<void()> on_duel = {};
    std::function<void()> on_end = {};               // called after the wait, however it has ended
    Frame::Transition transition = Frame::animated;  // of the dialog
  };

  explicit OpponentWait(Client& client) : client_(client) {}
  void begin(Kind kind);
  void cancel();
  bool running() const { return kind_ != nullptr; }

 private:
  void leaveWhenPutAway();
  void searchAgain();
  void handlePush(const runtime::Record& push);
  void sendReady();
  void play(BattleData data);
  std::shared_ptr<const Kind> end();  // returned to keep it alive, since one of its callbacks may be running

  Client& client_;
  std::shared_ptr<const Kind> kind_;  // null if the player isn't waiting
  runtime::Listener pushes_, again_, left_;
  std::optional<BattleData> found_;
  net::SentRequest ready_request_;
  runtime::DelayedCall next_attempt_;
};

}  // namespace lobby
