#include "lobby/events/warlock.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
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

std::string Warlock::findOfferedCard() const {
  GameSession& session = *client_.session;
  const WeeklyEvent* event = session.active_weeklyevent();
  const bool is_here = event && event->type == WeeklyEventType::WARLOCK;
  const ItemIds cards = session.user.missingCards(session.items.warlock_cards);
  if (!is_here || cards.empty()) return "";

  runtime::PRNG random(/*seed=*/session.currentHour());  // draws the same card during the whole hour
  const std::size_t index = random.nextUnsignedInt() % cards.size();
  return cards[index];
}

// Shows the card that the player can win with an attempt, or the time until the next attempt.
void Warlock::refill_attempt() {
  offered_card_ = findOfferedCard();
  const bool is_attempt_allowed = !offered_card_.empty() && client_.session->user.weeklyEventAttemptAllowed();
  if (is_attempt_allowed) {
    showOfferedCard();
  } else {
    showWaiting(/*after_reveal=*/false);
  }
}

void Warlock::showOfferedCard() {
  const auto* card = client_.items.find<InventoryUnitCardSKU>(offered_card_);
  client_.screens.get<Screen_WarlockEvent>().showOffer(*card, price());
}

// Shows the time until the next attempt, or no time if there won't be one. With `after_reveal`, the revealed
// statuette stays visible.
void Warlock::showWaiting(bool after_reveal) {
  GameSession& session = *client_.session;
  std::optional<double> next_attempt = session.user.nextWeeklyEventAttemptTime();
  const bool is_over = findOfferedCard().empty();  // the event has ended, or no card is left to win
  if (is_over) {
    next_attempt.reset();
  } else {
    const double event_end = session.active_weeklyevent()->finish_time;
    const bool is_too_late = next_attempt && *next_attempt >= event_end;
    if (is_too_late) next_attempt.reset();
  }
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  if (!after_reveal) screen.hideStatuettes();
  screen.showAbsence(next_attempt);
}

void Warlock::showWarlock() {
  setClickHandlers();
  // Called when the screen opens, and when the player returns to it from another view
  const auto fill = [this] {
    const bool has_to_choose_cup = hidden_prize_.has_value();  // the player has already paid
    if (has_to_choose_cup) {
      shuffle();
    } else {
      refill_attempt();
    }
  };
  const auto tick = [this] { updateScreen(); };
  const auto forget_prize = [this] { hidden_prize_.reset(); };
  client_.frame.showScreen(client_.screens.get<Screen_WarlockEvent>(),
                           {.fill = fill, .onTick = tick, .onEnd = forget_prize});
}

void Warlock::setClickHandlers() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_gamble, [this] { bet(); });
  frame.onClick(screen.btn_catalysts_info,
                [this] { client_.navigator.showShop(ShopItemType::CATEGORY_CATALYSTS, {}); });
  for (std::size_t cup = 0; cup < screen.reveal_buttons.size(); ++cup) {
    frame.onClick(*screen.reveal_buttons[cup], [this, cup] { on_reveal(cup); });
  }
}

// Called in each frame. When the time until the next attempt is over, offers a card again.
void Warlock::updateScreen() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  const User& user = client_.session->user;
  screen.update(user.catalysts());
  const bool is_waiting_over = screen.attemptBlocked() && user.weeklyEventAttemptAllowed();
  if (!is_waiting_over) return;

  refill_attempt();  // looks for a card that the player can win now
  if (!offered_card_.empty()) client_.gui.sounds.Play("restocking");
}

// Called when the player clicks the button for an attempt. Asks whether to pay for it.
void Warlock::bet() {
  const auto on_decision = [this](bool yes, const Requests::Price& agreed) {
    if (yes) requestPrize(agreed);
  };
  client_.purchases.showPurchaseConfirmation(price(), CurrencyType::CURRENCY_CATALYSTS, on_decision);
}

// Pays for an attempt. The server's answer already contains the result, but the player only sees it after
// choosing one of the shuffled cups.
void Warlock::requestPrize(const Requests::Price& agreed) {
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.screens.get<Screen_WarlockEvent>().btn_gamble.visible = false;
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    if (!answer) return refill_attempt();  // another click repeats this request, and isn't paid twice
    takePrize(*answer);
    shuffle();
  };
  client_.requests.modalCommand("misc", "start_weeklyevent_warlock_session",
                                {{"target_card_id", offered_card_}}, agreed, on_answer);
}

// Updates the player's record, and remembers the prize until the player has chosen a cup.
void Warlock::takePrize(const runtime::Record& answer) {
  User& user = client_.session->user;
  const double next_attempt_ms = toNumber(member(answer, "new_cd_ms"));
  user.resetWeeklyEventCooldown(next_attempt_ms * 0.001);  // in seconds
  user.adjustCatalysts(toUnsigned(member(answer, "catalysts")));

  const std::string card_id = toText(member(answer, "card_id"));
  hidden_prize_ = card_id;
  const bool has_won = !card_id.empty();
  if (has_won) user.appendConquestCardShards(card_id, toUnsigned(member(answer, "shards_gain")));
}

// Shuffles the cups. Called again if the player opens another view before choosing one.
void Warlock::shuffle() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  showOfferedCard();
  screen.btn_gamble.visible = false;
  screen.btn_back.setEnabled(false);
  screen.animateGamble();
}

// Called when the player has chosen a cup. Any cup contains the prize, if there is one.
void Warlock::on_reveal(std::size_t cup) {
  client_.gui.sounds.Play("prize_mystery");
  const std::string card_id = hidden_prize_.value_or("");
  hidden_prize_.reset();
  const bool has_won = !card_id.empty();
  const auto show_prize = [this, has_won, card_id] {
    client_.gui.sounds.Play(has_won ? "win" : "gong");
    if (has_won) showShards(client_, card_id);
    showWaiting(/*after_reveal=*/true);
  };
  client_.screens.get<Screen_WarlockEvent>().reveal(cup, has_won, /*on_close=*/show_prize);
}

}  // namespace lobby
