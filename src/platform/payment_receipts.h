// The receipts of purchases in the test store. Each stays on the disk until the game server has booked it, so
// that no purchase is lost in a crash.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>

#include "runtime/http_client.h"
#include "runtime/timer.h"

namespace platform {

// Receipts are sent until the server books or rejects them. Each `onTried` callback is called after the first
// attempt, even if that has failed.
class PaymentReceipts {
 public:
  PaymentReceipts(runtime::Application& application, runtime::HttpClient& http, std::string serverUrl,
                  std::filesystem::path folder);

  // Writes a receipt, and sends it. Throws if it can't be written.
  void add(const std::string& product, const std::string& payload, std::function<void()> onTried);
  // Sends all receipts that are left from earlier.
  void sendAll(const std::function<void()>& onTried);

 private:
  struct Booking {
    runtime::HttpCall call;
    runtime::DelayedCall nextAttempt;
    double retryDelay = 1000;
  };
  void send(const std::filesystem::path& receipt, std::function<void()> onTried);
  void handleAnswer(const std::filesystem::path& receipt, const runtime::HttpAnswer& answer);
  void setAside(const std::filesystem::path& receipt, const std::string& fault);

  runtime::Application& application_;
  runtime::HttpClient& http_;
  const std::string serverUrl_;  // ends in "/"
  const std::filesystem::path folder_;
  std::map<std::filesystem::path, Booking> bookings_;  // by receipt
};

}  // namespace platform
