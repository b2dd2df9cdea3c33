#include "lobby/shop/vip_subscriptions.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/shop/paid_requests.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr;

static constexpr char fetch_subscriptions[] = "user.fetch_inapp_subscriptions";

bool VipSubscriptions::areSold() const {
  return client_.store.inappCapabilities() & platform::InappPlatformCapabilities::HAS_SUBSCRIPTIONS;
}

void VipSubscriptions::fetchAndShow(const std::function<void()>& on_failure) {
  const auto on_answer = [this, on_failure](const RecordPtr& answer) {
    if (!answer) return on_failure();
    store(answer);
    showFetched();
  };
  client_.requests.modalServerRequest(fetch_subscriptions, Record::object(), on_answer);
}

// Stores the player's subscriptions, and until when they make the player a VIP.
void VipSubscriptions::store(const RecordPtr& answer) {
  const Record& vip_ends_ms = member(*answer, "vip_ends_ms");  // null if the player isn't VIP
  std::optional<double> vip_ends;                              // in seconds
  if (!vip_ends_ms.is_null()) vip_ends = runtime::toNumber(vip_ends_ms) * 0.001;
  client_.session->user.adjustVipStatus(vip_ends);
  fetched_ = answer;
}

void VipSubscriptions::showFetched() {
  const Record& subscriptions = member(*fetched_, "subscriptions");  // by their id in the store
  std::optional<platform::InappSubscription> active;
  const bool has_subscription = subscriptions.is_object() && !subscriptions.empty();
  if (has_subscription) {
    const auto first = subscriptions.begin();
    active.emplace(/*platform_id=*/first.key(), /*data=*/first.value());
  }
  const auto on_click = [this](platform::InappSubscriptionAction action, const std::string& id) {
    subscribe(action, id);
  };
  const platform::InappSubscription* active_or_null = active ? &active.value() : nullptr;
  client_.screens.get<Screen_Shop>().showSubscriptions(client_.prices->category("vip"), active_or_null,
                                                       client_.store.logo(), on_click);
}

// Returns the event that is reported when the player has changed the subscription.
static Metric::Id metricOf(platform::InappSubscriptionAction action) {
  using enum platform::InappSubscriptionAction;
  if (action == CREATE) return Metric::VIPSUB_CREATED;
  if (action == CANCEL) return Metric::VIPSUB_CANCELLED;
  return Metric::VIPSUB_RESUMED;
}

// Asks the store to change the subscription, and then the server for the result.
void VipSubscriptions::subscribe(platform::InappSubscriptionAction action, const std::string& id) {
  on_processed_.cancel();  // of an earlier request, since the store only answers the last one
  on_processed_ = client_.completion([this] { resumeWaitingCaller(); });

  const auto on_fetched = [this, on_processed = on_processed_](const RecordPtr& answer) {
    onChanged(answer);
    on_processed();  // does nothing if a later request has cancelled it
  };
  const auto on_store_closed = [this, action, on_fetched](const std::string* subscription) {
    const bool is_confirmed = subscription && !subscription->empty();
    if (is_confirmed) client_.track.CustomEvent(metricOf(action));
    // The server is asked even if the store reports no subscription, since a confirmation may have got lost.
    requestUntilAnswered(client_, fetch_subscriptions, Record::object(), on_fetched);
  };
  client_.store.subscriptionAction(action, id, on_store_closed);
}

// Called with the player's subscriptions after the store has closed.
void VipSubscriptions::onChanged(const RecordPtr& answer) {
  store(answer);
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  const bool is_shop_open = client_.frame.screen() == &screen;  // the player may have left it by now
  const bool is_vip_shown = screen.activeCategory() == ShopItemType::CATEGORY_VIP;
  if (is_shop_open && is_vip_shown) showFetched();
}

void VipSubscriptions::callWhenDecided(const runtime::Done& resume_caller) {
  const bool is_processing = static_cast<bool>(on_processed_);
  if (!is_processing) return resume_caller();
  waiting_caller_.resume.cancel();  // from an earlier visit to the shop
  waiting_caller_ = {.screen = client_.frame.screen(), .resume = resume_caller};
}

// Called when the result of a subscription is there.
void VipSubscriptions::resumeWaitingCaller() {
  const WaitingCaller caller = std::exchange(waiting_caller_, {});
  if (caller.resume) resumeWhenIdle(caller);
}

// Waits until the player has closed all dialogs. If the player leaves the screen instead, it isn't resumed.
void VipSubscriptions::resumeWhenIdle(const WaitingCaller& caller) {
  const auto try_to_resume = [this, caller] {
    constexpr bool call_again = true, done = false;
    if (!caller.resume) return done;  // the session has ended
    const bool has_player_left = client_.frame.screen() != caller.screen;
    if (has_player_left) {
      caller.resume.cancel();  // callbacks that are neither called nor cancelled are reported as errors
      return done;
    }
    if (!client_.frame.isIdle()) return call_again;
    caller.resume();
    return done;
  };
  client_.loop.task.runEachFrame(try_to_resume);
}

}  // namespace lobby
