// What a session adds to its messages: how much of the answers arrived, and a signature over the data.
#pragma once

#include <string>

#include "runtime/record.h"

namespace net {

// With acknowledgement the server sends again what got lost on its way.
class AckExtension {
 public:
  void outgoing(runtime::Record& message);
  void incoming(const runtime::Record& message);

 private:
  bool serverSupportsAcks_ = false;
  int ackId_ = -1;  // of the last connect reply that arrived
};

class SignatureExtension {
 public:
  void outgoing(runtime::Record& message);

  // Decimal. Texts and whole numbers count, whatever their order; anybody can compute it.
  static std::string signRequest(const runtime::Record& data);
};

}  // namespace net
