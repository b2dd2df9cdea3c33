// What a session adds to its messages: how much of the answers arrived, a signature over the data, and
// whether the player fights.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <utility>

#include "runtime/record.h"

namespace net {

class BayeuxClient;

inline constexpr std::size_t mostMessages = 20;  // that a server takes in one request

// Sees every message before it leaves and as it comes in.
class MessageExtension {
 public:
  virtual ~MessageExtension() = default;
  virtual void registered(const std::string& /*name*/, BayeuxClient& /*session*/) {}
  virtual void unregistered() {}
  virtual void outgoing(runtime::Record&) {}
  virtual void incoming(runtime::Record&) {}
};

// With acknowledgement the server sends again what got lost on its way.
class AckExtension : public MessageExtension {
 public:
  void registered(const std::string&, BayeuxClient& session) override { session_ = &session; }
  void unregistered() override { session_ = nullptr; }
  void outgoing(runtime::Record& message) override;
  void incoming(runtime::Record& message) override;
  bool serverResends() const { return serverSupportsAcks_; }  // the server of this session

 private:
  BayeuxClient* session_ = nullptr;
  bool serverSupportsAcks_ = false;
  int ackId_ = -1;  // of the last connect reply that arrived
};

class SignatureExtension : public MessageExtension {
 public:
  void outgoing(runtime::Record& message) override;

  // Decimal. Texts and whole numbers count, whatever their order; anybody can compute it.
  static std::string signRequest(const runtime::Record& data);
};

// Each poll says whether he is in a battle, which a device that only wakes mustn't end.
class FightsExtension : public MessageExtension {
 public:
  explicit FightsExtension(std::function<bool()> fights) : isFighting_(std::move(fights)) {}
  void outgoing(runtime::Record& message) override;

 private:
  std::function<bool()> isFighting_;
};

}  // namespace net
