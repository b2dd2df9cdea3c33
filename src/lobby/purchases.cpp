/*
 * Compares a price with the player's balance and decides how a purchase goes on. If the balance is
 * enough, the caller's callback runs immediately. A shortage of coins or emeralds becomes a
 * question, then a visit to the shop or bank, and then a second look at the balance, whose result
 * goes to the callback. For catalysts, honor and scrolls the path ends in a message box. Nothing
 * is stored in the object between these steps: the lambdas carry price, currency and callback, by
 * value because the player answers long after the methods have returned.
 */
#include "lobby/purchases.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen.h"
#include "runtime/log.h"

namespace lobby {

using core::GrammaticalCase;
using platform::Metric;

// `events` matter only when emeralds are missing; for other currencies, or with enough emeralds,
// they are dropped.
void Purchases::showPurchaseConfirmation(std::uint32_t price, std::uint32_t currency, Callback callback,
                                         BankEvents events) {
  // Adds the agreed price to the plain yes or no that the later steps deliver. `callback` is moved
  // from here on, so the rest of this method has to use `on_result`.
  const auto on_result = [price, currency, callback = std::move(callback)](bool may_go_on) {
    // `currency` is used as an index here, so it has to be a valid position in this table.
    const char* resource = CurrencyType::resources[currency];
    // This is the full price, also after a refusal or a shortage. Requests may send it as
    // "__price", and the server can then answer "other_price".
    const Requests::Price agreed{{resource, price}};
    callback(may_go_on, agreed);
  };
  const std::uint32_t balance = client_.session->user.getCurrency(currency);
  // An exact match is enough, and a price of 0 passes with any balance. The early return also
  // protects the unsigned subtraction below from wrapping around.
  if (balance >= price) return on_result(true);

  // For example, a price of 120 and a balance of 90 leave 30 missing.
  const std::uint32_t missing = price - balance;
  switch (currency) {
    case CurrencyType::CURRENCY_COINS:
      return offerCoins(price, missing, on_result);
    case CurrencyType::CURRENCY_EMERALDS:
      return offerEmeralds(price, missing, on_result, events);
    case CurrencyType::CURRENCY_CATALYSTS:
      // `on_result` isn't passed on in this case, nor for honor or scrolls, so a caller can't
      // count on its callback for cleaning up.
      return explainShortage(
          ResourceType::CATALYSTS, missing,
          {"Вам не хватает %1. Их можно добыть в Карьере, найти на Карте Мира или купить в магазине.",
           "You are %1 short. Mine them, find them on the World Map or buy a pack in the Magic Shop."});
    case CurrencyType::CURRENCY_HONOR:
      return explainShortage(
          ResourceType::HONOR, missing,
          {"Вам не хватает %1. Их можно получить, участвуя в деятельности клана и делая "
           "пожертвования в его Казну.",
           "You are %1 short. Honor points come from donations to the clan treasury and from clan "
           "activities."});
    case CurrencyType::CURRENCY_SCROLLS:
      return offerScrolls(missing);
    default:
      ASSERT(false, "this currency is unknown");
  }
}

// Tells the player how to get more of a resource. %1 in the text stands for the missing amount with its unit,
// such as "5 scrolls".
void Purchases::explainShortage(const char* resource, std::uint32_t missing, const core::Text& text) {
  const core::Language& language = client_.language;
  const std::string amount = resourceOf(resource).count(language, missing);
  client_.messages.showNoticeBox(language.tr(captions::attention), language.tr(text, {amount}));
}

// Scrolls come from disenchanted cards, so this offers to open the deck editor, unless it is open already.
void Purchases::offerScrolls(std::uint32_t missing) {
  const bool is_deck_open = client_.frame.isOpen("asset_dlg_deck");
  if (is_deck_open) {
    return explainShortage(
        ResourceType::SCROLLS, missing,
        {"Вам не хватает %1. Их можно получить, распыляя золотые карты в колоде.",
         "You are %1 short. You can obtain them by disenchanting golden cards in the Deck Editor."});
  }

  const core::Language& language = client_.language;
  const std::string amount = resourceOf(ResourceType::SCROLLS).count(language, missing);
  const std::string question = language.tr(
      "Вам не хватает %1. Их можно получить, распыляя золотые карты в колоде.\nХотите перейти в "
      "редактор колоды?",
      "You are %1 short. You can obtain them by disenchanting golden cards in the Deck Editor.\nDo you "
      "want to go there?",
      {amount});
  // "No" needs no action, since the purchase has ended either way.
  const auto on_answer = [this](bool yes) {
    if (yes) client_.navigator.showDeck(DeckCategory::SPECIAL, {});
  };
  client_.messages.showConfirmationBox(language.tr(captions::attention), question, on_answer);
}

// The shop's chests contain coins.
void Purchases::offerCoins(std::uint32_t price, std::uint32_t missing, const ResultCallback& callback) {
  const core::Language& language = client_.language;
  // The formatter takes a signed number, hence the cast. The Russian words before %1 require the
  // genitive.
  const std::string amount = core::FormatVerbalPrice(
      language, CurrencyType::CURRENCY_COINS, static_cast<std::int32_t>(missing), GrammaticalCase::genitive);
  const std::string question = language.tr(
      "Вам не хватает %1. Их можно получить из сундуков в магазине. Хотите их открыть?",
      "You are %1 short. Treasure chests in the Magic Shop hold coins. Do you want to get some?", {amount});
  const auto open_shop = [this](const runtime::Done& on_closed) {
    client_.navigator.showShop(ShopItemType::CATEGORY_CHESTS, on_closed);
  };
  // Passes the whole price instead of `missing`, because the balance is compared with it again
  // after the visit.
  offerMore(question,
            {.price = price,
             .currency = CurrencyType::CURRENCY_COINS,
             .accepted = Metric::COINS_PROPOSITION_ACCEPTED,
             .denied = Metric::COINS_PROPOSITION_DENIED,
             .open = open_shop},
            callback);
}

// The bank sells emeralds.
void Purchases::offerEmeralds(std::uint32_t price, std::uint32_t missing, const ResultCallback& callback,
                              BankEvents events) {
  const core::Language& language = client_.language;
  // May capture by reference, because it is only called before this method returns.
  const auto in_words = [&](std::uint32_t amount, GrammaticalCase grammatical_case) {
    return core::FormatVerbalPrice(language, CurrencyType::CURRENCY_EMERALDS,
                                   static_cast<std::int32_t>(amount), grammatical_case);
  };
  const std::string missing_emeralds = in_words(missing, GrammaticalCase::genitive);  // such as "5 emeralds"
  const std::string needed_emeralds = in_words(price, GrammaticalCase::accusative);
  const std::string question =
      language.tr("Вам не хватает %1, чтобы оплатить счет в %2. Пополнить счет прямо сейчас?",
                  "You are %1 short of the price of %2. Do you want to get more now?",
                  {missing_emeralds, needed_emeralds});
  // Runs after the player's answer, so `events` are copied into it.
  const auto open_bank = [this, events](const runtime::Done& on_closed) {
    client_.navigator.showBank(on_closed, events);
  };
  offerMore(question,
            {.price = price,
             .currency = CurrencyType::CURRENCY_EMERALDS,
             .accepted = Metric::EMERALDS_PROPOSITION_ACCEPTED,
             .denied = Metric::EMERALDS_PROPOSITION_DENIED,
             .open = open_bank},
            callback);
}

// Asks whether to open the shop. `callback` is called when the shop has closed, or at once if the player
// doesn't want to open it.
void Purchases::offerMore(const std::string& question, const Offer& offer, const ResultCallback& callback) {
  // Copies `offer` and `callback`, because both references may be gone when the player answers.
  const auto on_answer = [this, offer, callback](bool yes) {
    client_.track.CustomEvent(yes ? offer.accepted : offer.denied);
    if (!yes) return callback(false);
    // What happened in the shop isn't reported here; only the new balance counts. With a price of
    // 120 and 90 coins before, gaining 20 gives 110 and so false, while gaining 30 gives 120 and
    // so true.
    const auto continue_purchase = [this, offer, callback] {
      const bool has_enough = client_.session->user.getCurrency(offer.currency) >= offer.price;
      callback(has_enough);
    };
    offer.open(/*on_closed=*/client_.completionOnceIdle(continue_purchase));
  };
  client_.messages.showConfirmationBox(client_.language.tr(captions::failure), question, on_answer);
}

}  // namespace lobby
