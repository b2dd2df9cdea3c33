#include "lobby/requests/stored_requests.h"

#include <algorithm>
#include <ranges>

#include "runtime/lists.h"

namespace lobby {

using runtime::Record;

Record NumberedRequest::numberedParams() const {
  Record numbered = params;
  numbered["__once"] = number;
  return numbered;
}

// Reports are stored as [command, parameters, number], decisions only by their number.
static bool isReport(const Record& request) { return request.is_array(); }

// The key of a player's requests for a server, such as "se@anna 8f3a". Ids contain no spaces.
static std::string keyOf(const std::string& player_id, const std::string& server_id) {
  const bool is_server_known = !server_id.empty();
  return is_server_known ? player_id + " " + server_id : player_id;
}

// Returns the server's id in such a key; "" if it is unknown.
static std::string serverIn(const std::string& key) {
  const std::size_t separator = key.find(' ');
  return separator == std::string::npos ? "" : key.substr(separator + 1);
}

// Returns all requests in the text, by their key.
static Record parseRequests(const std::string& text) {
  Record requests_by_key = runtime::parseOrNull(text);
  return requests_by_key.is_object() ? requests_by_key : Record::object();
}

StoredRequests StoredRequests::read(const std::string& text, const std::string& player_id,
                                    const std::string& server_id) {
  const Record requests_by_key = parseRequests(text);
  std::vector<std::string> keys{player_id};  // requests for an unknown server count as those for this one
  runtime::addOnce(keys, keyOf(player_id, server_id));

  StoredRequests stored;
  for (const std::string& key : keys) {
    for (const Record& request : runtime::member(requests_by_key, key)) {
      if (isReport(request)) {
        stored.reports.push_back({request.at(0), request.at(1), request.at(2)});
      } else {
        stored.decision_numbers.push_back(request);
      }
    }
  }
  return stored;
}

std::string StoredRequests::replaceIn(const std::string& text, const std::string& player_id,
                                      const std::string& server_id) const {
  Record requests = decision_numbers;
  for (const NumberedRequest& report : reports) {
    requests.push_back({report.cmd, report.params, report.number});
  }

  Record requests_by_key = parseRequests(text);
  requests_by_key.erase(player_id);
  const std::string key = keyOf(player_id, server_id);
  requests_by_key.erase(key);
  if (!requests.empty()) requests_by_key[key] = requests;
  return requests_by_key.empty() ? "" : requests_by_key.dump();
}

Record StoredRequests::newestReports(const std::string& text, const std::string& server_id,
                                     const std::string& cmd) {
  std::vector<Record> reports;
  const Record requests_by_key = parseRequests(text);
  for (const auto& [key, requests] : requests_by_key.items()) {
    const std::string server = serverIn(key);
    const bool is_for_other_server = !server.empty() && server != server_id;
    if (is_for_other_server) continue;
    for (const Record& request : requests) {
      if (isReport(request) && request.at(0) == cmd) reports.push_back(request.at(1));
    }
  }

  // The server rejects requests with 1000 field names, so only the newest reports are returned.
  constexpr std::ptrdiff_t max_fields = 800;
  std::ptrdiff_t num_fields = 0;
  std::vector<Record> newest;  // the newest first
  for (const Record& report : std::views::reverse(reports)) {
    num_fields += std::ranges::count(report.dump(), ':');  // there is a colon after each name
    if (num_fields > max_fields) break;
    newest.push_back(report);
  }
  std::ranges::reverse(newest);
  return Record(newest);
}

}  // namespace lobby
