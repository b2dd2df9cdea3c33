// What the log says of each client. Whoever is refused without end would fill the disk with it: of him the
// log tells some pages an hour, and then how many lines are missing.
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
  ClientLog(runtime::Log& log, const runtime::Clock& clock);

  runtime::Log log;  // what is written here while a client is served counts as said of him
  void serve(const std::string& client, const std::function<void()>& request);
  void turn();  // tells what is missing once an hour is over

 private:
  struct Told {
    std::size_t bytes = 0, missing = 0;
    std::string last;
  };
  void write(const std::string& line);

  runtime::Log& log_;
  const runtime::Clock& clock_;
  double begun_;  // the hour, in milliseconds
  std::string client_;
  std::map<std::string, Told> told_;  // in this hour
};

}  // namespace server
