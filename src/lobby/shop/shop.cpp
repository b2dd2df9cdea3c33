#include "lobby/shop/shop.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/rewards.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/shop/store_purchases.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;
namespace Config = platform::StaticConfig;

static constexpr char fetchSubscriptions[] = "user.fetch_inapp_subscriptions";
// The lesson in which the player buys a first booster in the shop
static constexpr const char* cardLesson = TutorialStages::STAGE_COMPLEX;

Shop::Shop(Client& client) : client_(client) {
  client.navigator.showShop = [this](auto category, const auto& on_close) { showShop(category, on_close); };
}

static bool ownsLessonCard(const Client& client) {
  return client.session->user.inventoryCard(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL) != nullptr;
}

void Shop::showShop(ShopItemType category, const Navigator::Done& resume_caller) {
  client_.track.CustomEvent(Metric::VISIT_SHOP);
  client_.track.ScreenView("shop");
  sells_subscriptions_ =
      client_.device.inappCapabilities() & platform::InappPlatformCapabilities::HAS_SUBSCRIPTIONS;
  subscriptions_.reset();
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  const auto fillLastCategory = wireCategories(category);
  // Called when the shop opens, and when the player returns to it from another view
  const auto fill = [this, &screen, fillLastCategory, had_lesson_card = ownsLessonCard(client_)] {
    // A lesson sends the player from the deck editor to the shop to buy a card, and continues in the editor.
    const bool has_bought_card = !had_lesson_card && ownsLessonCard(client_);
    if (has_bought_card && client_.frame.tutorial == cardLesson) return client_.frame.closeScreen(screen);
    fillLastCategory();
  };
  const auto on_open = [this, &screen, category] {
    if (category == ShopItemType::CATEGORY_VIP && sells_subscriptions_) showSubscriptions();
    if (screen.booster_for_tutorial) client_.frame.announce("the shop is open", *screen.booster_for_tutorial);
  };
  Navigator::Done on_closed;  // stays empty if no caller waits for the shop to close
  if (resume_caller) on_closed = client_.completion([this, resume_caller] { resumeCaller(resume_caller); });
  client_.frame.showScreen(screen, {.fill = fill, .on_open = on_open, .on_closed = {on_closed}});
}

// Lets the player change the category. Returns a function that fills the shop with the category chosen last.
std::function<void()> Shop::wireCategories(ShopItemType first_category) {
  const auto last_category = std::make_shared<ShopItemType>(first_category);
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    client_.frame.onClick(*screen.buttons_by_category[i], [this, i, last_category] {
      *last_category = static_cast<ShopItemType>(i);
      activateCategory(*last_category);
    });
  }
  return [this, last_category] { fillShop(*last_category); };
}

// The caller will check whether the player is VIP, so it has to wait for a pending subscription.
void Shop::resumeCaller(const Navigator::Done& resume_caller) {
  if (!pending_subscription_) return resume_caller();
  resume_waiting_caller_.cancel();  // from an earlier visit to the shop
  resume_waiting_caller_ = resume_caller;
  caller_screen_ = client_.frame.screen();
}

void Shop::fillShop(ShopItemType category) {
  const auto buy = [this](const InventorySKU& sku, const ShopPricelistEntry& price) { purchase(sku, price); };
  const auto describe = [this](const InventorySKU& sku) {
    client_.requests.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
  };
  client_.screens.get<Screen_Shop>().fillup(*client_.session, client_.icons, buy, describe);

  const bool needs_subscriptions = category == ShopItemType::CATEGORY_VIP && sells_subscriptions_;
  if (!needs_subscriptions) {
    activateCategory(category);
  } else if (subscriptions_) {
    fillSubscriptions();
  } else {
    activateCategory(ShopItemType::CATEGORY_BOOSTERS);  // until the server has answered
  }
}

// Packages are only offered to players who lack something that they contain.
static std::vector<std::string> packagesFor(const GameSession& session) {
  std::vector<std::string> packages;
  const User& user = session.user;
  const auto lacks = [&](const std::string& card) { return !user.inventoryCard(card); };
  const ServerVariables::Amounts& ratings_by_league = session.server_vars.league_thresholds;
  const bool is_below_top_league = !ratings_by_league.empty() && user.rating() < ratings_by_league.back();
  if (is_below_top_league) packages.emplace_back(Config::RATINGPACK_ID);
  if (std::ranges::any_of(session.items.fuse1_cards, lacks)) packages.emplace_back(Config::FUSE1PACK_ID);
  if (std::ranges::any_of(session.items.fuse2_cards, lacks)) packages.emplace_back(Config::FUSE2PACK_ID);
  return packages;
}

