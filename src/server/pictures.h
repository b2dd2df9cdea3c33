// Players' pictures, by their URLs. Clients load the pictures of players they meet, so each host of a picture
// learns who plays. Therefore only known hosts are allowed, not any that a player chooses.
#pragma once

#include <set>
#include <string>

#include "runtime/log.h"

namespace server {

class Rules;

class Pictures {
 public:
  Pictures(const Rules& rules, runtime::Log& log) : rules_(rules), log_(log) {}

  std::string server;  // the address of this server, whose pictures are allowed

  // Returns the address of a player's picture if clients may load it, and "?" for the default picture
  // otherwise.
  std::string allowedOrDefault(const std::string& address) const;

 private:
  bool isKnown(const std::string& address) const;
  void logUnknownHost(const std::string& host) const;

  const Rules& rules_;
  runtime::Log& log_;
  mutable std::set<std::string> loggedHosts_;  // unknown hosts that were logged, so that each is logged once
};

}  // namespace server
