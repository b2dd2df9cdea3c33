#include "server/test_services.h"

#include <nlohmann/json.hpp>

#include "server/clean_text.h"
#include "server/game.h"
#include "server/orders.h"
#include "server/products.h"
#include "server/refusal.h"
#include "server/store.h"
#include "server/subscriptions.h"

using runtime::Record;

namespace server {

bool TestServices::serve(HttpServer::Exchange& exchange) {
  const std::string& path = exchange.path;
  if (path == "/store/prices") {
    exchange.answer(storePrices(game_.rules).dump());
  } else if (path == "/store/payments") {
    const auto savePayment = [this](const Record& payment) {
      bookPayment(game_, payment);
      return std::string("booked");
    };
    serveStore(exchange, savePayment);
  } else if (path == "/store/subscriptions") {
    serveStore(exchange, [this](const Record& change) { return changeSubscription(game_, change); });
  } else if (path == "/payments/gp.php") {
    const bool paid = isPaid(game_, exchange.parameter("transid"), exchange.parameter("orderid"));
    exchange.answer(paid ? "true" : "false");
  } else {
    return serveImages(exchange);
  }
  return true;
}

// Keeps the pictures that clients upload, and sends them to others. Returns false for other requests, and if
// there is no such picture.
bool TestServices::serveImages(HttpServer::Exchange& exchange) {
  const std::string& path = exchange.path;
  const bool isUpload = path == "/images/upload.php" && exchange.method == "POST";
  if (isUpload) {
    const bool isAccepted = images_.upload(exchange.parameter("filename"), exchange.body);
    exchange.answer(/*body=*/"", /*status=*/isAccepted ? 200 : 400);
    return true;
  }

  static constexpr std::string_view folder = "/images/", ending = ".jpg";
  const bool isPicture = path.starts_with(folder) && path.ends_with(ending);
  if (!isPicture) return false;
  const std::size_t nameLength = path.size() - folder.size() - ending.size();
  const std::string name = path.substr(folder.size(), nameLength);
  const std::string* picture = images_.find(name);
  if (!picture) return false;
  exchange.headers["Content-Type"] = "image/jpeg";
  exchange.answer(*picture);
  return true;
}

// Parses a store's report. Throws a Refusal if that isn't possible.
static Record parseReport(const HttpServer::Exchange& exchange) {
  Record report;
  try {
    report = exchange.json();
  } catch (const std::exception& error) {
    throw Refusal(messageForLog(error));
  }
  rejectUnless(report.is_object(), "a payment has to be a JSON object");
  return report;
}

// Saves a store's report of a payment or a subscription, and confirms it only then: the store repeats reports
// that aren't confirmed. `saveReport` returns the answer.
void TestServices::serveStore(HttpServer::Exchange& exchange,
                              const std::function<std::string(const Record& report)>& saveReport) {
  try {
    const Record report = parseReport(exchange);
    std::string answer;
    const auto save = [&] { answer = saveReport(report); };
    game_.database.durably([&] { game_.runTransaction(save); });
    exchange.answer(answer);
  } catch (const Refusal& refusal) {
    game_.log.write(std::string("Rejected a payment: ") + refusal.what());
    exchange.answer(refusal.what(), /*status=*/400);
  } catch (const std::exception& error) {
    game_.log.write(std::string("Can't credit a payment: ") + error.what());
    exchange.answer(/*body=*/"", /*status=*/500);
  }
}

}  // namespace server
