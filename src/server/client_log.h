// Limits what is logged about each client to some pages an hour, and then only counts the missing lines.
// Otherwise a client whose requests are always rejected could fill the disk.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <string>

#include "runtime/clock.h"
#include "runtime/log.h"

namespace server {

class ClientLog {
 public:
  ClientLog(runtime::Log& serverLog, const runtime::Clock& clock);

  // Calls `request`, which handles a request of the client and must not throw. Lines that it writes to `log`
  // count towards the client's limit.
  void handleFor(const std::string& client, const std::function<void()>& request);
  runtime::Log log;
  void turn();  // called all the time; once an hour, it logs how many lines were omitted

 private:
  struct Usage {
    std::size_t bytes = 0, omittedLines = 0;
    std::string lastOmittedLine;
  };
  void write(const std::string& line);

  runtime::Log& serverLog_;
  const runtime::Clock& clock_;
  double hourBegan_;                    // milliseconds
  std::string servedClient_;            // whose request is being handled; "" if there is none
  std::map<std::string, Usage> usage_;  // by client, in this hour
};

}  // namespace server
