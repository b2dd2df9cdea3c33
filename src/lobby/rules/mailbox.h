// The player's mail. The server writes it; its type determines its text and what the player can do.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/language.h"
#include "runtime/log.h"
#include "runtime/record.h"

namespace lobby {

struct ReceivedMail {
  struct Resource {
    std::string type;  // a ResourceType
    std::uint32_t amount = 0;
  };

  std::string id, type;
  double time_sent_ms = 0;  // Unix time
  std::string sender_qvuid, sender_name;
  std::string sender_avatar_url;     // for mail from a clan, the code of the clan's logo
  runtime::RecordPtr attachment;     // the values that the text mentions; null if it has none
  std::optional<Resource> resource;  // a reward for accepting the mail
  bool deleted = false;              // shown in grey until the mailbox is opened again
  bool accepted = false;             // it was deleted because the player accepted it

  std::uint32_t flags() const;  // Mailbox::Flag bits; 0 if the type is unknown
  std::string_view subject(const core::Language& language) const;
  // Returns the text, which may contain values from the attachment.
  std::string body(const core::Language& language) const;
};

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
