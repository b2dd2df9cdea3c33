#include "lobby/shop/lottery.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rewards.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/shop/store_purchases.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

namespace {

// Prizes that increase one of the player's balances. The server's answer contains the new balance. Only
// exploration points are different: the answer contains the gain, which is added to the balance.
struct Prize {
  std::string_view type;
  const char* resource;
  Metric::Id event;
  core::Text text;  // if empty, the resource's help text is shown
};
constexpr core::Text emeralds{"Вы выиграли горсть сверкающих изумрудов!", "You got a pile of emeralds!"},
    catalysts{"Катализаторы пригодятся при апгрейде карт!",
              "You've won catalysts! They help to upgrade cards."},
    exploration{"Очки исследования позволят открыть новые ячейки Карты Мира!",
                "You got exploration points! They uncover new cells of the World Map."},
    purseOfCoins{"Ваш выигрыш — тяжелый кошель с монетами!", "You got a purse full of coins!"},
    someCoins{"Немного монет не помешает.", "Some coins never hurt."},
    manyTickets{"Билеты, билеты!", "You got some lottery tickets."},
    fewTickets{"Все же лучше, чем ничего...", "Better than nothing."};
constexpr Prize prizes[] = {
    {"emeralds_big", ResourceType::EMERALDS, Metric::LOTTERY_PRIZE_EMERALDS, emeralds},
    {"emeralds_small", ResourceType::EMERALDS, Metric::LOTTERY_PRIZE_EMERALDS, emeralds},
    {"coins_big", ResourceType::COINS, Metric::LOTTERY_PRIZE_COINS, purseOfCoins},
    {"coins_small", ResourceType::COINS, Metric::LOTTERY_PRIZE_COINS, someCoins},
    {"tickets_big", ResourceType::LOTTERYTICKETS, Metric::LOTTERY_PRIZE_TICKETS, manyTickets},
    {"tickets_small", ResourceType::LOTTERYTICKETS, Metric::LOTTERY_PRIZE_TICKETS, fewTickets},
    {"catalysts_big", ResourceType::CATALYSTS, Metric::LOTTERY_PRIZE_CATALYSTS, catalysts},
    {"catalysts_small", ResourceType::CATALYSTS, Metric::LOTTERY_PRIZE_CATALYSTS, catalysts},
    {"expts_big", ResourceType::EXPLORATIONPOINTS, Metric::LOTTERY_PRIZE_EXPTS, exploration},
    {"expts_small", ResourceType::EXPLORATIONPOINTS, Metric::LOTTERY_PRIZE_EXPTS, exploration},
    {"tome", ResourceType::TOMES, Metric::LOTTERY_PRIZE_TOME, {}},
    {"rune", ResourceType::RUNES, Metric::LOTTERY_PRIZE_RUNE, {}}};

}  // namespace

Lottery::Lottery(Client& client, StorePurchases& store) : client_(client), store_(store) {
  client.navigator.showLottery = [this] { showLottery(); };
  renewal_listener_ = client.session_renewed.add([this] {
    // A spin whose answer got lost may have changed the prizes.
    const Record& slots = member(*client_.session->login->SESSION_DATA_RAW, "lottery_slots");
    if (!slots.is_null()) prizes_answer_ = runtime::share({{"slots", slots}});
  });
}

// Returns the ids of the fused units that the player lacks, except for second-order ones and units that are
// made of shards. Null if there are none.
static Record missingFusedUnits(const GameSession& session, std::uint32_t first_tier,
                                std::uint32_t last_tier) {
  Record missing;
  for (std::uint32_t tier = first_tier; tier <= last_tier; ++tier) {
    for (const std::string& id : session.items.cards_by_tier.at(tier).units) {
      const auto* card = session.items.find<InventoryUnitCardSKU>(id);
      const bool can_be_won = card->fused && card->subtier <= CardSubtierType::SUBTIER_FUSE1;
      if (can_be_won && !session.user.inventoryCard(id)) missing.push_back(id);
    }
  }
  return missing;
}

// Returns the parameters of the lottery's requests: unit cards that the player could still win.
static Record cardsToWin(const GameSession& session) {
  const std::uint32_t highest_tier = session.user.league() + 1;  // league 0 can use the cards of tier 1
  return {{"reachable_fused_units", missingFusedUnits(session, CardTierType::TIER1, highest_tier)},
          {"top_fused_units", missingFusedUnits(session, CardTierType::TIER5, CardTierType::TIER5)}};
}

