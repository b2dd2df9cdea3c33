#include "lobby/requests/stored_requests.h"

#include <algorithm>
#include <ranges>

namespace lobby {

using runtime::Record;

Record NumberedRequest::numberedParams() const {
  Record numbered = params;
  numbered["__once"] = number;
  return numbered;
}

// Reports are stored as [command, parameters, number], decisions only by their number.
static bool isReport(const Record& request) { return request.is_array(); }

StoredRequests StoredRequests::read(const std::string& text, const std::string& player_id,
                                    const std::string& server_id) {
  StoredRequests stored;
  const Record requests_by_player = runtime::parseOrNull(text);
  // An older version has stored the requests for all servers together, with keys such as "se@anna 8f3a".
  const std::string older_key = player_id + " " + server_id;
  for (const std::string& key : {player_id, older_key}) {
    for (const Record& request : runtime::member(requests_by_player, key)) {
      if (isReport(request)) {
        stored.reports.push_back({request.at(0), request.at(1), request.at(2)});
      } else {
        stored.decision_numbers.push_back(request);
      }
    }
  }
  return stored;
}

std::string StoredRequests::write(const std::string& player_id) const {
  Record requests = decision_numbers;
  for (const NumberedRequest& report : reports) {
    requests.push_back({report.cmd, report.params, report.number});
  }
  if (requests.empty()) return "";
  Record requests_by_player = Record::object();
  requests_by_player[player_id] = requests;
  return requests_by_player.dump();
}

Record StoredRequests::newestReports(const std::string& text, const std::string& cmd) {
  std::vector<Record> reports;
  const Record requests_by_player = runtime::parseOrNull(text);
  for (const Record& requests_of_player : requests_by_player) {
    for (const Record& request : requests_of_player) {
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
