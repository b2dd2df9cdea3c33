#include "net/message_extensions.h"

#include <cmath>
#include <cstdint>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>

#include "net/bayeux_client.h"
#include "runtime/text.h"

using runtime::member, runtime::Record, runtime::toUtf16;

namespace net {

// Asks for acknowledgements when the session logs in. After that, each poll acknowledges the messages that
// the last one has brought.
void AckExtension::outgoing(Record& message) {
  const Record& channel = message["channel"];
  if (channel == "/meta/handshake") {
    const bool isEnabled = session_ && session_->ackEnabled;
    message["ext"]["ack"] = isEnabled;
    ackId_ = -1;  // nothing has been received yet
  } else if (channel == "/meta/connect" && serverSupportsAcks_) {
    message["ext"]["ack"] = ackId_;
  }
}

// Reads from the replies whether the server supports acknowledgements, and which number to acknowledge.
void AckExtension::incoming(Record& message) {
  const Record& channel = member(message, "channel");
  const Record& ack = member(member(message, "ext"), "ack");
  if (channel == "/meta/handshake") {
    serverSupportsAcks_ = runtime::toBoolean(ack);
  } else if (channel == "/meta/connect" && serverSupportsAcks_) {
    const bool isSuccessful = member(message, "successful") == true;
    if (isSuccessful && ack.is_number()) ackId_ = runtime::toInteger(ack);
  }
}

// Announces signatures when the session logs in, and then signs all messages with data.
void SignatureExtension::outgoing(Record& message) {
  const bool isLogin = message["channel"] == "/meta/handshake";
  if (isLogin) {
    message["ext"]["sig"] = true;
    return;
  }
  const Record& data = member(message, "data");
  if (data.is_null()) return;
  const std::string signature = signRequest(data);
  message["ext"]["sig"] = signature;
}

// Returns the text by which a value is part of the signature. Not set for values that don't belong to it.
static std::optional<std::u16string> signedText(const Record& value) {
  if (value.is_string()) return toUtf16(value.get_ref<const std::string&>());
  if (!value.is_number()) return std::nullopt;

  const double number = value.get<double>();
  const bool isWhole = std::trunc(number) == number;
  const bool has32Bits = number >= -0x1p31 && number < 0x1p32;  // signed or unsigned
  if (!isWhole || !has32Bits) return std::nullopt;
  return toUtf16(std::to_string(static_cast<std::int64_t>(number)));
}

std::string SignatureExtension::signRequest(const Record& data) {
  std::map<std::u16string, std::u16string> sortedFields;
  for (const auto& [name, value] : data.items()) {
    const std::optional<std::u16string> text = signedText(value);
    if (text) sortedFields[toUtf16(name)] = *text;
  }

  std::u16string text;
  for (const auto& [name, value] : sortedFields) text += name + value;
  return std::to_string(runtime::fnv1a(text));
}

// Called before a message is sent. Polls tell the server that the player is in a battle, so that no other
// device of the player ends it.
void FightsExtension::outgoing(Record& message) {
  const bool isPoll = message["channel"] == "/meta/connect";
  if (isPoll && isFighting_()) message["ext"]["fights"] = true;
}

}  // namespace net
