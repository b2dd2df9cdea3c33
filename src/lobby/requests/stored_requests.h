// Unanswered requests are stored on the device, so that closing the game doesn't lose them:
//   {"PLAYER ID": ["17.5", "17.8", ["duel.commands", {"command": "fetch_results"}, "18.3"]]}
// The complete requests report what has happened, and the next run of the program repeats them. The single
// numbers are of decisions: the next run tells the server not to execute these, since players decide again
// after a restart.
#pragma once

#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace lobby {

// A request that the server executes only once, however often it is sent, because of its number.
struct NumberedRequest {
  std::string cmd;
  runtime::Record params;
  std::string number;

  bool hasSameContent(const NumberedRequest& other) const {
    return cmd == other.cmd && params == other.params;
  }
  runtime::Record numberedParams() const;
};

struct StoredRequests {
  std::vector<std::string> decision_numbers;
  std::vector<NumberedRequest> reports;

  // `text` has the form shown above. `server_id` is only needed for what an older version has stored.
  static StoredRequests read(const std::string& text, const std::string& player_id,
                             const std::string& server_id);
  std::string write(const std::string& player_id) const;  // returns "" if there are no requests

  // Returns the parameters of the newest reports of this command, as many as fit into a request.
  static runtime::Record newestReports(const std::string& text, const std::string& cmd);
};

}  // namespace lobby
