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

static constexpr char fetch_subscriptions[] = "user.fetch_inapp_subscriptions";
// The lesson in which the player buys a first booster in the shop
static constexpr const char* card_lesson = TutorialStages::STAGE_COMPLEX;

Shop::Shop(Client& client) : client_(client) {
  client.navigator.showShop = [this](ShopItemType category, const Navigator::Done& on_close) {
    showShop(category, /*resume_caller=*/on_close);
  };
}

// Whether the player owns the card that is bought in the lesson.
static bool ownsLessonCard(const Client& client) {
  return client.session->user.inventoryCard(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL) != nullptr;
}

void Shop::showShop(ShopItemType category, const Navigator::Done& resume_caller) {
  client_.track.CustomEvent(Metric::VISIT_SHOP);
  client_.track.ScreenView("shop");
  const std::uint32_t capabilities = client_.device.inappCapabilities();
  sells_subscriptions_ = capabilities & platform::InappPlatformCapabilities::HAS_SUBSCRIPTIONS;
  subscriptions_.reset();
  // The category chosen last, shared by the callbacks that set it and show it
  const auto last_category = std::make_shared<ShopItemType>(category);
  handleCategoryClicks(last_category);

  // Called when the shop opens, and when the player returns to it from another view
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  const auto fill = [this, &screen, last_category, had_lesson_card = ownsLessonCard(client_)] {
    // A lesson sends the player from the deck editor to the shop to buy a card, and continues in the editor.
    const bool has_bought_card = !had_lesson_card && ownsLessonCard(client_);
    if (has_bought_card && client_.frame.tutorial == card_lesson) {
      client_.frame.closeScreen(screen);
    } else {
      fillShop(*last_category);
    }
  };
  const auto on_open = [this, &screen, category] {
    const bool shows_subscriptions = category == ShopItemType::CATEGORY_VIP && sells_subscriptions_;
    if (shows_subscriptions) showSubscriptions();
    if (screen.booster_for_tutorial) client_.frame.announce("the shop is open", *screen.booster_for_tutorial);
  };
  Navigator::Done on_closed;  // stays empty if no caller waits for the shop to close
  if (resume_caller) on_closed = client_.completion([this, resume_caller] { resumeCaller(resume_caller); });
  client_.frame.showScreen(screen, {.fill = fill, .on_open = on_open, .onClosed = {on_closed}});
}

// Lets the player change the category. Each click also stores it in `last_category`.
void Shop::handleCategoryClicks(const std::shared_ptr<ShopItemType>& last_category) {
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    const auto category = static_cast<ShopItemType>(i);
    client_.frame.onClick(*screen.buttons_by_category[i], [this, category, last_category] {
      *last_category = category;
      activateCategory(category);
    });
  }
}

// Called when the shop has closed. The caller will check whether the player is VIP, so it has to wait for a
// pending subscription.
void Shop::resumeCaller(const Navigator::Done& resume_caller) {
  const bool is_subscription_pending = static_cast<bool>(pending_subscription_);
  if (!is_subscription_pending) return resume_caller();
  resume_waiting_caller_.cancel();  // from an earlier visit to the shop
  resume_waiting_caller_ = resume_caller;
  caller_screen_ = client_.frame.screen();
}

// Fills the shop, and opens this category.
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
  const User& user = session.user;
  const auto lacks_any_of = [&user](const ItemIds& cards) {
    return std::ranges::any_of(cards, [&](const std::string& card) { return !user.inventoryCard(card); });
  };
  const ServerVariables::Amounts& ratings_by_league = session.server_vars.league_thresholds;
  const bool is_below_top_league = !ratings_by_league.empty() && user.rating() < ratings_by_league.back();

  std::vector<std::string> packages;
  if (is_below_top_league) packages.emplace_back(Config::RATINGPACK_ID);
  if (lacks_any_of(session.items.fuse1_cards)) packages.emplace_back(Config::FUSE1PACK_ID);
  if (lacks_any_of(session.items.fuse2_cards)) packages.emplace_back(Config::FUSE2PACK_ID);
  return packages;
}

