#include "server/client_log.h"

#include "core/durations.h"

namespace server {

ClientLog::ClientLog(runtime::Log& serverLog, const runtime::Clock& clock)
    : serverLog_(serverLog), clock_(clock), hourBegan_(clock.milliseconds()) {
  log.sink = [this](const std::string& line) { write(line); };
}

void ClientLog::handleFor(const std::string& client, const std::function<void()>& request) {
  servedClient_ = client;  // `write` counts the lines of this client
  request();
  servedClient_.clear();
}

// Called for each line that is written to `log`. Passes it on to the server's log, or omits it if the
// client's limit is reached.
void ClientLog::write(const std::string& line) {
  static constexpr std::size_t mostBytes = 20000;  // for each client in an hour
  const bool isCausedByClient = !servedClient_.empty();
  if (!isCausedByClient) return serverLog_.write(line);

  Usage& usage = usage_[servedClient_];
  usage.bytes += line.size();
  const bool isWithinLimit = usage.bytes <= mostBytes;
  if (isWithinLimit) return serverLog_.write(line);

  ++usage.omittedLines;
  usage.lastOmittedLine = line;
  const bool isFirstOmittedLine = usage.omittedLines == 1;
  if (isFirstOmittedLine) {
    serverLog_.write("Log limit reached; no more lines this hour about " + servedClient_);
  }
}

void ClientLog::turn() {
  const double now = clock_.milliseconds();
  const bool isHourOver = now >= hourBegan_ + core::MS_IN_HOUR;
  if (!isHourOver) return;

  hourBegan_ = now;
  for (const auto& [client, usage] : usage_) {
    if (usage.omittedLines == 0) continue;
    const std::string count = std::to_string(usage.omittedLines);
    serverLog_.write(client + ": " + count + " lines were omitted, the last one: " + usage.lastOmittedLine);
  }
  usage_.clear();  // the next hour begins without any lines
}

}  // namespace server
