#include "server/client_log.h"

#include <utility>

#include "core/formats.h"

namespace server {

ClientLog::ClientLog(runtime::Log& serverLog, const runtime::Clock& clock)
    : serverLog_(serverLog), clock_(clock), hourBegan_(clock.milliseconds()) {
  log.sink = [this](const std::string& line) { write(line); };
}

void ClientLog::serve(const std::string& client, const std::function<void()>& request) {
  servedClient_ = client;  // whose limit applies to log lines about this request
  request();
  servedClient_.clear();
}

void ClientLog::write(const std::string& line) {
  static constexpr std::size_t mostBytes = 20000;  // for each client in an hour
  if (servedClient_.empty()) return serverLog_.write(line);
  Usage& usage = usage_[servedClient_];
  usage.bytes += line.size();
  if (usage.bytes <= mostBytes) return serverLog_.write(line);

  const bool isFirstOmittedLine = usage.omittedLines == 0;
  ++usage.omittedLines;
  if (isFirstOmittedLine)
    serverLog_.write("Log limit reached; no more lines this hour about " + servedClient_);
  usage.lastOmittedLine = line;
}

void ClientLog::turn() {
  if (clock_.milliseconds() < hourBegan_ + core::MS_IN_HOUR) return;
  hourBegan_ = clock_.milliseconds();
  for (const auto& [client, usage] : std::exchange(usage_, {})) {
    if (usage.omittedLines == 0) continue;
    serverLog_.write(client + ": " + std::to_string(usage.omittedLines) +
                     " lines were omitted, the last one: " + usage.lastOmittedLine);
  }
}

}  // namespace server
