#include "net/message_extensions.h"

#include <cmath>
#include <cstdint>
#include <map>
#include <nlohmann/json.hpp>

#include "net/bayeux_client.h"
#include "runtime/text.h"

using runtime::member, runtime::Record, runtime::toUtf16;

namespace net {

void AckExtension::outgoing(Record& message) {
  const Record& channel = message["channel"];
  if (channel == "/meta/handshake") {
    message["ext"]["ack"] = session_ && session_->ackEnabled;
    ackId_ = -1;
  } else if (channel == "/meta/connect" && serverSupportsAcks_) {
    message["ext"]["ack"] = ackId_;
  }
}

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

void SignatureExtension::outgoing(Record& message) {
  if (message["channel"] == "/meta/handshake") {
    message["ext"]["sig"] = true;
  } else if (const Record& data = member(message, "data"); !data.is_null()) {
    message["ext"]["sig"] = signRequest(data);
  }
}

std::string SignatureExtension::signRequest(const Record& data) {
  std::map<std::u16string, std::u16string> sortedFields;
  for (const auto& [name, value] : data.items()) {
    if (value.is_string()) {
      sortedFields[toUtf16(name)] = toUtf16(value.get_ref<const std::string&>());
    } else if (value.is_number()) {
      const double number = value.get<double>();
      const bool isWhole = std::trunc(number) == number;
      const bool has32Bits = number >= -0x1p31 && number < 0x1p32;  // signed or unsigned
      if (!isWhole || !has32Bits) continue;
      sortedFields[toUtf16(name)] = toUtf16(std::to_string(static_cast<std::int64_t>(number)));
    }
  }

  std::u16string text;
  for (const auto& [name, value] : sortedFields) text += name + value;
  return std::to_string(runtime::fnv1a(text));
}

void FightsExtension::outgoing(Record& message) {
  if (message["channel"] == "/meta/connect" && isFighting_()) message["ext"]["fights"] = true;
}

}  // namespace net