void Shop::activateCategory(ShopItemType category) {
  const bool is_vip = category == ShopItemType::CATEGORY_VIP;
  if (is_vip && sells_subscriptions_) return showSubscriptions();
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  User& user = client_.session->user;
  std::optional<double> vip_ends;  // Unix time in milliseconds; not set if the player isn't VIP
  if (is_vip) {
    // The game clock counts the seconds since the player's registration.
    const std::optional<double> end_on_game_clock = user.vipEndsTime();
    if (end_on_game_clock) vip_ends = user.registrationDate().value_or(0) + *end_on_game_clock * 1000;
  }
  if (category == ShopItemType::CATEGORY_PACKS) screen.packs_category = packagesFor(*client_.session);
  screen.activateCategory(category, vip_ends);
}

// Subscriptions. The server stores them, and only the first one counts.

void Shop::showSubscriptions() {
  client_.requests.modalServerRequest(fetchSubscriptions, Record::object(), [this](const RecordPtr& answer) {
    if (!answer) return activateCategory(ShopItemType::CATEGORY_BOOSTERS);  // in place of VIP
    storeSubscriptions(answer);
    fillSubscriptions();
  });
}

void Shop::storeSubscriptions(const RecordPtr& answer) {
  const Record& vip_ends_ms = member(*answer, "vip_ends_ms");
  std::optional<double> vip_ends;  // in seconds
  if (!vip_ends_ms.is_null()) vip_ends = runtime::toNumber(vip_ends_ms) * 0.001;
  client_.session->user.adjustVipStatus(vip_ends);
  subscriptions_ = answer;
}

void Shop::fillSubscriptions() {
  const Record& subscriptions = member(*subscriptions_, "subscriptions");  // by their id in the store
  std::optional<platform::InappSubscription> active;
  if (subscriptions.is_object() && !subscriptions.empty()) {
    const auto first = subscriptions.begin();
    active.emplace(/*platform_id=*/first.key(), /*data=*/first.value());
  }
  client_.screens.get<Screen_Shop>().showSubscriptions(
      client_.prices->category("vip"), active ? &*active : nullptr, client_.device.storeLogo,
      [this](auto action, const std::string& id) { subscribe(action, id); });
}

static Metric::Id metricOf(platform::InappSubscriptionAction action) {
  using enum platform::InappSubscriptionAction;
  if (action == CREATE) return Metric::VIPSUB_CREATED;
  return action == CANCEL ? Metric::VIPSUB_CANCELLED : Metric::VIPSUB_RESUMED;
}

// Asks the store to change the subscription, and then the server for the result.
void Shop::subscribe(platform::InappSubscriptionAction action, const std::string& id) {
  pending_subscription_.cancel();  // drops an earlier request, since the store only answers the last one
  // If the player leaves the shop before the result is there, the view that has opened the shop waits for it.
  const runtime::Done finish = client_.completion([this] { resumeWaitingCaller(); });
  pending_subscription_ = finish;  // counts as empty once `finish` is called
  const auto on_fetched = [this, finish](const RecordPtr& answer) {
    storeSubscriptions(answer);
    const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
    const bool is_shop_open = client_.frame.screen() == &screen;  // the player may have left it by now
    if (is_shop_open && screen.activeCategory() == ShopItemType::CATEGORY_VIP) fillSubscriptions();
    finish();  // does nothing if a later request has cancelled this one
  };
  client_.device.subscriptionAction(action, id, [this, action, on_fetched](const std::string* subscription) {
    const bool is_confirmed = subscription && !subscription->empty();
    if (is_confirmed) client_.track.CustomEvent(metricOf(action));
    // The server is asked even if the store reports no subscription, since a confirmation may have got lost.
    requestUntilAnswered(client_, fetchSubscriptions, Record::object(), on_fetched);
  });
}

// Called when the result of a subscription is there. Some screens, such as the one for founding a clan, send
// players to the shop to become VIP, and continue when they are back. If they were back before the result,
// the screen continues now, unless they have left it since.
void Shop::resumeWaitingCaller() {
  const runtime::Done resume_caller = std::exchange(resume_waiting_caller_, {});
  client_.loop.task.runEachFrame([this, resume_caller, caller_screen = caller_screen_] {
    constexpr bool call_again = true, done = false;
    if (!resume_caller) return done;                // no caller had to wait, or the session has ended
    if (client_.frame.screen() != caller_screen) {  // the player has gone elsewhere
      resume_caller.cancel();  // callbacks that are neither called nor cancelled are reported as errors
      return done;
    }
    if (!client_.frame.isIdle()) return call_again;
    resume_caller();
    return done;
  });
}

