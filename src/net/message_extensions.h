// What a session adds to its messages: acknowledgements, a signature over the data, and whether the player is
// in a battle.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <utility>

#include "runtime/record.h"

namespace net {

class BayeuxClient;

inline constexpr std::size_t maxMessagesPerRequest = 20;  // servers reject requests with more

// Can read and change every message before it is sent or handled.
class MessageExtension {
 public:
  virtual ~MessageExtension() = default;
  virtual void registered(const std::string& /*name*/, BayeuxClient& /*session*/) {}
  virtual void unregistered() {}
  virtual void outgoing(runtime::Record&) {}
  virtual void incoming(runtime::Record&) {}
};

// Acknowledges received messages, so that the server resends lost ones.
class AckExtension : public MessageExtension {
 public:
  void registered(const std::string&, BayeuxClient& session) override { session_ = &session; }
  void unregistered() override { session_ = nullptr; }
  void outgoing(runtime::Record& message) override;
  void incoming(runtime::Record& message) override;
  bool serverResends() const { return serverSupportsAcks_; }

 private:
  BayeuxClient* session_ = nullptr;
  bool serverSupportsAcks_ = false;
  int ackId_ = -1;  // the number to acknowledge, from the last reply to a poll
};

class SignatureExtension : public MessageExtension {
 public:
  void outgoing(runtime::Record& message) override;

  // Returns a decimal hash of the record's strings and whole numbers, which doesn't depend on their order.
  // The hash needs no secret, so it doesn't prove who has sent the data.
  static std::string signRequest(const runtime::Record& data);
};

// Tells the server with each poll whether the player is in a battle. Otherwise a different device of the
// player could end the battle when it wakes from standby.
class FightsExtension : public MessageExtension {
 public:
  explicit FightsExtension(std::function<bool()> fights) : isFighting_(std::move(fights)) {}
  void outgoing(runtime::Record& message) override;

 private:
  std::function<bool()> isFighting_;
};

}  // namespace net
