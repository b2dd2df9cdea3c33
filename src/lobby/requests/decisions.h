// What the player has decided to do, such as buying a card, until the server has answered. If the player
// repeats an unanswered decision, its request keeps its number, so that the server executes it only once. If
// the player decides anything else or closes the game, the request is given up: the server is told not to
// execute it any more.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "lobby/requests/session_renewal.h"
#include "lobby/requests/stored_requests.h"
#include "runtime/clock.h"

namespace lobby {

class Decisions {
 public:
  // `save` is called when `numbersToStore` has changed.
  Decisions(const runtime::Clock& clock, SessionRenewal& renewal, std::function<void()> save);

  // Returns the request to send: the unanswered one if it has the same content, otherwise `decision`.
  NumberedRequest begin(NumberedRequest decision);
  void markSent(const NumberedRequest& decision);
  void markAnswered();
  void cancel();       // gives up the unanswered decision, if there is one
  void cancelIfOld();  // only if the player hasn't repeated it for a minute
  bool isAnyUnanswered() const { return unanswered_.has_value(); }
  const std::optional<NumberedRequest>& unanswered() const { return unanswered_; }

  // To be called if the last answered decision has paid for a battle. It is also given up if the game is
  // closed before the battle ends; the server then returns what the player has paid.
  void markBattleStarted();
  void markBattleEnded();

  // Numbers of given-up requests, which the server has to be told
  const std::vector<std::string>& givenUp() const { return given_up_; }
  void forgetGivenUp(std::ptrdiff_t count);  // the first ones, which the server has received

  // Numbers that the next run of the program has to give up if the game is closed now
  std::vector<std::string> numbersToStore() const;
  void restore(const std::vector<std::string>& stored_numbers);
  void clear();  // after a login

 private:
  const runtime::Clock& clock_;
  SessionRenewal& renewal_;
  const std::function<void()> save_;

  std::optional<NumberedRequest> unanswered_;
  double last_decided_at_ = 0;  // when the player last made the unanswered decision; Unix time
  int renewals_when_sent_ = 0;  // `renewal_.renewals()` when it was sent
  std::string last_answered_;   // number of the last answered decision, or ""
  std::string battle_payment_;  // number of the decision that has paid for the current battle, or ""
  std::vector<std::string> given_up_;
};

}  // namespace lobby
