/*
 * Offers the rest of the lobby one entry point for requests to the game server and passes the work
 * on. Requests that the player waits for go through `createAwaited`, which stores the new request
 * in `awaited_request_` until it ends. Background reports and session renewal go to `Unanswered`,
 * which also provides the numbers and state that awaited requests share. The caller's callback
 * runs last, when the answer's general contents have been applied.
 */
#include "lobby/requests/requests.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/requests/awaited_request.h"
#include "lobby/rewards.h"
#include "lobby/rules/resources.h"

namespace lobby {

Requests::Requests(Client& client) : client_(client), unanswered_(std::make_unique<Unanswered>(client)) {}
// Defined here because the header only declares `Unanswered`, and `unique_ptr` needs the complete
// type to delete it.
Requests::~Requests() = default;

// Creates a request that the player waits for. Before the callback is called, this stores what any answer may
// contain.
template <class Kind>
std::shared_ptr<Kind> Requests::createAwaited(AnswerCallback callback) {
  // `remove` below clears whatever `awaited_request_` holds, so with two requests the end of the
  // first would remove the second.
  ASSERT(!awaited_request_, "a request is waited for already");
  const auto apply_and_call_back = [this, callback = std::move(callback)](const runtime::RecordPtr& answer) {
    // A null answer has nothing to store, but still reaches the callback.
    if (answer) {
      client_.application.errors.guard([&] { storeNewTrophyChest(client_, *answer); });
      client_.session->updateQuest(runtime::member(*answer, "quest_update"));
    }
    callback(answer);
  };
  // The member is null at once, so the next request can be created, while the object itself is
  // left to `destroyLater`.
  const auto remove = [this] { client_.application.destroyLater(std::exchange(awaited_request_, nullptr)); };
  const auto request = std::make_shared<Kind>(client_, *unanswered_, /*on_end=*/remove, apply_and_call_back);
  awaited_request_ = request;
  return request;
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  modalServerRequest(cmd, std::move(params), /*price=*/{}, std::move(callback));
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, const Price& price,
                                  AnswerCallback callback) {
  const std::shared_ptr<AwaitedDecision> request = createAwaited<AwaitedDecision>(std::move(callback));
  // `awaited_request_` is set before the start, so that `remove` finds the request even if it ends
  // immediately.
  request->start(cmd, std::move(params), price);
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            AnswerCallback callback) {
  modalCommand(category, cmd, std::move(params), /*price=*/{}, std::move(callback));
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            const Price& price, AnswerCallback callback) {
  // "duel" and "fetch_results" become the request "duel.commands" with {"command":
  // "fetch_results"}. `unansweredCommand` compares with this form, so both must change together.
  params["command"] = cmd;
  modalServerRequest(category + ".commands", std::move(params), price, std::move(callback));
}

void Requests::modalReport(const std::string& category, const std::string& cmd, runtime::Record params,
                           AnswerCallback callback) {
  params["command"] = cmd;
  const std::shared_ptr<AwaitedReport> request = createAwaited<AwaitedReport>(std::move(callback));
  request->start(category + ".commands", std::move(params));
}

void Requests::report(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  // Drops the flag that tells a rejection from a lost connection: the callback gets null for both.
  // This wrapper is set even if `callback` is empty, so `Unanswered` doesn't take the report for
  // one of an earlier run.
  const auto on_answer = [callback = std::move(callback)](const runtime::RecordPtr& answer, bool) {
    if (callback) callback(answer);
  };
  unanswered_->report(cmd, std::move(params), on_answer);
}

runtime::Record Requests::storedReports(const std::string& cmd) const {
  return unanswered_->storedReports(cmd);
}

void Requests::applyTotals(const runtime::Record& answer) {
  for (const Resource& resource : resources) {
    const runtime::Record& total = runtime::member(answer, resource.total_key);
    // A total of 0 isn't null, so it is applied too.
    if (!total.is_null()) client_.session->user.adjust(resource.name, runtime::toUnsigned(total));
  }
}

void Requests::markBattleStarted() { unanswered_->decisions().markBattleStarted(); }
void Requests::markBattleEnded() { unanswered_->decisions().markBattleEnded(); }
void Requests::cancelUnanswered() { unanswered_->decisions().cancel(); }

std::optional<runtime::Record> Requests::unansweredCommand(const std::string& category,
                                                           const std::string& cmd) const {
  const std::optional<NumberedRequest>& decision = unanswered_->decisions().unanswered();
  // The returned parameters still contain "command". `modalCommand` overwrites it with the same
  // value, so the content stays equal when the command is repeated.
  const bool is_this_command = decision && decision->cmd == category + ".commands" &&
                               runtime::member(decision->params, "command") == cmd;
  if (!is_this_command) return std::nullopt;
  return std::make_optional(decision->params);  // a plain record could be converted in two ways
}

// The session

bool Requests::isSynced() const { return unanswered_->isSynced(); }

bool Requests::trySync() {
  // This only starts a request. While it runs, `isSynced` is false, so callers have to try again
  // later.
  unanswered_->sendPending();
  return isSynced();
}

void Requests::waitForSync(Callback next) {
  const auto on_answer = [next = std::move(next)](const runtime::RecordPtr& answer) {
    if (answer && next) next();  // without `next`, nothing happens until the player clicks again
  };
  // The smallest request. Like every request, it is only sent once everything else is up to date.
  modalServerRequest("time.sync", runtime::Record::object(), on_answer);
}

// Only sets a flag; `sendPending` fetches the data once reports and an unanswered decision are
// done.
void Requests::renewSession() { unanswered_->renewal().request(); }
// With 60 seconds, the renewal becomes due after 3 to 60 seconds, and then waits until the player
// is idle.
void Requests::renewSessionWhenFree(double seconds) { unanswered_->renewSessionWhenFree(seconds); }
bool Requests::isRenewalScheduled() const { return unanswered_->renewal().isScheduled(); }

std::function<void()> onlyOnce(std::function<void()> callback) {
  // Shared by all copies of the returned function, and emptied by the first call.
  const auto shared_callback = std::make_shared<std::function<void()>>(std::move(callback));
  return [shared_callback] {
    // Emptied before the call, so that a callback which calls the returned function again doesn't
    // run twice.
    const std::function<void()> first_call = std::exchange(*shared_callback, nullptr);
    if (first_call) first_call();
  };
}

}  // namespace lobby
