#include "lobby/shop/paid_requests.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

void requestOnce(Client& client, const std::string& cmd, Record params,
                 const net::AnswerCallback& on_answer) {
  net::SentRequest request = client.server.Request(cmd, std::move(params), on_answer);
  if (request.sent()) return;
  request.ignoreAnswer();  // otherwise `on_answer` could be called twice
  on_answer(nullptr);
}

void requestUntilAnswered(Client& client, const std::string& cmd, Record params,
                          net::AnswerCallback on_answer) {
  const std::weak_ptr<GameSession> session = client.session;
  const auto try_again = [&client, session, cmd, params, on_answer] {
    const bool is_session_over = client.session != session.lock();
    if (!is_session_over) requestUntilAnswered(client, cmd, params, on_answer);
  };
  const auto on_attempt = [&client, session, on_answer, try_again](const RecordPtr& answer) {
    const bool is_session_over = client.session != session.lock();
    if (is_session_over) return;
    if (answer) return on_answer(answer);
    constexpr double seconds_between_attempts = 2;
    client.loop.task.event(seconds_between_attempts, try_again);
  };
  requestOnce(client, cmd, params, on_attempt);
}

}  // namespace lobby
