// A mail that the server has written. Its type determines its text and what the player can do.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/language.h"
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
  bool accepted = false;             // whether the player's last choice was to accept it

  static bool isKnown(std::string_view type);  // whether this version of the game knows the type
  std::uint32_t flags() const;                 // Mailbox::Flag bits; 0 if the type is unknown
  std::string_view subject(const core::Language& language) const;
  // Returns the text, which may contain values from the attachment.
  std::string body(const core::Language& language) const;
};

}  // namespace lobby
