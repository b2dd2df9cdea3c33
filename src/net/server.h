// Sends the lobby's requests to the game server, through the connection of the current login.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "net/bayeux_server_backend.h"

namespace core {
class GameClock;
}

namespace net {

// Receives values that any answer of the server may contain. They are reported before the answer's callback
// is called.
class AnswerNews {
 public:
  virtual ~AnswerNews() = default;
  virtual void onUnfetchedMail(bool waiting) = 0;
  virtual void onPendingHonor(std::uint32_t hundredths) = 0;
  virtual void onClanTreasury(std::uint32_t coins) = 0;  // also called after the player has left the clan
  virtual void onAchievements(std::uint32_t mask) = 0;
};

class Server {
 public:
  Server(core::GameClock& clock, AnswerNews& news) : clock_(clock), news_(news) {}

  // Sends the request `cmd` with these parameters. `AnswerNews` is called before the callback.
  SentRequest Request(const std::string& cmd, runtime::Record params, AnswerCallback callback = {});
  // Command("clan", "leave", {}) sends the request "clan.commands" with "command": "leave".
  SentRequest Command(const std::string& category, const std::string& cmd, runtime::Record params,
                      AnswerCallback callback = {});
  void Suspend() { suspended_ = true; }  // further requests aren't sent, and their callbacks aren't called

  // The current login's connection. Add listeners for pushes and reconnections again at each login.
  std::shared_ptr<BayeuxServerBackend> transport;

 private:
  void handleNews(const runtime::Record& answer);

  core::GameClock& clock_;
  AnswerNews& news_;
  bool suspended_ = false;
};

}  // namespace net
