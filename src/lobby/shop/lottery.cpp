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
                "You got exploration points! They uncover new cells of the World Map."};
constexpr Prize prizes[] = {
    {"emeralds_big", ResourceType::EMERALDS, Metric::LOTTERY_PRIZE_EMERALDS, emeralds},
    {"emeralds_small", ResourceType::EMERALDS, Metric::LOTTERY_PRIZE_EMERALDS, emeralds},
    {"coins_big",
     ResourceType::COINS,
     Metric::LOTTERY_PRIZE_COINS,
     {"Ваш выигрыш — тяжелый кошель с монетами!", "You got a purse full of coins!"}},
    {"coins_small",
     ResourceType::COINS,
     Metric::LOTTERY_PRIZE_COINS,
     {"Немного монет не помешает.", "Some coins never hurt."}},
    {"tickets_big",
     ResourceType::LOTTERYTICKETS,
     Metric::LOTTERY_PRIZE_TICKETS,
     {"Билеты, билеты!", "You got some lottery tickets."}},
    {"tickets_small",
     ResourceType::LOTTERYTICKETS,
     Metric::LOTTERY_PRIZE_TICKETS,
     {"Все же лучше, чем ничего...", "Better than nothing."}},
    {"catalysts_big", ResourceType::CATALYSTS, Metric::LOTTERY_PRIZE_CATALYSTS, catalysts},
    {"catalysts_small", ResourceType::CATALYSTS, Metric::LOTTERY_PRIZE_CATALYSTS, catalysts},
    {"expts_big", ResourceType::EXPLORATIONPOINTS, Metric::LOTTERY_PRIZE_EXPTS, exploration},
    {"expts_small", ResourceType::EXPLORATIONPOINTS, Metric::LOTTERY_PRIZE_EXPTS, exploration},
    {"tome", ResourceType::TOMES, Metric::LOTTERY_PRIZE_TOME, {}},
    {"rune", ResourceType::RUNES, Metric::LOTTERY_PRIZE_RUNE, {}}};

}  // namespace

Lottery::Lottery(Client& client, StorePurchases& store) : client_(client), store_(store) {
  client.navigator.showLottery = [this] { showLottery(); };
  renewed_ = client.session_renewed.add([this] {  // a spin whose answer got lost may have changed the prizes
    const Record& slots = member(*client_.session->login->SESSION_DATA_RAW, "lottery_slots");
    if (!slots.is_null()) answer_ = runtime::share({{"slots", slots}});
  });
}

// Fused units that the player can still win; null if there are none
static Record candidates(const GameSession& session, std::uint32_t firstTier, std::uint32_t lastTier) {
  Record cards;
  for (std::uint32_t tier = firstTier; tier <= lastTier; ++tier) {
    for (const std::string& id : session.items.cards_by_tier.at(tier).units) {
      const auto* card = session.items.find<InventoryUnitCardSKU>(id);
      const bool isSimple = card->subtier <= CardSubtierType::SUBTIER_FUSE1;
      if (card->fused && isSimple && !session.user.inventoryCard(id)) cards.push_back(id);
    }
  }
  return cards;
}

// The card that was won; "" if the prize is something else
static std::string cardIn(const Record& answer) {
  const Record& value = member(answer, "prize_value");
  return value.is_string() ? toText(value) : "";
}

static Record wishes(const GameSession& session) {
  return {{"reachable_fused_units", candidates(session, CardTierType::TIER1, session.user.league() + 1)},
          {"top_fused_units", candidates(session, CardTierType::TIER5, CardTierType::TIER5)}};
}

void Lottery::showLottery() {
  client_.track.CustomEvent(Metric::VISIT_LOTTERY);
  client_.track.ScreenView("lottery");
  client_.requests.modalCommand(
      "misc", "generate_lottery_slots", wishes(*client_.session), [this](const RecordPtr& answer) {
        if (!answer || !answer->contains("slots")) return;
        Dialog_Lottery& screen = client_.screens.get<Dialog_Lottery>();
        client_.frame.onClick(screen.btn_purchase, [this] { buyTickets([] {}); });
        client_.frame.onClick(screen.btn_spin, [this] { spin(); });
        answer_ = answer;
        const auto tick = [this, &screen] {
          const bool isTurning = client_.application.stage.isInputBlocked();
          if (!isTurning) screen.showTickets(client_.session->user.lotteryTickets());
        };
        client_.frame.showScreen(screen, {.fill = [this] { fill(); }, .on_tick = tick});
      });
}