// Returns the id of the card that was won; "" if the prize is something else.
static std::string wonCardId(const Record& answer) {
  const Record& prize = member(answer, "prize_value");
  return prize.is_string() ? toText(prize) : "";
}

void Lottery::showLottery() {
  client_.track.CustomEvent(Metric::VISIT_LOTTERY);
  client_.track.ScreenView("lottery");
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer || !answer->contains("slots")) return;
    prizes_answer_ = answer;
    openWheel();
  };
  // The answer contains the prizes on the wheel. Some of them may be cards from this list.
  client_.requests.modalCommand("misc", "generate_lottery_slots", cardsToWin(*client_.session), on_answer);
}

void Lottery::openWheel() {
  Dialog_Lottery& screen = client_.screens.get<Dialog_Lottery>();
  client_.frame.onClick(screen.btn_purchase, [this] { buyTickets([] {}); });
  client_.frame.onClick(screen.btn_spin, [this] { spin(); });
  const auto updateTickets = [this, &screen] {
    // While the wheel turns, the number stays as `spin` has set it. Won tickets would reveal the prize.
    const bool is_turning = client_.application.stage.isInputBlocked();
    if (!is_turning) screen.showTickets(client_.session->user.lotteryTickets());
  };
  client_.frame.showScreen(screen, {.fill = [this] { fillWheel(); }, .on_tick = updateTickets});
}

void Lottery::fillWheel() {
  std::vector<LotterySlot> wheel;
  // The value is an amount, as in {"coins_big": 500}, or the id of a card.
  for (const auto& [prize, value] : (*prizes_answer_)["slots"].items()) {
    if (value.is_string()) {
      wheel.push_back({.prize_type = prize, .card = toText(value)});
    } else {
      wheel.push_back({.prize_type = prize, .amount = toUnsigned(value)});
    }
  }
  const auto& ticket_packs = client_.prices->category("lottery");
  const platform::InappSKU* tickets_for_sale = ticket_packs.empty() ? nullptr : &ticket_packs.front();
  client_.screens.get<Dialog_Lottery>().fillup(
      client_.items, client_.icons, client_.session->server_vars.LOTTERY_SPIN_PRICE, wheel, tickets_for_sale,
      [this](const InventoryItem& card) { showCard(card, {}); });
}

void Lottery::showCard(const InventoryItem& card, std::function<void()> on_close) {
  client_.navigator.showCardInfo(
      {.sku = &card.sku(),
       .item = &card,
       .on_close = on_close ? client_.completion(std::move(on_close)) : Navigator::Done(),
       .disable_dissipation = true,
       .disable_upgrade = true});
}

// Calls `on_end` even if nothing was bought.
void Lottery::buyTickets(const std::function<void()>& on_end) {
  const auto& ticket_packs = client_.prices->category("lottery");
  if (ticket_packs.empty()) return on_end();
  store_.inappPurchase(ticket_packs.front(), [this, on_end](const RecordPtr& txn) {
    if (!txn) return on_end();
    client_.track.CustomEvent(Metric::LOTTERY_TICKETS_PURCHASED);
    store_.applyAndShowInappTransactionResult(txn, on_end);
  });
}

void Lottery::spin() {
  const std::uint32_t price = client_.session->server_vars.LOTTERY_SPIN_PRICE;
  if (client_.session->user.lotteryTickets() < price) return offerTickets(price);
  client_.gui.sounds.Play("gui_purchase_complete");
  const auto on_answer = [this, price](const RecordPtr& answer) {
    if (!answer || !answer->contains("prize_type")) return;
    client_.track.CustomEvent(Metric::LOTTERY_SPIN);
    Dialog_Lottery& screen = client_.screens.get<Dialog_Lottery>();
    // The price is still to be subtracted. `creditPrize` does so, but also adds tickets that were won, which
    // would reveal the prize before the wheel stops.
    screen.showTickets(client_.session->user.lotteryTickets() - price);
    creditPrize(*answer);
    screen.launchSelectionAnim(toText((*answer)["prize_type"]),
                               client_.completion([this, answer] { showPrize(answer); }));
  };
  // The server also draws the prizes of the next spin. Some of them may be cards from this list.
  client_.requests.modalCommand("misc", "spin_lottery", cardsToWin(*client_.session),
                                {{ResourceType::LOTTERYTICKETS, price}}, on_answer);
}

