// What a player was answered last. A client numbers what it asks, and asks again with the same number when no
// answer comes.
#pragma once

#include "server/operations.h"

namespace server {

// Does what is asked, or gives the answer again that this number has had: either way it is done once. The
// request may name others that the client has given up: they won't be done any more. With a price it is only
// done for that, or for nothing.
runtime::Record answerOnce(const OperationRow& operation, const Request& request);

}  // namespace server
