#include "lobby/events/warlock.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/events/event_cards.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_warlock_event.h"

namespace lobby {

using runtime::member, runtime::toNumber, runtime::toText, runtime::toUnsigned;

Warlock::Warlock(Client& client) : client_(client) {
  client.navigator.showWarlock = [this] { showWarlock(); };
}

std::uint32_t Warlock::price() const {
  return client_.session->server_vars.WEEKLYEVENT_WARLOCK_CATALYSTS_PRICE;
}

std::string Warlock::findTarget() const {
  GameSession& session = *client_.session;
  const WeeklyEvent* event = session.active_weeklyevent();
  const ItemIds cards = missingCards(session.user, session.items.warlock_cards);
  if (!event || event->type != WeeklyEventType::WARLOCK || cards.empty()) return "";
  return cards[runtime::PRNG(currentHour(session)).nextUnsignedInt() % cards.size()];
}

void Warlock::refill_attempt() {
  target_ = findTarget();
  if (!target_.empty() && client_.session->user.weeklyEventAttemptAllowed()) {
    const auto* card = client_.items.find<InventoryUnitCardSKU>(target_);
    client_.screens.get<Screen_WarlockEvent>().fillup({}, card, price());
  } else {
    showWaiting(false);
  }
}

// Shows the time until the next attempt, or no time if there won't be one.
void Warlock::showWaiting(bool after_reveal) {
  GameSession& session = *client_.session;
  std::optional<double> next = session.user.nextWeeklyEventAttemptTime();
  if (findTarget().empty() || next >= session.active_weeklyevent()->finish_time) next.reset();
  client_.screens.get<Screen_WarlockEvent>().fillup(next, nullptr, price(), after_reveal);
}

void Warlock::showWarlock() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_gamble, [this] { bet(); });
  frame.onClick(screen.btn_catalysts_info,
                [this] { client_.navigator.showShop(ShopItemType::CATEGORY_CATALYSTS, {}); });
  for (std::size_t cup = 0; cup < screen.reveal_buttons.size(); ++cup) {
    frame.onClick(*screen.reveal_buttons[cup], [this, cup] { on_reveal(cup); });
  }
  const auto tick = [this, &screen] {
    const User& user = client_.session->user;
    screen.update(user.catalysts());
    if (!screen.attemptBlocked() || !user.weeklyEventAttemptAllowed()) return;
    refill_attempt();
    if (!target_.empty()) client_.gui.sounds.Play("restocking");
  };
  frame.showScreen(screen, {.fill = [this] { prize_ ? shuffle() : refill_attempt(); },
                            .on_tick = tick,
                            .on_end = [this] { prize_.reset(); }});
}

void Warlock::bet() {
  client_.purchases.showPurchaseConfirmation(
      price(), CurrencyType::CURRENCY_CATALYSTS, [this](bool paid, const Requests::Price& agreed) {
        if (!paid) return;
        client_.gui.sounds.Play("gui_purchase_complete");
        client_.screens.get<Screen_WarlockEvent>().btn_gamble.visible = false;
        client_.requests.modalCommand(
            "misc", "start_weeklyevent_warlock_session", {{"target_card_id", target_}}, agreed,
            [this](const runtime::RecordPtr& answer) {
              if (!answer) return refill_attempt();  // if the player bets again, the lost answer arrives
              User& user = client_.session->user;
              user.resetWeeklyEventCooldown(toNumber(member(*answer, "new_cd_ms")) * 0.001);
              user.adjustCatalysts(toUnsigned(member(*answer, "catalysts")));
              prize_ = toText(member(*answer, "card_id"));
              if (!prize_->empty()) {
                user.appendConquestCardShards(*prize_, toUnsigned(member(*answer, "shards_gain")));
              }
              shuffle();
            });
      });
}

// Shuffles the cups. Called again if the player opens another view before choosing one.
void Warlock::shuffle() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  screen.fillup({}, client_.items.find<InventoryUnitCardSKU>(target_), price());
  screen.btn_gamble.visible = false;
  screen.btn_back.setEnabled(false);
  screen.animateGamble();
}

void Warlock::on_reveal(std::size_t cup) {
  client_.gui.sounds.Play("prize_mystery");
  const std::string prize = std::exchange(prize_, std::nullopt).value_or("");
  const bool won = !prize.empty();
  client_.screens.get<Screen_WarlockEvent>().reveal(cup, won, [this, won, prize] {
    client_.gui.sounds.Play(won ? "win" : "gong");
    if (won) showShards(client_, prize);
    showWaiting(true);
  });
}

}  // namespace lobby
