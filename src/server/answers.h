// Caches the last answers to each player. Clients number their requests, and repeat a request with the same
// number if its answer is lost.
#pragma once

#include "server/operations.h"

namespace server {

// Runs the operation, or returns the cached answer if a request with this number was answered before, so that
// each takes effect only once. A request may list others that the client has given up: these won't run any
// more. If a request contains an expected price, it is rejected if the actual price differs.
runtime::Record answerOnce(const OperationRow& operation, const Request& request);

}  // namespace server
