#include "server/store.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/game.h"
#include "server/goods.h"
#include "server/orders.h"
#include "server/products.h"
#include "server/videos.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr char waitingPayments[] = "payments";  // field of a player's record, oldest first

// Payments

Player& payerOf(Game& game, const Record& report) {
  const std::string payload = toText(member(report, "payload"));  // such as "fb;12345;...", for "fb@12345"
  const std::vector<std::string> parts = runtime::split(payload, ";");
  rejectUnless(parts.size() == 4, "the payment names no player");
  const std::string id = parts[0] + "@" + parts[1];
  return game.player(id);
}

void bookPayment(Game& game, const Record& payment) {
  static constexpr std::size_t longestId = 64;
  const std::string id = toText(member(payment, "id"));
  const std::string product = toText(member(payment, "product"));
  rejectUnless(!id.empty() && id.size() <= longestId, "a payment without an id");
  const bool isRepeated = game.database.find(Database::Table::payments, id).has_value();
  if (isRepeated) return;

  const bool isVideo = product == watchedVideo;
  rejectUnless(isVideo || findProduct(game.rules, product).isForSale(), "no such product");
  Player& player = payerOf(game, payment);
  Record waiting{{"id", id}, {"product", product}, {"time", player.now}};
  if (isVideo) {
    // Those of purchases are added when the client asks for them.
    waiting["goods"] = goodsForVideo(game.rules, endVideo(player));
    waiting["goods"]["id"] = id;
  } else {
    waiting["entry"] = findProduct(game.rules, product).entry;  // for `soldProduct`
  }
  player.record[waitingPayments].push_back(std::move(waiting));
  closeOrder(game, player, product);
  game.database.save(Database::Table::payments, id, {{"player", player.id}, {"product", product}});
}

// Returns the product as it was sold, because the price list may have changed since then.
static Product soldProduct(const Rules& rules, const Record& payment) {
  const Product product = findProduct(rules, toText(payment["product"]));
  const Record& soldEntry = member(payment, "entry");
  const bool isOldRecord = soldEntry.is_null();  // earlier servers didn't save the entry
  if (isOldRecord) return product;
  return {product.category, product.place, soldEntry};
}

// Remembers that the player has paid with real money, and how much.
static void countDonation(const Rules& rules, Player& player, const Record& payment) {
  static constexpr std::uint32_t payerFlag = 1 << 2;
  Record& user = player.user();
  const std::uint32_t flags = toUnsigned(member(user, UserKey::FLAGS));
  user[UserKey::FLAGS] = flags | payerFlag;
  user[LoginKey::LAST_DONATION_MS] = payment["time"];

  const Product product = soldProduct(rules, payment);
  const std::uint32_t cents = toUnsigned(member(product.entry, "price"));
  if (cents > 0) increase(player.record["donation_value"], cents);
}

// Delivery of the goods

Record nextGoods(Game& game, Player& player) {
  if (member(player.record, waitingPayments).empty()) return nullptr;
  Record& oldest = player.record[waitingPayments][0];
  // Random contents are drawn only once, even if they are delivered several times.
  const bool isDrawn = oldest.contains("goods");
  if (!isDrawn) {
    const Product product = soldProduct(game.rules, oldest);
    oldest["goods"] = goodsOf(game, player, product);
    oldest["goods"]["id"] = oldest["id"];
  }
  return oldest["goods"];
}

void confirmGoods(Game& game, Player& player, const std::string& paymentId) {
  if (member(player.record, waitingPayments).empty()) return;
  Record& payments = player.record[waitingPayments];
  const auto isConfirmed = [&](const Record& payment) {
    const bool wasSent = payment.contains("goods");  // `nextGoods` adds them when it sends them
    return payment["id"] == paymentId && wasSent;
  };
  const auto confirmed = std::ranges::find_if(payments, isConfirmed);
  if (confirmed == payments.end()) return;
  const Record payment = std::move(*confirmed);
  payments.erase(confirmed);

  const bool isPurchase = payment["product"] != watchedVideo;
  if (isPurchase) countDonation(game.rules, player, payment);
  giveGoods(game, player, payment["goods"]);
}

}  // namespace server
