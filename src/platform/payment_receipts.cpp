/*
 * Keeps each purchase in a file of its own while it is posted to the server. Both new and leftover
 * receipts go through send, and the answer decides what follows: a booked receipt is deleted, a
 * rejected one is renamed, and after any other answer a timer leads back to send. The entry in
 * bookings_ holds a receipt's call, timer and delay between attempts, and is erased once the
 * receipt is settled.
 */
#include "platform/payment_receipts.h"

#include <algorithm>
#include <memory>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "runtime/application.h"
#include "runtime/crypto.h"
#include "runtime/file.h"
#include "runtime/record.h"

namespace platform {

using runtime::Record;

static constexpr double longestRetryDelay = 60000;  // milliseconds

PaymentReceipts::PaymentReceipts(runtime::Application& application, runtime::HttpClient& http,
                                 std::string serverUrl, std::filesystem::path folder)
    : application_(application), http_(http), serverUrl_(std::move(serverUrl)), folder_(std::move(folder)) {}

void PaymentReceipts::add(const std::string& product, const std::string& payload,
                          std::function<void()> onTried) {
  std::filesystem::create_directories(folder_);
  const std::string id = runtime::randomHexDigits();
  const std::filesystem::path receipt = folder_ / (id + ".receipt");
  // The id is stored in the file, so every attempt sends the same one, even after a restart.
  const Record payment{{"id", id}, {"product", product}, {"payload", payload}};
  runtime::writeDurably(receipt, payment.dump());
  send(receipt, std::move(onTried));
}

void PaymentReceipts::sendAll(const std::function<void()>& onTried) {
  std::vector<std::filesystem::path> receipts;
  std::error_code ignored;  // before the first purchase, there is no such folder
  for (const auto& entry : std::filesystem::directory_iterator(folder_, ignored)) {
    const std::filesystem::path& file = entry.path();
    if (file.extension() == ".receipt") receipts.push_back(file);
  }
  // Without receipts countDown would never run, so the caller is answered here.
  if (receipts.empty()) return onTried();

  // Set to the full number before the first send, because send calls back at once if a file can't
  // be read. With three receipts it goes from 3 to 0, and onTried runs once.
  const auto numUntried = std::make_shared<std::size_t>(receipts.size());
  const auto countDown = [numUntried, onTried] {
    --*numUntried;
    if (*numUntried == 0) onTried();
  };
  for (const std::filesystem::path& receipt : receipts) send(receipt, countDown);
}

// Sends a receipt to the server. Also called to try it again.
void PaymentReceipts::send(const std::filesystem::path& receipt, std::function<void()> onTried) {
  std::string payment;
  try {
    payment = runtime::readFile(receipt);
    const bool isReceipt = runtime::parseOrNull(payment).is_object();
    if (!isReceipt) throw std::runtime_error("not a receipt");
  } catch (const std::exception& error) {
    setAside(receipt, error.what());
    return onTried();
  }
  const auto onAnswer = [this, receipt, onTried](const runtime::HttpAnswer& answer) {
    handleAnswer(receipt, answer);
    onTried();
  };
  const runtime::HttpRequest request{.url = serverUrl_ + "store/payments",
                                     .method = "POST",
                                     .headers = {{"Content-Type", "application/json"}},
                                     .body = payment};
  // The first attempt creates the entry, with a delay of 1000. A retry finds it again, and with it
  // the increased delay.
  bookings_[receipt].call = http_.send(request, onAnswer);
}

// Called when the server has answered a receipt, or couldn't be reached. In the latter case, the receipt is
// sent again after a delay, which doubles with each attempt.
void PaymentReceipts::handleAnswer(const std::filesystem::path& receipt, const runtime::HttpAnswer& answer) {
  // Status 200 alone isn't enough: with any other body the receipt is kept and sent again.
  const bool isBooked = answer.status == 200 && answer.body == "booked";
  const bool isRejected = answer.status == 400;
  if (isBooked) {
    std::error_code ignored;
    std::filesystem::remove(receipt, ignored);
    bookings_.erase(receipt);
  } else if (isRejected) {
    setAside(receipt, answer.body);
  } else {
    Booking& booking = bookings_[receipt];
    const auto ignoreResult = [] {};  // nobody waits for further attempts
    const auto tryAgain = [this, receipt, ignoreResult] { send(receipt, ignoreResult); };
    booking.nextAttempt = {application_.timers, booking.retryDelay, tryAgain};
    // The waits are 1000, 2000, 4000, 8000, 16000 and 32000 milliseconds, then 60000 each time,
    // since 64000 is above the limit.
    booking.retryDelay = std::min(2 * booking.retryDelay, longestRetryDelay);
  }
}

// Renames a receipt that can't be booked, so that it isn't sent again.
void PaymentReceipts::setAside(const std::filesystem::path& receipt, const std::string& fault) {
  application_.log.write(receipt.string() + " is ignored: " + fault);
  std::error_code ignored;
  // The name then ends in ".receipt.refused", whose extension is ".refused", so sendAll skips the
  // file while its content stays on the disk.
  std::filesystem::rename(receipt, receipt.string() + ".refused", ignored);
  bookings_.erase(receipt);
}

}  // namespace platform
