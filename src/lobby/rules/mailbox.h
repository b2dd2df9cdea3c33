// The player's mail, which the server sends as a packed list.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "lobby/rules/received_mail.h"
#include "runtime/log.h"

namespace lobby {

struct Mailbox {
  enum Flag : std::uint32_t {
    FLAG_ACCEPT_ALLOWED = 1,
    FLAG_DECLINE_ALLOWED = 2,
    FLAG_IMPORTANT = 4,
    FLAG_FROM_CLAN = 8,
    FLAG_FROM_ADMINISTRATION = 16
  };

  bool has_unfetched_mail = false;
  std::optional<std::vector<ReceivedMail>> entries;  // not set until the first fetch
  bool needs_fetch = false;                          // the server may have newer mail
  bool had_initial_fetch() const { return entries.has_value() && !needs_fetch; }

  // Reads the packed list that a fetch returns. Mail of unknown types is left out. A broken list throws and
  // changes nothing.
  void init(std::string_view packed, runtime::Log& log);
  void removeDeleted();
};

}  // namespace lobby
