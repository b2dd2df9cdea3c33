// Requests about purchases for money. Unlike others, they show no error if the connection is broken: a
// purchase continues in the device's store, and what was paid is credited later.
#pragma once

#include <string>

#include "net/bayeux_server_backend.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// The callback gets null if the connection is broken.
void requestOnce(Client& client, const std::string& cmd, runtime::Record params,
                 const net::AnswerCallback& on_answer);
// Repeats the request every 2 s until there is an answer. Gives up when the session ends.
void requestUntilAnswered(Client& client, const std::string& cmd, runtime::Record params,
                          net::AnswerCallback on_answer);

}  // namespace lobby
