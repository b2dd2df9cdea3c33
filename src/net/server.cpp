/*
 * Passes requests to the current connection and reads the general values in an answer before the
 * caller gets it. `Command` goes through `Request`, so both obey the same check for a connection
 * and suspension. Without a callback nothing is wrapped around the answer, and `handleNews` isn't
 * called for it here.
 */
#include "net/server.h"

#include <nlohmann/json.hpp>

#include "core/game_clock.h"

using runtime::Record;

namespace net {

SentRequest Server::Request(const std::string& cmd, Record params, AnswerCallback callback) {
  const bool canSend = transport && !suspended_;
  if (!canSend) return {};  // a request that wasn't sent; its callback is never called
  if (!callback) return transport->enqueueRequest(cmd, std::move(params));

  const auto handleAnswer = [this, callback = std::move(callback)](const runtime::RecordPtr& answer) {
    // A failed request has no values to read, but its callback still gets the null.
    if (answer) handleNews(*answer);
    callback(answer);
  };
  return transport->enqueueRequest(cmd, std::move(params), handleAnswer);
}

SentRequest Server::Command(const std::string& category, const std::string& cmd, Record params,
                            AnswerCallback callback) {
  // Turns empty parameters into an object, and replaces any "command" they contain.
  params["command"] = cmd;
  return Request(category + ".commands", std::move(params), std::move(callback));
}

// Reports the values that any answer may contain, such as {"__g_time": 81500, "__m": true}.
void Server::handleNews(const Record& answer) {
  const Record& gameTime = runtime::member(answer, "__g_time");
  if (gameTime.is_number()) {
    const double milliseconds = runtime::toNumber(gameTime);
    // Converts to seconds: 81500 becomes 81.5.
    clock_.adjustGametime(milliseconds * 0.001);
  }
  // A missing key reports nothing, rather than false or 0.
  if (answer.contains("__m")) news_.onUnfetchedMail(runtime::toBoolean(answer["__m"]));
  if (answer.contains("__ph")) news_.onPendingHonor(runtime::toUnsigned(answer["__ph"]));
  if (answer.contains("__ct")) news_.onClanTreasury(runtime::toUnsigned(answer["__ct"]));
  if (answer.contains("__a")) news_.onAchievements(runtime::toUnsigned(answer["__a"]));
}

}  // namespace net