void Shop::activateCategory(ShopItemType category) {
  const bool is_vip = category == ShopItemType::CATEGORY_VIP;
  if (is_vip && sells_subscriptions_) return showSubscriptions();

  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  if (category == ShopItemType::CATEGORY_PACKS) screen.packs_category = packagesFor(*client_.session);
  std::optional<double> vip_end;  // only shown in the category VIP
  if (is_vip) vip_end = vipEnd();
  screen.activateCategory(category, vip_end);
}

// Returns a Unix time in milliseconds; not set if the player isn't VIP.
std::optional<double> Shop::vipEnd() {
  User& user = client_.session->user;
  const std::optional<double> end_on_game_clock = user.vipEndsTime();
  if (!end_on_game_clock) return std::nullopt;
  // The game clock counts the seconds since the player's registration.
  const double registration = user.registrationDate().value_or(0);
  return registration + *end_on_game_clock * 1000;
}

// Subscriptions. The server stores them, and only the first one counts.

// Fetches the player's subscriptions, and shows them when they arrive.
void Shop::showSubscriptions() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) {
      storeSubscriptions(answer);
      fillSubscriptions();
    } else {
      activateCategory(ShopItemType::CATEGORY_BOOSTERS);  // in place of VIP
    }
  };
  client_.requests.modalServerRequest(fetch_subscriptions, Record::object(), on_answer);
}

// Stores the player's subscriptions, and until when they make the player a VIP.
void Shop::storeSubscriptions(const RecordPtr& answer) {
  const Record& vip_ends_ms = member(*answer, "vip_ends_ms");  // null if the player isn't VIP
  std::optional<double> vip_ends;                              // in seconds
  if (!vip_ends_ms.is_null()) vip_ends = runtime::toNumber(vip_ends_ms) * 0.001;
  client_.session->user.adjustVipStatus(vip_ends);
  subscriptions_ = answer;
}

// Shows the subscription that the player has, or else those that can be bought.
void Shop::fillSubscriptions() {
  const Record& subscriptions = member(*subscriptions_, "subscriptions");  // by their id in the store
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
                                                       client_.device.storeLogo, on_click);
}

// Returns the event that is reported when the player has changed the subscription.
static Metric::Id metricOf(platform::InappSubscriptionAction action) {
  using enum platform::InappSubscriptionAction;
  if (action == CREATE) return Metric::VIPSUB_CREATED;
  if (action == CANCEL) return Metric::VIPSUB_CANCELLED;
  return Metric::VIPSUB_RESUMED;
}

// Asks the store to change the subscription, and then the server for the result.
void Shop::subscribe(platform::InappSubscriptionAction action, const std::string& id) {
  pending_subscription_.cancel();  // drops an earlier request, since the store only answers the last one
  // If the player leaves the shop before the result is there, the view that has opened the shop waits for it.
  const runtime::Done finish = client_.completion([this] { resumeWaitingCaller(); });
  pending_subscription_ = finish;  // counts as empty once `finish` is called

  const auto on_fetched = [this, finish](const RecordPtr& answer) {
    onSubscriptionChanged(answer);
    finish();  // does nothing if a later request has cancelled this one
  };
  const auto on_store_closed = [this, action, on_fetched](const std::string* subscription) {
    const bool is_confirmed = subscription && !subscription->empty();
    if (is_confirmed) client_.track.CustomEvent(metricOf(action));
    // The server is asked even if the store reports no subscription, since a confirmation may have got lost.
    requestUntilAnswered(client_, fetch_subscriptions, Record::object(), on_fetched);
  };
  client_.device.subscriptionAction(action, id, on_store_closed);
}

// Called with the player's subscriptions after the store has closed.
void Shop::onSubscriptionChanged(const RecordPtr& answer) {
  storeSubscriptions(answer);
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  const bool is_shop_open = client_.frame.screen() == &screen;  // the player may have left it by now
  const bool is_vip_shown = screen.activeCategory() == ShopItemType::CATEGORY_VIP;
  if (is_shop_open && is_vip_shown) fillSubscriptions();
}

