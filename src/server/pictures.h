// Players' pictures, by address. Whoever meets a player asks for his, and tells that host who he is and that
// he plays: so it is one that the game knows, never one that the player chose.
#pragma once

#include <set>
#include <string>

#include "runtime/log.h"

namespace server {

class Rules;

class Pictures {
 public:
  Pictures(const Rules& rules, runtime::Log& log) : rules_(rules), log_(log) {}

  std::string server;  // whose own pictures are known

  // As others may get it: the address, or "?" for his default face
  std::string shown(const std::string& address) const;

 private:
  bool isKnown(const std::string& address) const;

  const Rules& rules_;
  runtime::Log& log_;
  mutable std::set<std::string> refused_;  // hosts, each told once
};

}  // namespace server
