// The player's mail. The server writes it; the subject says which text it has and what can be done with it.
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
  std::string sender_avatar_url;     // of a clan: the code of its logo
  runtime::RecordPtr attachment;     // the facts that its text tells; none if it has none
  std::optional<Resource> resource;  // a reward for who accepts it
  bool deleted = false;              // greyed out until the mailbox is opened again
  bool accepted = false;             // it went since he has taken what it brings

  std::uint32_t flags() const;  // of Mailbox; 0 if the type is unknown
  std::string_view subject(const core::Language& language) const;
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
  std::optional<std::vector<ReceivedMail>> entries;  // none until the first fetch
  bool needs_fetch = false;                          // the server may hold others by now
  bool had_initial_fetch() const { return entries.has_value() && !needs_fetch; }

  // Takes the list of a fetch, packed as it comes. Mails of an unknown kind are left out; a broken list is an
  // error and changes nothing.
  void init(std::string_view packed, runtime::Log& log);
  void removeDeleted();
};

}  // namespace lobby