// Called when the result of a subscription is there. Some screens, such as the one for founding a clan, send
// players to the shop to become VIP, and continue when they are back. If they were back before the result,
// the screen continues now, unless they have left it since.
void Shop::resumeWaitingCaller() {
  const runtime::Done resume_caller = std::exchange(resume_waiting_caller_, {});
  const Screen* caller_screen = caller_screen_;
  const auto resume_when_idle = [this, resume_caller, caller_screen] {
    constexpr bool call_again = true, done = false;
    if (!resume_caller) return done;  // no caller had to wait, or the session has ended
    const bool has_player_left = client_.frame.screen() != caller_screen;
    if (has_player_left) {
      resume_caller.cancel();  // callbacks that are neither called nor cancelled are reported as errors
      return done;
    }
    if (!client_.frame.isIdle()) return call_again;
    resume_caller();
    return done;
  };
  client_.loop.task.runEachFrame(resume_when_idle);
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

// Called when the player clicks on an item.
void Shop::purchase(const InventorySKU& sku, const ShopPricelistEntry& price) {
  const auto on_result = [this, &sku, price](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) requestPurchase(sku, price, agreed_price);
  };
  // For analytics: whether a player who was short of emeralds has bought some
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_EMERALDSREQUIRED_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_EMERALDSREQUIRED_FAILED};
  client_.purchases.showPurchaseConfirmation(price.price, price.currency, on_result, events);
}

// Sends the purchase to the server. `price` is from the shop's price list. `agreed_price` is the same price
// in the form that requests need, such as {{"coins", 150}}.
void Shop::requestPurchase(const InventorySKU& sku, const ShopPricelistEntry& price,
                           const Requests::Price& agreed_price) {
  Record params{{"sku_id", sku.id}};
  if (client_.frame.tutorial == card_lesson) {
    // The lesson's booster must contain this card.
    params["tutorial_mode"] = AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  } else if (sku.id == Config::FUSE1PACK_ID) {
    params["cards"] = client_.items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE1);
  } else if (sku.id == Config::FUSE2PACK_ID) {
    params["cards"] = client_.items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE2);
  }

  const auto on_answer = [this, &sku, price](const RecordPtr& answer) {
    if (!answer) return;
    // Only after a successful purchase, the answer contains the player's new coins and emeralds.
    const bool is_bought = answer->contains("softcurrency") && answer->contains("hardcurrency");
    if (is_bought) return onPurchased(sku, price, answer);
    client_.requests.showNoticeBox(
        client_.language.tr("НЕУДАЧА", "FAILURE"),
        client_.language.tr("Покупка не состоялась. Ваши монеты и изумруды остались при вас.",
                            "Nothing was bought. Your coins and emeralds are still yours."));
  };
  client_.requests.modalServerRequest("shop.purchase", params, agreed_price, on_answer);
}

// Called when the server has sold the item.
void Shop::onPurchased(const InventorySKU& sku, const ShopPricelistEntry& price, const RecordPtr& answer) {
  addAndShowPurchase(sku, answer);
  client_.gui.sounds.Play("gui_purchase_complete");
  User& user = client_.session->user;
  user.adjustSoftCurrency(/*total=*/toUnsigned((*answer)["softcurrency"]));
  user.adjustHardCurrency(/*total=*/toUnsigned((*answer)["hardcurrency"]));
  trackPurchase(sku, price);
}

// Reports the purchase to analytics.
void Shop::trackPurchase(const InventorySKU& sku, const ShopPricelistEntry& price) {
  const bool is_paid_in_coins = price.currency == CurrencyType::CURRENCY_COINS;
  const char* currency = is_paid_in_coins ? "coins" : "emeralds";
  client_.track.Purchase(sku.id, currency, price.price);

  if (client_.frame.tutorialRuns()) return;  // the events below only count purchases outside of lessons
  const bool has_own_event = sku.purchase_metric != InventorySKU::none;
  if (has_own_event) client_.track.CustomEvent(sku.purchase_metric);
  client_.track.CustomEvent(Metric::SHOPPURCHASE);
}

