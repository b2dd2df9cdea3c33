// Waits until the server has found an opponent, runs the duel and shows its results.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/language.h"
#include "lobby/battles/battle_data.h"
#include "lobby/battles/duel_commands.h"
#include "lobby/frame/frame.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class Dialog_LFGProgress;

class OpponentWait {
 public:
  struct Search {
    Dialog_LFGProgress& dialog;
    core::Text leave_notice;        // shown if the wait ends because the player has left the game
    std::function<void()> give_up;  // tells the server that the player is no longer waiting
    // Called when the server may no longer be searching. Has to begin the search again, or cancel the wait.
    std::function<void()> on_search_lost;
    std::function<void()> on_tick = {};  // once a frame
    std::function<void()> on_duel = {};
    std::function<void()> on_end = {};               // called after the wait, however it has ended
    Frame::Transition transition = Frame::animated;  // of the dialog
  };

  explicit OpponentWait(Client& client) : client_(client) {}
  void begin(Search search);  // shows the dialog until an opponent is found, or until `cancel`
  void cancel();              // also does what the dialog's button does
  bool running() const { return search_ != nullptr; }

 private:
  void cancelWhenPlayerLeaves();
  void handleReconnection();
  void handlePush(const runtime::Record& push);
  void handleFoundDuel(const runtime::Record& push);
  void rejectBrokenDuel(const std::string& uuid);
  void handleCalledOffDuel();
  void reportReady();
  void startFoundDuel();
  void launchBattle(const BattleData& data);
  Search end();

  Client& client_;
  std::shared_ptr<Search> search_;  // null if the player isn't waiting
  runtime::Listener push_listener_, reconnection_listener_, leave_listener_;
  std::optional<BattleData> found_duel_;      // set until the duel begins or is called off
  std::optional<DuelCommands> ready_report_;  // repeats itself until the server has answered
};

}  // namespace lobby
