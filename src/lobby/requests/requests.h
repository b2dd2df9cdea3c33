// Requests to the game server: decisions, for whose answer the player waits, and reports of what has
// happened. Both are repeated on a bad connection, and the server executes them only once.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "runtime/record.h"

namespace lobby {

class AwaitedRequest;
class Client;
class Unanswered;

class Requests {
 public:
  using Callback = std::function<void()>;
  // `answer` is null if the server didn't answer or has rejected the request. The caller then doesn't have to
  // notify the player, except after `report`. If the command has failed, `answer` contains the reason.
  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

  // Amounts by resource: {{ResourceType::COINS, 150}}
  using Price = std::map<std::string, std::uint32_t>;

  explicit Requests(Client& client);
  ~Requests();

  // For decisions of the player. Input is blocked until the answer is there, so only one can run at a time.
  // The callback is called once. If there is no answer, the player can try again, and the server still
  // executes the request only once.
  // `price` is what the player has agreed to pay. On a bad connection it may change before the request
  // arrives: the server then rejects the request, and the player sees the new price. Requests without `price`
  // must be free, otherwise the server rejects them on a bad connection.
  void modalServerRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback);
  void modalServerRequest(const std::string& cmd, runtime::Record params, const Price& price,
                          AnswerCallback callback);
  // modalCommand("misc", "consume_quest_reward", ...) is the request "misc.commands"
  void modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                    AnswerCallback callback);
  void modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                    const Price& price, AnswerCallback callback);

  // For reporting what has already happened, such as the end of a battle: the request is repeated until the
  // server answers. If the first attempts fail, the callback is called with null first, and again with the
  // answer. See `onlyOnce`.
  void modalReport(const std::string& category, const std::string& cmd, runtime::Record params,
                   AnswerCallback callback);
  // The same in the background, without making the player wait.
  void report(const std::string& cmd, runtime::Record params, AnswerCallback callback = {});
  runtime::Record storedReports(const std::string& cmd) const;  // parameters of the unanswered reports

  // Sets the balances whose totals an answer contains, and no others.
  void applyTotals(const runtime::Record& answer);

  // To be called in the callback of a request that has paid for a battle. If the game is closed before
  // `markBattleEnded`, the server returns what the player paid.
  void markBattleStarted();
  void markBattleEnded();
  void cancelUnanswered();  // drops the unanswered decision; if the player repeats it, it is a new request
  // Returns the parameters of this command if it is the unanswered decision; otherwise not set. With the same
  // parameters, `modalCommand` repeats it.
  std::optional<runtime::Record> unansweredCommand(const std::string& category, const std::string& cmd) const;

  // Whether all reports have been answered and the session is up to date. `trySync` also sends what is
  // pending if not.
  bool isSynced() const;
  bool trySync();
  // Makes the player wait until that is the case, and then calls `next`. Always sends a request, which also
  // renews an expired session.
  void waitForSync(Callback next = {});

  void renewSession();  // fetches the player's data again, because the session is outdated
  // Fetches the player's data after changes that come with time, such as a new day. This happens at a random
  // moment within this number of seconds, but not during a request, a battle or a lesson.
  void renewSessionWhenFree(double seconds = 0);
  bool isRenewalScheduled() const;  // by `renewSessionWhenFree`

 private:
  template <class Kind>  // AwaitedDecision or AwaitedReport
  std::shared_ptr<Kind> createAwaited(AnswerCallback callback);

  Client& client_;
  const std::unique_ptr<Unanswered> unanswered_;
  std::shared_ptr<AwaitedRequest> awaited_request_;  // null if the player isn't waiting for one
};

// For callbacks of reports, which may be called twice: returns a function that calls `callback` the first
// time, and then does nothing.
std::function<void()> onlyOnce(std::function<void()> callback);

}  // namespace lobby
