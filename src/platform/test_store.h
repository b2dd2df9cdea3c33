// Stands in for a phone's store on a computer: sells what the game server lists, and takes no money. What was
// bought arrives, whatever crashes: its receipt stays on the disk until the server has booked it.
#pragma once

#include <filesystem>
#include <map>

#include "core/language.h"
#include "platform/inapp_purchase.h"
#include "platform/local_extension.h"
#include "runtime/http_client.h"

namespace platform {

class TestStore {
 public:
  // Receipts lie in the folder. `device` asks the player.
  TestStore(runtime::Application& application, runtime::HttpClient& http, LocalExtension& device,
            const core::Language& language, std::string server, std::filesystem::path folder);

  // Whatever the server has to book. The answer comes after the first attempt, which is repeated until it
  // has; none: it couldn't even be written down.
  using AnswerCallback = LocalExtension::StoreCallback;
  void pay(const std::string& product, const std::string& payload, const AnswerCallback& answer);
  // The answer is the subscription's id; none: nothing has changed.
  void subscribe(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                 const AnswerCallback& answer);

 private:
  struct Booking {
    runtime::HttpCall call;
    runtime::DelayedCall again;
    double retryDelay = 1000;
  };

  void open(const AnswerCallback& answer);
  void fetchPrices(std::function<void()> then);
  void purchase(const std::string& product, const std::string& payload, const AnswerCallback& answer);
  void book(const std::filesystem::path& receipt, std::function<void()> tried);
  void confirmPurchase(const std::string& product, const AnswerCallback& answer,
                       const std::function<void()>& buy);
  std::string nameOf(const runtime::Record& product) const;

  runtime::Application& application_;
  runtime::HttpClient& http_;
  LocalExtension& device_;
  const core::Language& language_;
  const std::string server_;
  const std::filesystem::path folder_;
  runtime::RecordPtr prices_;  // none: the store is closed, or hasn't answered
  runtime::HttpCall fetching_, subscribing_;
  runtime::DelayedCall openTimeout_;
  std::map<std::filesystem::path, Booking> bookings_;  // that the server hasn't confirmed
};

}  // namespace platform
