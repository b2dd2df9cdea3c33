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

// Returns a callback for the closing of a shop. It continues a purchase once no dialog is open, since several
// purchases may wait for the same shop, and each of them may open dialogs.
static runtime::Done continueOnceIdle(Client& client, std::function<void()> continue_purchase) {
  return client.completion([&client, continue_purchase = std::move(continue_purchase)] {
    if (client.frame.isIdle()) return continue_purchase();
    client.loop.task.runEachFrame([&client, continue_purchase, session = std::weak_ptr(client.session)] {
      constexpr bool call_again = true, done = false;
      if (session.lock() != client.session) return done;
      if (!client.frame.isIdle()) return call_again;
      continue_purchase();
      return done;
    });
  });
}

// Only asks for confirmation if the player has to get more coins or emeralds first.
void Purchases::showPurchaseConfirmation(std::uint32_t price, std::uint32_t currency, Callback callback,
                                         BankEvents events) {
  const std::uint32_t balance = client_.session->user.getCurrency(currency);
  std::function<void(bool)> on_result = [price, currency, callback = std::move(callback)](bool may_go_on) {
    const Requests::Price agreed{{CurrencyType::resources[currency], price}};
    callback(may_go_on, agreed);
  };
  if (balance >= price) return on_result(true);

  const std::uint32_t missing = price - balance;
  const auto explain = [&](const char* resource, const core::Text& text) {
    const core::Language& language = client_.language;
    client_.requests.showNoticeBox(language.tr(captions::attention),
                                   language.tr(text, {resourceOf(resource).count(language, missing)}));
  };
  switch (currency) {
    case CurrencyType::CURRENCY_COINS:
      return offerCoins(price, missing, std::move(on_result));
    case CurrencyType::CURRENCY_EMERALDS:
      return offerEmeralds(price, missing, std::move(on_result), events);
    case CurrencyType::CURRENCY_CATALYSTS:
      return explain(
          ResourceType::CATALYSTS,
          {"Вам не хватает %1. Их можно добыть в Карьере, найти на Карте Мира или купить в магазине.",
           "You are %1 short. Mine them, find them on the World Map or buy a pack in the Magic Shop."});
    case CurrencyType::CURRENCY_HONOR:
      return explain(ResourceType::HONOR,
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

// Scrolls come from disenchanted cards, so this offers to open the deck editor, unless it is open already.
void Purchases::offerScrolls(std::uint32_t missing) {
  const core::Language& language = client_.language;
  const std::string scrolls = resourceOf(ResourceType::SCROLLS).count(language, missing);
  if (client_.frame.isOpen("asset_dlg_deck")) {
    return client_.requests.showNoticeBox(
        language.tr(captions::attention),
        language.tr("Вам не хватает %1. Их можно получить, распыляя золотые карты в колоде.",
                    "You are %1 short. You can obtain them by disenchanting golden cards in the Deck Editor.",
                    {scrolls}));
  }
  client_.requests.showConfirmationBox(
      language.tr(captions::attention),
      language.tr(
          "Вам не хватает %1. Их можно получить, распыляя золотые карты в колоде.\nХотите перейти в "
          "редактор колоды?",
          "You are %1 short. You can obtain them by disenchanting golden cards in the Deck Editor.\nDo you "
          "want to go there?",
          {scrolls}),
      [this](bool yes) {
        if (yes) client_.navigator.showDeck(DeckCategory::SPECIAL, {});
      });
}

void Purchases::offerCoins(std::uint32_t price, std::uint32_t missing,
                           std::function<void(bool may_go_on)> callback) {
  const core::Language& language = client_.language;
  const std::string lack = core::FormatVerbalPrice(
      language, CurrencyType::CURRENCY_COINS, static_cast<std::int32_t>(missing), GrammaticalCase::genitive);
  client_.requests.showConfirmationBox(
      language.tr(captions::failure),
      language.tr("Вам не хватает %1. Их можно получить из сундуков в магазине. Хотите их открыть?",
                  "You are %1 short. Treasure chests in the Magic Shop hold coins. Do you want to get some?",
                  {lack}),
      [this, price, callback = std::move(callback)](bool yes) {
        client_.track.CustomEvent(yes ? Metric::COINS_PROPOSITION_ACCEPTED
                                      : Metric::COINS_PROPOSITION_DENIED);
        if (!yes) return callback(false);
        const auto continue_purchase = [this, price, callback] {
          callback(/*may_go_on=*/client_.session->user.softCurrency() >= price);
        };
        const runtime::Done on_shop_closed = continueOnceIdle(client_, continue_purchase);
        client_.navigator.showShop(ShopItemType::CATEGORY_CHESTS, on_shop_closed);
      });
}

void Purchases::offerEmeralds(std::uint32_t price, std::uint32_t missing,
                              std::function<void(bool may_go_on)> callback, BankEvents events) {
  const core::Language& language = client_.language;
  const auto words = [&](std::uint32_t amount, GrammaticalCase grammatical_case) {
    return core::FormatVerbalPrice(language, CurrencyType::CURRENCY_EMERALDS,
                                   static_cast<std::int32_t>(amount), grammatical_case);
  };
  client_.requests.showConfirmationBox(
      language.tr(captions::failure),
      language.tr("Вам не хватает %1, чтобы оплатить счет в %2. Пополнить счет прямо сейчас?",
                  "You are %1 short of the price of %2. Do you want to get more now?",
                  {words(missing, GrammaticalCase::genitive), words(price, GrammaticalCase::accusative)}),
      [this, price, events, callback = std::move(callback)](bool yes) {
        client_.track.CustomEvent(yes ? Metric::EMERALDS_PROPOSITION_ACCEPTED
                                      : Metric::EMERALDS_PROPOSITION_DENIED);
        if (!yes) return callback(false);
        const auto continue_purchase = [this, price, callback] {
          callback(/*may_go_on=*/client_.session->user.hardCurrency() >= price);
        };
        const runtime::Done on_bank_closed = continueOnceIdle(client_, continue_purchase);
        client_.navigator.showBank(on_bank_closed, events);
      });
}

}  // namespace lobby