void Lottery::fill() {
  std::vector<LotterySlot> wheel;
  for (const auto& [prize, value] : (*answer_)["slots"].items()) {
    if (value.is_string()) {
      wheel.push_back({.prize_type = prize, .card = toText(value)});
    } else {
      wheel.push_back({.prize_type = prize, .amount = toUnsigned(value)});
    }
  }
  const auto& tickets = client_.prices->category("lottery");
  client_.screens.get<Dialog_Lottery>().fillup(client_.items, client_.icons,
                                               client_.session->server_vars.LOTTERY_SPIN_PRICE, wheel,
                                               tickets.empty() ? nullptr : &tickets.front(),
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

void Lottery::buyTickets(const std::function<void()>& on_end) {
  const auto& tickets = client_.prices->category("lottery");
  if (tickets.empty()) return on_end();
  store_.inappPurchase(tickets.front(), [this, on_end](const RecordPtr& txn) {
    if (!txn) return on_end();
    client_.track.CustomEvent(Metric::LOTTERY_TICKETS_PURCHASED);
    store_.applyAndShowInappTransactionResult(txn, on_end);
  });
}

void Lottery::spin() {
  const std::uint32_t price = client_.session->server_vars.LOTTERY_SPIN_PRICE;
  const auto canPay = [this, price] { return client_.session->user.lotteryTickets() >= price; };
  if (!canPay()) {
    return client_.requests.showConfirmationBox(
        client_.language.tr("БИЛЕТЫ", "TICKETS"),
        client_.language.tr("Недостаточно билетов для участия в лотерее. Хотите приобрести немного?",
                            "Not enough tickets. Do you want to purchase some?"),
        [this, canPay](bool yes) {
          if (!yes) return;
          buyTickets([this, canPay] {
            if (canPay()) spin();
          });
        });
  }
  client_.gui.sounds.Play("gui_purchase_complete");
  const auto on_answer = [this, price](const RecordPtr& answer) {
    if (!answer || !answer->contains("prize_type")) return;
    client_.track.CustomEvent(Metric::LOTTERY_SPIN);
    Dialog_Lottery& screen = client_.screens.get<Dialog_Lottery>();
    screen.showTickets(client_.session->user.lotteryTickets() - price);
    take(*answer);
    screen.launchSelectionAnim(toText((*answer)["prize_type"]),
                               client_.completion([this, answer] { showPrize(answer); }));
  };
  client_.requests.modalCommand("misc", "spin_lottery", wishes(*client_.session),
                                {{ResourceType::LOTTERYTICKETS, price}}, on_answer);
}

// Credits the prize before the wheel stops at it.
void Lottery::take(const Record& answer) {
  User& user = client_.session->user;
  user.adjustLotteryTickets(toUnsigned(member(answer, "tickets")));
  client_.requests.applyTotals(answer);
  const std::string type = toText(member(answer, "prize_type")), id = cardIn(answer);
  if (const auto* special = client_.items.find<InventorySpecialCardSKU>(id)) {
    user.putInventorySpecialCard(*special, /*is_black=*/true);
  } else if (const auto* unit = client_.items.find<InventoryUnitCardSKU>(id);
             unit && !user.inventoryCard(id)) {
    user.putInventoryConquestUnitCard(*unit);
  } else if (type.starts_with("expts_")) {
    user.increaseExtraExplorationPoints(toUnsigned(member(answer, "gain")));
  }
}

void Lottery::showPrize(const RecordPtr& answer) {
  const std::string type = toText((*answer)["prize_type"]);
  if (type != "tickets_small") client_.gui.sounds.Play("win");
  answer_ = answer;
  const auto refill = [this] { fill(); };
  const auto tellOfScrolls = [this, refill, scrolls = toUnsigned(member(*answer, "scrolls_gain"))] {
    showScrollsForCopies(client_, scrolls, refill);
  };
  if (const std::string card = cardIn(*answer); !card.empty()) return showWonCard(card, tellOfScrolls);
  const auto prize = std::ranges::find(prizes, type, &Prize::type);
  if (prize == std::end(prizes)) return;
  client_.track.CustomEvent(prize->event);
  const core::Text& text = prize->text.en.empty() ? resourceOf(prize->resource).help : prize->text;
  showCollectedResources(client_, client_.language.tr(text), prize->resource,
                         toUnsigned(member(*answer, "gain")), refill,
                         client_.language.tr("ВЫИГРЫШ", "PRIZE"));
}

void Lottery::showWonCard(const std::string& id, const std::function<void()>& on_close) {
  const core::Language& language = client_.language;
  const InventoryCard* card = client_.session->user.inventoryCard(id);
  if (!card) return on_close();
  const bool isBlack = dynamic_cast<const InventorySpecialCard*>(card);
  client_.track.CustomEvent(isBlack ? Metric::LOTTERY_PRIZE_BLACKCARD : Metric::LOTTERY_PRIZE_UNIT);
  client_.requests.showNoticeBox(
      isBlack ? language.tr("ЧЕРНАЯ КАРТА", "BLACK CARD") : language.tr("УДАЧА!", "FORTUNE!"),
      isBlack ? language.tr(
                    "Невероятно! Черная карта «%1» теперь в вашем распоряжении! В отличие от золотой, она не "
                    "расходуется в дуэлях.",
                    "Unbelievable! The black card '%1' is now at your disposal. It isn't used up in duels.",
                    {runtime::capitalized(card->sku().name)})
              : language.tr("Невероятно! Боец «%1» теперь в вашем распоряжении!",
                            "Outstanding! The unit '%1' is now at your disposal.",
                            {runtime::capitalized(card->sku().name)}),
      [this, card, on_close] { showCard(*card, on_close); });
}

}  // namespace lobby