// Called when the player has bought the package, which is only sold once.
void Shop::removePackage(const std::string& package) {
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  std::erase(screen.packs_category, package);
  screen.resetCategory();  // so that the open category is redrawn
  screen.activateCategory(ShopItemType::CATEGORY_PACKS);
  client_.gui.sounds.Play("gong");
}

// Purchases

void Shop::purchase(const InventorySKU& sku, const ShopPricelistEntry& price) {
  client_.purchases.showPurchaseConfirmation(price.price, price.currency,
                                             [this, &sku, price](bool yes, const Requests::Price& agreed) {
                                               if (yes) requestPurchase(sku, price, agreed);
                                             },
                                             {.purchased = Metric::PURCHASEINTENT_EMERALDSREQUIRED_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_EMERALDSREQUIRED_FAILED});
}

// `agreed_price` is the same as `price`, but in the form that requests need, such as {{"coins", 150}}.
void Shop::requestPurchase(const InventorySKU& sku, const ShopPricelistEntry& price,
                           const Requests::Price& agreed_price) {
  Record params{{"sku_id", sku.id}};
  if (client_.frame.tutorial == cardLesson) {
    // The lesson's booster must contain this card.
    params["tutorial_mode"] = AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  } else if (sku.id == Config::FUSE1PACK_ID) {
    params["cards"] = client_.items.GatherFusedCardIds(1);
  } else if (sku.id == Config::FUSE2PACK_ID) {
    params["cards"] = client_.items.GatherFusedCardIds(2);
  }
  const auto on_answer = [this, &sku, price](const RecordPtr& answer) {
    if (!answer) return;
    const bool is_bought = answer->contains("softcurrency") && answer->contains("hardcurrency");
    if (is_bought) return onPurchased(sku, price, answer);
    client_.requests.showNoticeBox(
        client_.language.tr("НЕУДАЧА", "FAILURE"),
        client_.language.tr("Покупка не состоялась. Ваши монеты и изумруды остались при вас.",
                            "Nothing was bought. Your coins and emeralds are still yours."));
  };
  client_.requests.modalServerRequest("shop.purchase", std::move(params), agreed_price, on_answer);
}

void Shop::onPurchased(const InventorySKU& sku, const ShopPricelistEntry& price, const RecordPtr& answer) {
  addAndShowPurchase(sku, answer);
  client_.gui.sounds.Play("gui_purchase_complete");
  User& user = client_.session->user;
  user.adjustSoftCurrency(/*total=*/toUnsigned((*answer)["softcurrency"]));
  user.adjustHardCurrency(/*total=*/toUnsigned((*answer)["hardcurrency"]));

  const bool is_paid_in_coins = price.currency == CurrencyType::CURRENCY_COINS;
  client_.track.Purchase(sku.id, is_paid_in_coins ? "coins" : "emeralds", price.price);
  if (client_.frame.tutorialRuns()) return;  // the events below only count purchases outside of lessons
  if (sku.purchase_metric != InventorySKU::none) client_.track.CustomEvent(sku.purchase_metric);
  client_.track.CustomEvent(Metric::SHOPPURCHASE);
}

void Shop::addAndShowPurchase(const InventorySKU& sku, const RecordPtr& answer) {
  using Handler = void (Shop::*)(const InventorySKU&, const RecordPtr&);
  const std::pair<ItemIds, Handler> handlers[] = {
      {client_.items.boosters, &Shop::openBooster},
      {client_.items.catalysts, &Shop::addSupplies},
      {client_.items.chests, &Shop::openChest},
      {client_.items.elixirs, &Shop::addSupplies},
      {client_.items.vips, &Shop::becomeVip},
      {{Config::RATINGPACK_ID}, &Shop::raiseRating},
      {{Config::FUSE1PACK_ID, Config::FUSE2PACK_ID}, &Shop::addFusedCards}};
  for (const auto& [items, handler] : handlers) {
    if (runtime::holds(items, sku.id)) (this->*handler)(sku, answer);
  }
}

void Shop::openBooster(const InventorySKU& sku, const RecordPtr& answer) {
  ++client_.session->user.stats.boosters_got;
  client_.requests.applyTotals(*answer);
  const auto* booster = dynamic_cast<const InventoryBoosterSKU*>(&sku);
  const std::vector<std::string> cards =
      runtime::split(toText(member(*answer, "resulting_cards")), /*separator=*/";");
  const std::uint32_t scrolls = toUnsigned(member(*answer, "scrolls_gain"));
  addAndShowSpecialCards(client_, booster, cards,
                         [this, scrolls] { showScrollsForCopies(client_, scrolls); });
}

