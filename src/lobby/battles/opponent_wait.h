// The wait for an opponent whom the server has been asked for, and the way through the duel to its results.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "core/language.h"
#include "lobby/battles/battle_data.h"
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
    core::Text must_stay;                  // why it ends when the game is put away
    std::function<void()> give_up;         // tells the server so
    std::function<void()> on_reconnected;  // the server may have forgotten the player meanwhile
    std::function<void()> on_tick = {};    // once a frame
    std::function<void()> on_duel = {};
    std::function<void()> on_end = {};  // of the wait, whatever ends it
    bool instantly = false;             // the dialog comes and goes without its transition
  };

  explicit OpponentWait(Client& client) : client_(client) {}
  void begin(Kind kind);
  void cancel();
  bool running() const { return kind_ != nullptr; }

 private:
  void leaveIfPutAway();
  void searchAgain();
  void handlePush(const runtime::Record& push);
  void sendReady();
  void play(BattleData data);
  std::shared_ptr<const Kind> end();  // whose call-backs may be running

  Client& client_;
  std::shared_ptr<const Kind> kind_;  // none: nobody waits
  runtime::Listener pushes_, again_, left_;
  std::optional<BattleData> found_;
  net::SentRequest ready_request_;  // that he comes
  runtime::DelayedCall next_attempt_;
};

}  // namespace lobby
