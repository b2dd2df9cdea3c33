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

// The offer

// In catalysts
std::uint32_t Warlock::price() const {
  return client_.session->server_vars.WEEKLYEVENT_WARLOCK_CATALYSTS_PRICE;
}

// Returns the card of this hour. Null after the event, or if the player has all of the warlock's cards.
const InventoryUnitCardSKU* Warlock::findOfferedCard() const {
  GameSession& session = *client_.session;
  const WeeklyEvent* event = session.active_weeklyevent();
  const bool is_here = event && event->type == WeeklyEventType::WARLOCK;
  const ItemIds cards = session.user.missingCards(session.items.warlock_cards);
  if (!is_here || cards.empty()) return nullptr;

  runtime::PRNG random(/*seed=*/session.currentHour());  // draws the same card during the whole hour
  const std::size_t index = random.nextUnsignedInt() % cards.size();
  return client_.items.find<InventoryUnitCardSKU>(cards[index]);
}

void Warlock::refill_attempt() {
  offered_card_ = findOfferedCard();
  const bool is_attempt_allowed = offered_card_ && client_.session->user.weeklyEventAttemptAllowed();
  if (is_attempt_allowed) {
    showCard(*offered_card_);
  } else {
    showWaiting(/*after_reveal=*/false);
  }
}

void Warlock::showCard(const InventoryUnitCardSKU& card) {
  client_.screens.get<Screen_WarlockEvent>().showOffer(card, price());
}

// Shows the time until the next attempt, or no time if there won't be one. With `after_reveal`, the revealed
// statuette stays visible.
void Warlock::showWaiting(bool after_reveal) {
  GameSession& session = *client_.session;
  std::optional<double> next_attempt = session.user.nextWeeklyEventAttemptTime();
  const bool is_over = !findOfferedCard();  // the event has ended, or no card is left to win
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

// The game

void Warlock::showWarlock() {
  setClickHandlers();
  // Called when the screen opens, and when the player returns to it from another view
  const auto fill = [this] {
    if (paid_game_) {
      shuffle();
    } else {
      refill_attempt();
    }
  };
  const auto tick = [this] { updateScreen(); };
  const auto forget_game = [this] { paid_game_.reset(); };
  client_.frame.showScreen(client_.screens.get<Screen_WarlockEvent>(),
                           {.fill = fill, .onTick = tick, .onEnd = forget_game});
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
  if (offered_card_) client_.gui.sounds.Play("restocking");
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
  ASSERT(offered_card_, "the button is only visible while the warlock offers a card");
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.screens.get<Screen_WarlockEvent>().btn_gamble.visible = false;
  const auto on_answer = [this, &card = *offered_card_](const runtime::RecordPtr& answer) {
    if (!answer) return refill_attempt();  // another click repeats this request, and isn't paid twice
    takePrize(card, *answer);
    shuffle();
  };
  client_.requests.modalCommand("misc", "start_weeklyevent_warlock_session",
                                {{"target_card_id", offered_card_->id}}, agreed, on_answer);
}

// Adds the prize to the player's record. The player only sees it after choosing a cup.
void Warlock::takePrize(const InventoryUnitCardSKU& offered_card, const runtime::Record& answer) {
  User& user = client_.session->user;
  const double next_attempt_ms = toNumber(member(answer, "new_cd_ms"));
  user.resetWeeklyEventCooldown(next_attempt_ms * 0.001);  // in seconds
  user.adjustCatalysts(toUnsigned(member(answer, "catalysts")));

  const std::string card_id = toText(member(answer, "card_id"));
  paid_game_.emplace(PaidGame{.offered_card = offered_card, .won_card = card_id});
  const bool has_won = !card_id.empty();
  if (has_won) user.appendConquestCardShards(card_id, toUnsigned(member(answer, "shards_gain")));
}

// Shuffles the cups. Called again if the player opens another view before choosing one.
void Warlock::shuffle() {
  Screen_WarlockEvent& screen = client_.screens.get<Screen_WarlockEvent>();
  showCard(paid_game_->offered_card);
  screen.btn_gamble.visible = false;
  screen.btn_back.setEnabled(false);
  screen.animateGamble();
}

// Any cup contains the prize, if there is one.
void Warlock::on_reveal(std::size_t cup) {
  client_.gui.sounds.Play("prize_mystery");
  const std::string card_id = paid_game_ ? paid_game_->won_card : "";
  paid_game_.reset();
  const bool has_won = !card_id.empty();
  const auto show_prize = [this, has_won, card_id] {
    client_.gui.sounds.Play(has_won ? "win" : "gong");
    if (has_won) showShards(client_, card_id);
    showWaiting(/*after_reveal=*/true);
  };
  client_.screens.get<Screen_WarlockEvent>().reveal(cup, has_won, /*on_close=*/show_prize);
}

}  // namespace lobby
