#include "platform/test_store.h"

#include <fcntl.h>
#include <unistd.h>

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "platform/local_extension.h"
#include "runtime/file.h"
#include "runtime/text.h"

namespace platform {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

static constexpr double patience = 1000, longestPause = 60000;  // milliseconds

TestStore::TestStore(runtime::Application& application, runtime::HttpClient& http, LocalExtension& device,
                     const core::Language& language, std::string server, std::filesystem::path folder)
    : application_(application),
      http_(http),
      device_(device),
      language_(language),
      server_(std::move(server)),
      folder_(std::move(folder)) {
  device.answerStoreCall = [this](const std::string& name, const LocalExtension::Arguments& arguments,
                                  const AnswerCallback& answer) {
    if (name == "InitializeInappPurchaseSystem") {
      open(answer);
    } else if (name == "PurchaseItem") {
      purchase(toText(arguments.at(0)), toText(arguments.at(1)), answer);
    } else {
      return false;
    }
    return true;
  };
}

// Opens the store. Old receipts are sent to the server first, so that the player has the items at the login.
// If the server doesn't respond in time, the game starts without waiting for it.
void TestStore::open(const AnswerCallback& answer) {
  const auto waiting = std::make_shared<int>(1);
  const auto goOn = [this, answer, waiting] {
    if (*waiting == 0 || --*waiting > 0) return;
    openTimeout_.cancel();
    const std::string prices = prices_ ? prices_->dump() : "";
    answer(prices_ ? &prices : nullptr);
  };
  std::error_code none;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, none)) {
    if (entry.path().extension() != ".receipt") continue;
    ++*waiting;
    book(entry.path(), goOn);
  }
  openTimeout_ = {application_.timers, patience, [waiting, goOn] {
                    if (*waiting == 0) return;
                    *waiting = 1;
                    goOn();
                  }};
  fetchPrices(goOn);
}

void TestStore::fetchPrices(std::function<void()> then) {
  fetching_ = http_.send({.url = server_ + "store/prices"}, [this, then](const runtime::HttpAnswer& answer) {
    Record prices = runtime::parseOrNull(answer.body);
    if (answer.status == 200 && member(prices, "pricelist").is_array()) {
      prices_ = runtime::share(std::move(prices));
    }
    then();
  });
}

// Purchases

std::string TestStore::nameOf(const Record& product) const {
  const Record& description = member(product, "description");
  if (description.is_string()) return toText(description);
  if (const Record& text = member(description, std::string(language_.code())); text.is_string()) {
    return toText(text);
  }
  constexpr std::uint32_t emeralds = 1;  // the number of the currency that players buy
  const auto amount = static_cast<std::int32_t>(toUnsigned(member(product, "amount")));
  if (toText(member(product, "id")).starts_with("lottery.")) {
    return language_.trCount(amount, {"билет лотереи", "билета лотереи", "билетов лотереи"},
                             {"lottery ticket", "lottery tickets", "lottery tickets"});
  }
  return core::FormatVerbalPrice(language_, emeralds, amount, core::GrammaticalCase::nominative);
}

void TestStore::purchase(const std::string& product, const std::string& payload,
                         const AnswerCallback& answer) {
  confirmPurchase(product, answer, [=, this] { pay(product, payload, answer); });
}

void TestStore::confirmPurchase(const std::string& product, const AnswerCallback& answer,
                                const std::function<void()>& buy) {
  if (!device_.alert) return answer(nullptr);
  const std::string title(language_.tr("ПРОБНЫЙ МАГАЗИН", "TEST STORE"));
  if (!prices_) {
    return fetchPrices([=, this] {
      if (prices_) return confirmPurchase(product, answer, buy);
      device_.alert({title,
                     std::string(language_.tr("Магазин закрыт: игровой сервер запущен без него.",
                                              "The store is closed: the game server runs without it.")),
                     {"OK"},
                     [answer](int) { answer(nullptr); }});
    });
  }
  for (const Record& entry : (*prices_)["pricelist"]) {
    if (member(entry, "id") != product) continue;
    return device_.alert(
        {title,
         language_.tr("%1 за %2.\n\nЭто проба: деньги не списываются. Купить?",
                      "%1 for %2.\n\nThis is a test: no money is taken. Do you want to buy it?",
                      {runtime::capitalized(nameOf(entry)), toText(member(entry, "display_price"))}),
         {std::string(language_.tr("НЕТ", "NO")), std::string(language_.tr("КУПИТЬ", "BUY"))},
         [answer, buy](int button) { button == 0 ? answer(nullptr) : buy(); }});
  }
  answer(nullptr);
}

void TestStore::subscribe(InappSubscriptionAction action, const std::string& id, const std::string& payload,
                          const AnswerCallback& answer) {
  const auto send = [=, this] {
    const Record change{{"action", static_cast<int>(action)}, {"id", id}, {"payload", payload}};
    subscribing_ = http_.send({.url = server_ + "store/subscriptions",
                               .method = "POST",
                               .headers = {{"Content-Type", "application/json"}},
                               .body = change.dump()},
                              [answer](const runtime::HttpAnswer& subscribed) {
                                answer(subscribed.status == 200 ? &subscribed.body : nullptr);
                              });
  };
  action == InappSubscriptionAction::CREATE ? confirmPurchase(id, answer, send) : send();
}

// Completes a purchase. Once its receipt is written, the purchase can't get lost.
void TestStore::pay(const std::string& product, const std::string& payload, const AnswerCallback& answer) {
  try {
    std::filesystem::create_directories(folder_);
    const std::string id = runtime::randomHexDigits();
    const std::filesystem::path receipt = folder_ / (id + ".receipt");
    runtime::writeDurably(receipt, Record{{"id", id}, {"product", product}, {"payload", payload}}.dump());
    book(receipt, [answer] {
      const std::string nothing;
      answer(&nothing);
    });
  } catch (const std::exception& error) {
    application_.log.write(std::string("the purchase failed: ") + error.what());
    answer(nullptr);
  }
}

// Sends the receipt until the server confirms or rejects it. `tried` is called after the first attempt, even
// if that has failed.
void TestStore::book(const std::filesystem::path& receipt, std::function<void()> tried) {
  std::string payment;
  const auto setAside = [this, receipt](const std::string& fault) {
    application_.log.write(receipt.string() + " is ignored: " + fault);
    std::error_code none;
    std::filesystem::rename(receipt, receipt.string() + ".refused", none);
    bookings_.erase(receipt);
  };
  try {
    payment = runtime::readFile(receipt);
    if (!runtime::parseOrNull(payment).is_object()) throw std::runtime_error("not a receipt");
  } catch (const std::exception& error) {
    setAside(error.what());
    return tried();
  }
  Booking& booking = bookings_[receipt];
  booking.call = http_.send({.url = server_ + "store/payments",
                             .method = "POST",
                             .headers = {{"Content-Type", "application/json"}},
                             .body = payment},
                            [this, receipt, setAside, tried](const runtime::HttpAnswer& answer) {
                              if (answer.status == 200 && answer.body == "booked") {
                                std::error_code none;
                                std::filesystem::remove(receipt, none);
                                bookings_.erase(receipt);
                              } else if (answer.status == 400) {
                                setAside(answer.body);
                              } else {
                                Booking& booking = bookings_[receipt];
                                booking.again = {application_.timers, booking.retryDelay,
                                                 [this, receipt] { book(receipt, [] {}); }};
                                booking.retryDelay = std::min(2 * booking.retryDelay, longestPause);
                              }
                              tried();
                            });
}

}  // namespace platform