// Catalysts and elixirs: adds their amount to the player's balance
void Shop::addSupplies(const InventorySKU& sku, const RecordPtr& answer) {
  static constexpr struct {
    const char* field;
    void (User::*add)(std::uint32_t amount);
    core::Text title, text;
  } supplies[] = {
      {"resulting_catalysts",
       &User::increaseCatalysts,
       {"КАТАЛИЗАТОР", "CATALYST"},
       {"Ваши катализаторы прибыли! Они увеличат шанс апгрейда карт.",
        "Your catalysts have arrived. They will increase the chance of card upgrades."}},
      {"exploration_points_gain",
       &User::increaseExtraExplorationPoints,
       {"ЭЛИКСИР", "ELIXIR"},
       {"Вы выпили бодрящий эликсир, силы вернулись к вам. Вы получили новые очки исследования:",
        "You've drunk an invigorating elixir, and your strength is back. Your new exploration points:"}}};
  for (const auto& supply : supplies) {
    const std::uint32_t amount = toUnsigned(member(*answer, supply.field));
    if (amount == 0) continue;
    (client_.session->user.*supply.add)(amount);
    showGainedItem(client_, sku, amount, client_.language.tr(supply.title), client_.language.tr(supply.text),
                   [this, answer] { checkAndShowNewTrophyChest(client_, *answer); });
  }
}

void Shop::openChest(const InventorySKU& sku, const RecordPtr& answer) {
  Dialog_ChestCoins& dialog = client_.dialogs.get<Dialog_ChestCoins>();
  dialog.fillup(client_.icons, dynamic_cast<const InventoryChestSKU&>(sku),
                toUnsigned(member(*answer, "softcurrency_gain")));
  client_.frame.closeOnClick(dialog.btn_close, dialog,
                             [this, answer] { checkAndShowNewTrophyChest(client_, *answer); });
  client_.frame.showModalDialog(dialog);
}

void Shop::becomeVip(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  const bool is_new_vip = !user.vipAccountActive();
  user.adjustVipStatus(runtime::toNumber(member(*answer, "vip_ends_sec")));
  Dialog_PurchasedVIP& dialog = client_.dialogs.get<Dialog_PurchasedVIP>();
  dialog.fillup(client_.icons, dynamic_cast<const InventoryVIPSKU&>(sku), is_new_vip);
  activateCategory(ShopItemType::CATEGORY_VIP);
  client_.frame.closeOnClick(dialog.btn_close, dialog,
                             [this, answer] { checkAndShowNewTrophyChest(client_, *answer); });
  client_.frame.showModalDialog(dialog);
}

void Shop::raiseRating(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  user.adjustRating(/*new_rating=*/toUnsigned(member(*answer, "rating")));
  user.adjustLeague(/*new_league=*/toUnsigned(member(*answer, "league")));
  removePackage(sku.id);
  client_.requests.showNoticeBox(
      client_.language.tr("ВЫПОЛНЕНО", "DONE"),
      client_.language.tr("Вам начислен рейтинг %1 (лига «%2»)!",
                          "You now have a rating of %1 ('%2' league)!",
                          {user.rating(), client_.language.tr(LeagueType::names.at(user.league()))}));
}

void Shop::addFusedCards(const InventorySKU& sku, const RecordPtr&) {
  const bool is_first_order = sku.id == Config::FUSE1PACK_ID;
  User& user = client_.session->user;
  for (const std::string& id : is_first_order ? client_.items.fuse1_cards : client_.items.fuse2_cards) {
    if (auto* owned_card = dynamic_cast<InventoryUnitCard*>(user.inventoryCard(id))) {
      owned_card->fused_skill_level = 1;  // unlocks the skill; there is no higher level
    } else {
      user.putInventoryConquestUnitCard(*client_.items.find<InventoryUnitCardSKU>(id));
    }
  }
  removePackage(sku.id);
  const core::Language& language = client_.language;
  const auto order = is_first_order ? language.tr("первого", "first") : language.tr("второго", "second");
  client_.requests.showConfirmationBox(
      language.tr("ПОЗДРАВЛЯЕМ!", "CONGRATULATIONS!"),
      language.tr("Вы получили полный набор из 20 Карт Слияния %1 порядка! Хотите открыть редактор колоды "
                  "для их просмотра?",
                  "You've received a full set of 20 Fusion Cards (%1 order)! Do you want to open the Deck "
                  "Editor?",
                  {order}),
      [this](bool yes) {
        if (yes) leaveForDeck();
      });
}

void Shop::leaveForDeck() {
  Screen_Shop& shop = client_.screens.get<Screen_Shop>();
  // The shop's caller continues when the deck editor is closed, instead of now.
  const runtime::Done on_deck_closed = client_.frame.takeCloseCallback(shop);
  client_.frame.closeScreen(
      shop, [this, on_deck_closed] { client_.navigator.showDeck(DeckCategory::UNIT, on_deck_closed); });
}

}  // namespace lobby
