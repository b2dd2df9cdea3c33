// Replaces a phone's store on a computer: it sells what the game server lists, and takes no money.
#pragma once

#include <filesystem>

#include "core/language.h"
#include "platform/inapp_purchase.h"
#include "platform/local_extension.h"
#include "platform/payment_receipts.h"
#include "runtime/http_client.h"

namespace platform {

class TestStore {
 public:
  // `device` asks the player to confirm each purchase. Receipts are stored in `folder`.
  TestStore(runtime::Application& application, runtime::HttpClient& http, LocalExtension& device,
            const core::Language& language, std::string server, std::filesystem::path folder);
  ~TestStore();

  using AnswerCallback = LocalExtension::StoreCallback;
  // Buys without asking the player. The answer comes after the first attempt to book the purchase on the
  // server, which is repeated until it succeeds. It is null if the receipt couldn't be written.
  void pay(const std::string& product, const std::string& payload, const AnswerCallback& answer);
  // Answers with the subscription's id, or with null if nothing has changed.
  void subscribe(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                 const AnswerCallback& answer);

 private:
  // The store opens when all tasks have been completed, or after a timeout.
  struct Opening {
    AnswerCallback answer;
    int numPendingTasks;
  };
  void open(const AnswerCallback& answer);
  void finishTask();
  void finishOpening();
  void answerWithPrices(const AnswerCallback& answer);
  void fetchPrices(std::function<void()> onFetched);

  using DecisionCallback = std::function<void(bool isConfirmed)>;
  void purchase(const std::string& product, const std::string& payload, const AnswerCallback& answer);
  void confirm(const std::string& product, const DecisionCallback& onDecided);
  void askForConfirmation(const std::string& productId, const DecisionCallback& onDecided);
  void reportClosedStore(const DecisionCallback& onDecided);
  const runtime::Record* findProduct(const std::string& id) const;
  std::string nameOf(const runtime::Record& product) const;
  void changeSubscription(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                          const AnswerCallback& answer);

  runtime::Application& application_;
  runtime::HttpClient& http_;
  LocalExtension& device_;
  const core::Language& language_;
  const std::string server_;
  PaymentReceipts receipts_;
  runtime::RecordPtr prices_;  // null if the store is closed or hasn't answered
  runtime::HttpCall fetching_, subscribing_;
  std::optional<Opening> opening_;  // not set before the start, and once the store is open
  runtime::DelayedCall openTimeout_;
};

}  // namespace platform
