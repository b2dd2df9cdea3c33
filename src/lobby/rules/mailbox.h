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

  std::optional<std::vector<ReceivedMail>> entries;  // not set until the first fetch
  bool had_initial_fetch() const { return entries.has_value(); }
  bool has_unfetched_mail = false;    // the server has announced new mail; shown to the player
  bool may_have_missed_mail = false;  // an announcement may have got lost, since the connection was broken
  bool isUpToDate() const { return had_initial_fetch() && !has_unfetched_mail && !may_have_missed_mail; }

  // Replaces the entries by the packed list that a fetch returns. Mail of unknown types is left out. A broken
  // list throws and changes nothing.
  void init(std::string_view packed, runtime::Log& log);
  void removeDeleted();  // mail that the player has deleted stays in `entries` until then
};

}  // namespace lobby