// Adds what was bought to the player's data, and shows it. Some purchases also bring a trophy chest, which is
// shown after that.
void Shop::addAndShowPurchase(const InventorySKU& sku, const RecordPtr& answer) {
  const AllItemsDatabase& items = client_.items;
  const auto is_one_of = [&sku](const ItemIds& ids) { return runtime::holds(ids, sku.id); };
  if (is_one_of(items.boosters)) {
    openBooster(sku, answer);
  } else if (is_one_of(items.catalysts)) {
    addCatalysts(sku, answer);
  } else if (is_one_of(items.chests)) {
    openChest(sku, answer);
  } else if (is_one_of(items.elixirs)) {
    addExplorationPoints(sku, answer);
  } else if (is_one_of(items.vips)) {
    becomeVip(sku, answer);
  } else if (sku.id == Config::RATINGPACK_ID) {
    raiseRating(sku, answer);
  } else if (sku.id == Config::FUSE1PACK_ID || sku.id == Config::FUSE2PACK_ID) {
    addFusedCards(sku);
  }
}

// Adds the cards from a booster, a pack of random cards, and shows them.
void Shop::openBooster(const InventorySKU& sku, const RecordPtr& answer) {
  ++client_.session->user.stats.boosters_got;
  client_.requests.applyTotals(*answer);
  const auto* booster = dynamic_cast<const InventoryBoosterSKU*>(&sku);  // not null: only called for boosters
  const std::string joined_cards = toText(member(*answer, "resulting_cards"));  // ids, separated by ";"
  const std::vector<std::string> cards = runtime::split(joined_cards, ";");

  // The player gets scrolls in place of superfluous copies of black cards. They are shown after the cards.
  const std::uint32_t scrolls = toUnsigned(member(*answer, "scrolls_gain"));
  const auto show_scrolls = [this, scrolls] { showScrollsForCopies(client_, scrolls); };
  addAndShowSpecialCards(client_, booster, cards, /*on_close=*/show_scrolls);
}

// Returns a callback that shows the trophy chest that some purchases also bring.
static std::function<void()> trophyChestCallback(Client& client, const RecordPtr& answer) {
  return [&client, answer] { checkAndShowNewTrophyChest(client, *answer); };
}

void Shop::addCatalysts(const InventorySKU& sku, const RecordPtr& answer) {
  const std::uint32_t catalysts = toUnsigned(member(*answer, "resulting_catalysts"));
  if (catalysts == 0) return;
  client_.session->user.increaseCatalysts(catalysts);
  const std::string_view text =
      client_.language.tr("Ваши катализаторы прибыли! Они увеличат шанс апгрейда карт.",
                          "Your catalysts have arrived. They will increase the chance of card upgrades.");
  showGainedItem(client_, sku, catalysts, client_.language.tr("КАТАЛИЗАТОР", "CATALYST"), text,
                 trophyChestCallback(client_, answer));
}

// Elixirs give exploration points.
void Shop::addExplorationPoints(const InventorySKU& sku, const RecordPtr& answer) {
  const std::uint32_t points = toUnsigned(member(*answer, "exploration_points_gain"));
  if (points == 0) return;
  client_.session->user.increaseExtraExplorationPoints(points);
  const std::string_view text = client_.language.tr(
      "Вы выпили бодрящий эликсир, силы вернулись к вам. Вы получили новые очки исследования:",
      "You've drunk an invigorating elixir, and your strength is back. Your new exploration points:");
  showGainedItem(client_, sku, points, client_.language.tr("ЭЛИКСИР", "ELIXIR"), text,
                 trophyChestCallback(client_, answer));
}

