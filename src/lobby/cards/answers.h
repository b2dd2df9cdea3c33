// Checks the server's answers to requests about cards
#pragma once

#include <initializer_list>

#include "lobby/client.h"

namespace lobby {

// Whether the request has succeeded. If the answer lacks an expected field, that is only logged.
inline bool succeeded(Client& client, const char* request, const runtime::RecordPtr& answer,
                      std::initializer_list<const char*> expected_fields) {
  if (!answer || answer->contains("error")) return false;
  for (const char* field : expected_fields) {
    if (!answer->contains(field)) {
      client.application.log.write(std::string("the answer to ") + request + " has no " + field);
    }
  }
  return true;
}

}  // namespace lobby
