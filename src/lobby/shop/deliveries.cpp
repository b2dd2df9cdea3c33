#include "lobby/shop/deliveries.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/shop/paid_requests.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

Deliveries::Deliveries(Client& client, std::function<void(const Record& answer)> on_confirmed)
    : client_(client), on_confirmed_(std::move(on_confirmed)) {}

void Deliveries::deliver(const Record& txn, const Callback& on_close) {
  const std::optional<CreditedGoods> new_goods = addToPlayer(txn);
  if (new_goods) {
    show(*new_goods, on_close);
  } else {
    on_close();
  }
}

void Deliveries::deliverWhenFree(const Record& txn) {
  const std::optional<CreditedGoods> new_goods = addToPlayer(txn);
  if (!new_goods) return;
  credited_.queue.push_back(*new_goods);
  showQueueWhenFree();
}

// Adds the goods to the player's data, and returns them. Not set if the transaction was delivered before.
std::optional<CreditedGoods> Deliveries::addToPlayer(const Record& txn) {
  const bool is_new_session = client_.session != credited_.session.lock();
  if (is_new_session) credited_ = {.session = client_.session};

  const std::string id = toText(member(txn, "id"));
  if (!id.empty()) {
    confirm(id);  // even if it is repeated, since the first confirmation may have got lost
    const bool is_new = credited_.ids.insert(id).second;
    if (!is_new) return {};
  }

  // Players who have paid see fewer advertisements. Even the reward for a video counts as a payment.
  client_.session->login->last_donation_time = client_.loop.clock.now();
  CreditedGoods goods(txn, client_.items);
  goods.addToPlayer(client_);
  return goods;
}

// Confirms that the items have arrived. Only then does the server add them to the player's record.
void Deliveries::confirm(const std::string& id) {
  const auto on_answer = [this](const RecordPtr& answer) {
    client_.requests.renewSession();  // the server's last data may not contain the items yet
    on_confirmed_(*answer);
  };
  requestUntilAnswered(client_, "user.poll_pending_transactions", {{"received", id}}, on_answer);
}

void Deliveries::show(const CreditedGoods& goods, const Callback& on_close) {
  credited_.is_showing = true;
  goods.show(client_, [this, on_close] { showNext(on_close); });
}

// Shows the goods of the next transaction, if one has arrived in the meantime. Otherwise calls `on_close`.
void Deliveries::showNext(const Callback& on_close) {
  credited_.is_showing = false;
  if (credited_.queue.empty()) return on_close();
  const CreditedGoods goods = runtime::takeFirst(credited_.queue);
  show(goods, on_close);
}

// Shows the goods in the queue, one transaction after another, as soon as nothing else occupies the player.
void Deliveries::showQueueWhenFree() {
  // While a transaction is shown, there is nothing to do here: when its dialogs close, the queue follows.
  const auto has_to_show = [this] { return !credited_.queue.empty() && !credited_.is_showing; };
  const auto can_end_waiting = [this, has_to_show] {
    // A lesson would keep the player from closing the dialog.
    const bool is_player_free = client_.frame.isIdle() && !client_.frame.tutorialRuns();
    return is_player_free || !has_to_show();
  };
  const auto show_queue = [this, has_to_show] {
    if (has_to_show()) showNext(/*on_close=*/[] {});
  };
  client_.callWhen(can_end_waiting, show_queue);
}

}  // namespace lobby