// If the player buys enough tickets, the wheel turns at once.
void Lottery::offerTickets(std::uint32_t spin_price) {
  const auto spinIfPossible = [this, spin_price] {
    if (client_.session->user.lotteryTickets() >= spin_price) spin();
  };
  client_.requests.showConfirmationBox(
      client_.language.tr("БИЛЕТЫ", "TICKETS"),
      client_.language.tr("Недостаточно билетов для участия в лотерее. Хотите приобрести немного?",
                          "Not enough tickets. Do you want to purchase some?"),
      [this, spinIfPossible](bool yes) {
        if (yes) buyTickets(spinIfPossible);
      });
}

// Credits the prize at once, before the wheel stops at it.
void Lottery::creditPrize(const Record& answer) {
  User& user = client_.session->user;
  user.adjustLotteryTickets(toUnsigned(member(answer, "tickets")));
  client_.requests.applyTotals(answer);

  const std::string card_id = wonCardId(answer);
  const auto* special_card = client_.items.find<InventorySpecialCardSKU>(card_id);
  const auto* unit_card = client_.items.find<InventoryUnitCardSKU>(card_id);
  const bool is_exploration = toText(member(answer, "prize_type")).starts_with("expts_");
  if (special_card) {
    user.putInventorySpecialCard(*special_card, /*is_black=*/true);
  } else if (unit_card && !user.inventoryCard(card_id)) {
    user.putInventoryConquestUnitCard(*unit_card);
  } else if (is_exploration) {
    user.increaseExtraExplorationPoints(toUnsigned(member(answer, "gain")));
  }
}

void Lottery::showPrize(const RecordPtr& answer) {
  const std::string type = toText((*answer)["prize_type"]);
  if (type != "tickets_small") client_.gui.sounds.Play("win");
  prizes_answer_ = answer;  // also contains the prizes of the next spin
  const auto refillWheel = [this] { fillWheel(); };

  const std::string card_id = wonCardId(*answer);
  if (!card_id.empty()) {
    const std::uint32_t scrolls = toUnsigned(member(*answer, "scrolls_gain"));
    return showWonCard(card_id, /*on_close=*/[this, refillWheel, scrolls] {
      showScrollsForCopies(client_, scrolls, refillWheel);
    });
  }

  const auto prize = std::ranges::find(prizes, type, &Prize::type);
  if (prize == std::end(prizes)) return;
  client_.track.CustomEvent(prize->event);
  const core::Text& text = prize->text.en.empty() ? resourceOf(prize->resource).help : prize->text;
  showCollectedResources(client_, client_.language.tr(text), prize->resource,
                         toUnsigned(member(*answer, "gain")), refillWheel,
                         client_.language.tr("ВЫИГРЫШ", "PRIZE"));
}

void Lottery::showWonCard(const std::string& id, const std::function<void()>& on_close) {
  const core::Language& language = client_.language;
  const InventoryCard* card = client_.session->user.inventoryCard(id);
  if (!card) return on_close();
  // Of the special cards, the lottery only gives black ones, not golden ones.
  const bool is_black = dynamic_cast<const InventorySpecialCard*>(card);
  client_.track.CustomEvent(is_black ? Metric::LOTTERY_PRIZE_BLACKCARD : Metric::LOTTERY_PRIZE_UNIT);
  const auto title = is_black ? language.tr("ЧЕРНАЯ КАРТА", "BLACK CARD") : language.tr("УДАЧА!", "FORTUNE!");
  const core::Text text =
      is_black
          ? core::Text(
                "Невероятно! Черная карта «%1» теперь в вашем распоряжении! В отличие от золотой, она не "
                "расходуется в дуэлях.",
                "Unbelievable! The black card '%1' is now at your disposal. It isn't used up in duels.")
          : core::Text("Невероятно! Боец «%1» теперь в вашем распоряжении!",
                       "Outstanding! The unit '%1' is now at your disposal.");
  client_.requests.showNoticeBox(title, language.tr(text, {runtime::capitalized(card->sku().name)}),
                                 [this, card, on_close] { showCard(*card, on_close); });
}

}  // namespace lobby