// Shows the coins that the chest contained.
void Shop::openChest(const InventorySKU& sku, const RecordPtr& answer) {
  Dialog_ChestCoins& dialog = client_.dialogs.get<Dialog_ChestCoins>();
  const auto& chest = dynamic_cast<const InventoryChestSKU&>(sku);
  const std::uint32_t coins = toUnsigned(member(*answer, "softcurrency_gain"));
  dialog.fillup(client_.icons, chest, coins);
  client_.frame.closeOnClick(dialog.btn_close, dialog, trophyChestCallback(client_, answer));
  client_.frame.showModalDialog(dialog);
}

void Shop::becomeVip(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  const bool is_new_vip = !user.vipAccountActive();
  user.adjustVipStatus(runtime::toNumber(member(*answer, "vip_ends_sec")));

  Dialog_PurchasedVIP& dialog = client_.dialogs.get<Dialog_PurchasedVIP>();
  dialog.fillup(client_.icons, dynamic_cast<const InventoryVIPSKU&>(sku), is_new_vip);
  activateCategory(ShopItemType::CATEGORY_VIP);
  client_.frame.closeOnClick(dialog.btn_close, dialog, trophyChestCallback(client_, answer));
  client_.frame.showModalDialog(dialog);
}

// For the package that raises the player's rating, which may lead to a higher league
void Shop::raiseRating(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  user.adjustRating(/*new_rating=*/toUnsigned(member(*answer, "rating")));
  user.adjustLeague(/*new_league=*/toUnsigned(member(*answer, "league")));
  removePackage(sku.id);

  const core::Language& language = client_.language;
  const std::string_view league = language.tr(LeagueType::names.at(user.league()));
  const std::string message =
      language.tr("Вам начислен рейтинг %1 (лига «%2»)!", "You now have a rating of %1 ('%2' league)!",
                  {user.rating(), league});
  client_.requests.showNoticeBox(language.tr("ВЫПОЛНЕНО", "DONE"), message);
}

// For the packages that contain all fusion cards of the first or second order
void Shop::addFusedCards(const InventorySKU& sku) {
  User& user = client_.session->user;
  const bool is_first_order = sku.id == Config::FUSE1PACK_ID;
  const ItemIds& cards = is_first_order ? client_.items.fuse1_cards : client_.items.fuse2_cards;
  for (const std::string& id : cards) {
    auto* owned_card = dynamic_cast<InventoryUnitCard*>(user.inventoryCard(id));
    if (owned_card) {
      owned_card->fused_skill_level = 1;  // unlocks the skill; there is no higher level
    } else {
      user.putInventoryConquestUnitCard(*client_.items.find<InventoryUnitCardSKU>(id));
    }
  }
  removePackage(sku.id);
  offerDeckEditor(is_first_order);
}

// Asks whether the player wants to see the new fusion cards.
void Shop::offerDeckEditor(bool is_first_order) {
  const core::Language& language = client_.language;
  std::string_view order = language.tr("второго", "second");
  if (is_first_order) order = language.tr("первого", "first");
  const std::string question = language.tr(
      "Вы получили полный набор из 20 Карт Слияния %1 порядка! Хотите открыть редактор колоды "
      "для их просмотра?",
      "You've received a full set of 20 Fusion Cards (%1 order)! Do you want to open the Deck "
      "Editor?",
      {order});
  const auto on_result = [this](bool yes) {
    if (yes) leaveForDeck();
  };
  client_.requests.showConfirmationBox(language.tr("ПОЗДРАВЛЯЕМ!", "CONGRATULATIONS!"), question, on_result);
}

// Replaces the shop by the deck editor.
void Shop::leaveForDeck() {
  Screen_Shop& shop = client_.screens.get<Screen_Shop>();
  // The shop's caller continues when the deck editor is closed, instead of now.
  const runtime::Done on_deck_closed = client_.frame.takeCloseCallback(shop);
  const auto show_deck = [this, on_deck_closed] {
    client_.navigator.showDeck(DeckCategory::UNIT, on_deck_closed);
  };
  client_.frame.closeScreen(shop, show_deck);
}

}  // namespace lobby
