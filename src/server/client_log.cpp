#include "server/client_log.h"

#include <utility>

#include "core/formats.h"

namespace server {

ClientLog::ClientLog(runtime::Log& log, const runtime::Clock& clock)
    : log_(log), clock_(clock), begun_(clock.milliseconds()) {
  this->log.sink = [this](const std::string& line) { write(line); };
}

void ClientLog::serve(const std::string& client, const std::function<void()>& request) {
  client_ = client;
  request();
  client_.clear();
}

void ClientLog::write(const std::string& line) {
  static constexpr std::size_t most = 20000;  // bytes for each client in an hour
  if (client_.empty()) return log_.write(line);
  Told& told = told_[client_];
  told.bytes += line.size();
  if (told.bytes <= most) return log_.write(line);
  if (told.missing++ == 0) log_.write("Log limit reached; no more lines this hour about " + client_);
  told.last = line;
}

void ClientLog::turn() {
  if (clock_.milliseconds() < begun_ + core::MS_IN_HOUR) return;
  begun_ = clock_.milliseconds();
  for (const auto& [client, told] : std::exchange(told_, {})) {
    if (told.missing == 0) continue;
    log_.write(client + ": " + std::to_string(told.missing) +
               " lines were omitted, the last one: " + told.last);
  }
}

}  // namespace server
