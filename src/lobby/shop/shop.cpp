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
  client.navigator.showShop = [this](ShopItemType category, const Navigator::Done& on_close) {
    showShop(category, on_close);
  };
}

void Shop::showShop(ShopItemType category, const Navigator::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_SHOP);
  client_.track.ScreenView("shop");
  sells_subscriptions_ =
      client_.device.inappCapabilities() & platform::InappPlatformCapabilities::HAS_SUBSCRIPTIONS;
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  const auto shown = std::make_shared<ShopItemType>(category);  // category to show when the player returns
  subscriptions_.reset();
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    client_.frame.onClick(*screen.buttons_by_category[i], [this, i, shown] {
      *shown = static_cast<ShopItemType>(i);
      activateCategory(*shown);
    });
  }
  const auto hasCard = [this] {
    return client_.session->user.inventoryCard(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL) != nullptr;
  };
  const auto fill = [this, &screen, shown, hasCard, hadCard = hasCard()] {
    // During the lesson, the shop closes as soon as the player gets the booster's card, because the lesson
    // continues in the deck editor. Players who had the card before have come for something else.
    const bool hasLearnt = client_.frame.tutorial == cardLesson && !hadCard && hasCard();
    if (hasLearnt) return client_.frame.closeScreen(screen);
    screen.fillup(
        *client_.session, client_.icons,
        [this](const InventorySKU& sku, const ShopPricelistEntry& price) { purchase(sku, price); },
        [this](const InventorySKU& sku) {
          client_.requests.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
        });
    if (*shown != ShopItemType::CATEGORY_VIP || !sells_subscriptions_) return activateCategory(*shown);
    subscriptions_ ? fillSubscriptions() : activateCategory(ShopItemType::CATEGORY_BOOSTERS);
  };
  const auto opened = [this, &screen, category] {
    if (category == ShopItemType::CATEGORY_VIP && sells_subscriptions_) showSubscriptions();
    if (screen.booster_for_tutorial) client_.frame.announce("the shop is open", *screen.booster_for_tutorial);
  };
  // The caller will check whether the player is VIP. So `on_close` is only called after a pending
  // subscription has been completed.
  const auto leave = [this, on_close] {
    if (!subscribing_) return on_close();
    waiting_caller_.drop();  // from an earlier visit to the shop
    waiting_caller_ = on_close;
    caller_screen_ = client_.frame.screen();
  };
  client_.frame.showScreen(screen, {.fill = fill,
                                    .on_open = opened,
                                    .waiting = {on_close ? client_.completion(leave) : Navigator::Done()}});
}

// Packages are only offered to players who lack something that they contain.
static std::vector<std::string> packagesFor(const GameSession& session) {
  std::vector<std::string> packages;
  const User& user = session.user;
  const auto lacks = [&](const std::string& card) { return !user.inventoryCard(card); };
  const ServerVariables::Amounts& leagues = session.server_vars.league_thresholds;
  if (!leagues.empty() && user.rating() < leagues.back()) packages.emplace_back(Config::RATINGPACK_ID);
  if (std::ranges::any_of(session.items.fuse1_cards, lacks)) packages.emplace_back(Config::FUSE1PACK_ID);
  if (std::ranges::any_of(session.items.fuse2_cards, lacks)) packages.emplace_back(Config::FUSE2PACK_ID);
  return packages;
}

void Shop::activateCategory(ShopItemType category) {
  if (category == ShopItemType::CATEGORY_VIP && sells_subscriptions_) return showSubscriptions();
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  User& user = client_.session->user;
  std::optional<double> vipEnds;  // Unix time
  if (category == ShopItemType::CATEGORY_VIP) {
    if (const auto end = user.vipEndsTime()) vipEnds = user.registrationDate().value_or(0) + *end * 1000;
  }
  if (category == ShopItemType::CATEGORY_PACKS) screen.packs_category = packagesFor(*client_.session);
  screen.activateCategory(category, vipEnds);
}

// Subscriptions. The server stores them, and only the first one counts.

void Shop::showSubscriptions() {
  client_.requests.modalServerRequest(fetchSubscriptions, Record::object(), [this](const RecordPtr& answer) {
    if (!answer) return activateCategory(ShopItemType::CATEGORY_BOOSTERS);
    takeSubscriptions(answer);
    fillSubscriptions();
  });
}

void Shop::takeSubscriptions(const RecordPtr& answer) {
  const Record& ends = member(*answer, "vip_ends_ms");
  client_.session->user.adjustVipStatus(ends.is_null() ? std::nullopt
                                                       : std::optional(runtime::toNumber(ends) * 0.001));
  subscriptions_ = answer;
}

void Shop::fillSubscriptions() {
  std::optional<platform::InappSubscription> active;
  if (const Record& all = member(*subscriptions_, "subscriptions"); all.is_object() && !all.empty()) {
    active.emplace(all.begin().key(), all.begin().value());
  }
  client_.screens.get<Screen_Shop>().showSubscriptions(
      client_.prices->category("vip"), active ? &*active : nullptr, client_.device.storeLogo,
      [this](auto action, const std::string& id) { subscribe(action, id); });
}

void Shop::subscribe(platform::InappSubscriptionAction action, const std::string& id) {
  const auto answered = client_.completion([this] { resumeCaller(); });
  subscribing_.drop();  // the store only answers the last request
  subscribing_ = answered;
  client_.device.subscriptionAction(action, id, [this, action, answered](const std::string* subscription) {
    if (subscription && !subscription->empty()) {
      using Action = platform::InappSubscriptionAction;
      client_.track.CustomEvent(action == Action::CREATE   ? Metric::VIPSUB_CREATED
                                : action == Action::CANCEL ? Metric::VIPSUB_CANCELLED
                                                           : Metric::VIPSUB_RESUMED);
    }
    // The player may have left the shop by now. The server is asked even if the store reports no
    // subscription, since a confirmation may have got lost.
    requestUntilAnswered(client_, fetchSubscriptions, Record::object(),
                         [this, answered](const RecordPtr& answer) {
                           takeSubscriptions(answer);
                           const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
                           const bool isShown = client_.frame.screen() == &screen;
                           if (isShown && screen.activeCategory() == ShopItemType::CATEGORY_VIP)
                             fillSubscriptions();
                           answered();
                         });
  });
}

// Called when the store and the server have answered a request for a subscription. If the player has already
// left the shop, its caller continues now, but only if its screen is still on top.
void Shop::resumeCaller() {
  client_.loop.task.thread([this, left = std::exchange(waiting_caller_, {}), place = caller_screen_] {
    if (!left) return false;
    const bool is_there = client_.frame.screen() == place;
    if (is_there && !client_.frame.isIdle()) return true;
    is_there ? left() : left.drop();
    return false;
  });
}

void Shop::takeOffShelf(const std::string& package) {
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  std::erase(screen.packs_category, package);
  screen.resetCategory();
  screen.activateCategory(ShopItemType::CATEGORY_PACKS);
  client_.gui.sounds.Play("gong");
}

// Purchases

void Shop::purchase(const InventorySKU& sku, const ShopPricelistEntry& price) {
  const auto request = [this, &sku, price](const Requests::Price& agreed) {
    Record params{{"sku_id", sku.id}};
    if (client_.frame.tutorial == cardLesson) {
      params["tutorial_mode"] = AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
    } else if (sku.id == Config::FUSE1PACK_ID || sku.id == Config::FUSE2PACK_ID) {
      params["cards"] = client_.items.GatherFusedCardIds(sku.id == Config::FUSE1PACK_ID ? 1 : 2);
    }
    client_.requests.modalServerRequest(
        "shop.purchase", std::move(params), agreed, [this, &sku, price](const RecordPtr& answer) {
          if (!answer) return;
          if (!answer->contains("softcurrency") || !answer->contains("hardcurrency")) {
            return client_.requests.showNoticeBox(
                client_.language.tr("НЕУДАЧА", "FAILURE"),
                client_.language.tr("Покупка не состоялась. Ваши монеты и изумруды остались при вас.",
                                    "Nothing was bought. Your coins and emeralds are still yours."));
          }
          receive(sku, answer);
          client_.gui.sounds.Play("gui_purchase_complete");
          client_.session->user.adjustSoftCurrency(toUnsigned((*answer)["softcurrency"]));
          client_.session->user.adjustHardCurrency(toUnsigned((*answer)["hardcurrency"]));
          const bool isInCoins = price.currency == CurrencyType::CURRENCY_COINS;
          client_.track.Purchase(sku.id, isInCoins ? "coins" : "emeralds", price.price);
          if (client_.frame.tutorialRuns()) return;
          if (sku.purchase_metric != InventorySKU::none) client_.track.CustomEvent(sku.purchase_metric);
          client_.track.CustomEvent(Metric::SHOPPURCHASE);
        });
  };
  client_.purchases.showPurchaseConfirmation(
      price.price, price.currency,
      [request](bool yes, const Requests::Price& agreed) {
        if (yes) request(agreed);
      },
      {Metric::PURCHASEINTENT_EMERALDSREQUIRED_SUCCESS, Metric::PURCHASEINTENT_EMERALDSREQUIRED_FAILED});
}

void Shop::receive(const InventorySKU& sku, const RecordPtr& answer) {
  using Receive = void (Shop::*)(const InventorySKU&, const RecordPtr&);
  const std::pair<ItemIds, Receive> kinds[] = {
      {client_.items.boosters, &Shop::openBooster},
      {client_.items.catalysts, &Shop::unpack},
      {client_.items.chests, &Shop::openChest},
      {client_.items.elixirs, &Shop::unpack},
      {client_.items.vips, &Shop::becomeVip},
      {{Config::RATINGPACK_ID}, &Shop::raiseRating},
      {{Config::FUSE1PACK_ID, Config::FUSE2PACK_ID}, &Shop::addFusedCards}};
  for (const auto& [items, receive] : kinds) {
    if (runtime::holds(items, sku.id)) (this->*receive)(sku, answer);
  }
}

void Shop::openBooster(const InventorySKU& sku, const RecordPtr& answer) {
  ++client_.session->user.stats.boosters_got;
  client_.requests.applyTotals(*answer);
  addAndShowSpecialCards(client_, dynamic_cast<const InventoryBoosterSKU*>(&sku),
                         runtime::split(toText(member(*answer, "resulting_cards")), ";"),
                         [this, scrolls = toUnsigned(member(*answer, "scrolls_gain"))] {
                           showScrollsForCopies(client_, scrolls);
                         });
}

// Catalysts and elixirs: adds their amount to the player's balance
void Shop::unpack(const InventorySKU& sku, const RecordPtr& answer) {
  static constexpr struct {
    const char* field;
    void (User::*add)(std::uint32_t amount);
    core::Text title, text;
  } packs[] = {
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
  for (const auto& pack : packs) {
    const std::uint32_t amount = toUnsigned(member(*answer, pack.field));
    if (amount == 0) continue;
    (client_.session->user.*pack.add)(amount);
    showGainedItem(client_, sku, amount, client_.language.tr(pack.title), client_.language.tr(pack.text),
                   [this, answer] { lookForChest(answer); });
  }
}

void Shop::openChest(const InventorySKU& sku, const RecordPtr& answer) {
  Dialog_ChestCoins& dialog = client_.dialogs.get<Dialog_ChestCoins>();
  dialog.fillup(client_.icons, dynamic_cast<const InventoryChestSKU&>(sku),
                toUnsigned(member(*answer, "softcurrency_gain")));
  client_.frame.onClick(dialog.btn_close, [this, &dialog, answer] {
    client_.frame.closeModalDialog(dialog, [this, answer] { lookForChest(answer); });
  });
  client_.frame.showModalDialog(dialog);
}

void Shop::becomeVip(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  const bool isFirst = !user.vipAccountActive();
  user.adjustVipStatus(runtime::toNumber(member(*answer, "vip_ends_sec")));
  Dialog_PurchasedVIP& dialog = client_.dialogs.get<Dialog_PurchasedVIP>();
  dialog.fillup(client_.icons, dynamic_cast<const InventoryVIPSKU&>(sku), isFirst);
  activateCategory(ShopItemType::CATEGORY_VIP);
  client_.frame.onClick(dialog.btn_close, [this, &dialog, answer] {
    client_.frame.closeModalDialog(dialog, [this, answer] { lookForChest(answer); });
  });
  client_.frame.showModalDialog(dialog);
}

void Shop::lookForChest(const RecordPtr& answer) { checkAndShowNewTrophyChest(client_, *answer); }

void Shop::raiseRating(const InventorySKU& sku, const RecordPtr& answer) {
  User& user = client_.session->user;
  user.adjustRating(toUnsigned(member(*answer, "rating")));
  user.adjustLeague(toUnsigned(member(*answer, "league")));
  takeOffShelf(sku.id);
  client_.requests.showNoticeBox(
      client_.language.tr("ВЫПОЛНЕНО", "DONE"),
      client_.language.tr("Вам начислен рейтинг %1 (лига «%2»)!",
                          "You now have a rating of %1 ('%2' league)!",
                          {user.rating(), client_.language.tr(LeagueType::names.at(user.league()))}));
}

void Shop::addFusedCards(const InventorySKU& sku, const RecordPtr&) {
  const bool isFirstOrder = sku.id == Config::FUSE1PACK_ID;
  User& user = client_.session->user;
  for (const std::string& id : isFirstOrder ? client_.items.fuse1_cards : client_.items.fuse2_cards) {
    if (auto* owned = dynamic_cast<InventoryUnitCard*>(user.inventoryCard(id))) {
      owned->fused_skill_level = 1;
    } else {
      user.putInventoryConquestUnitCard(*client_.items.find<InventoryUnitCardSKU>(id));
    }
  }
  takeOffShelf(sku.id);
  const core::Text text =
      isFirstOrder
          ? core::Text(
                "Вы получили полный набор из 20 Карт Слияния первого порядка! Хотите открыть редактор "
                "колоды для их просмотра?",
                "You've received a full set of 20 Fusion Cards (first order)! Do you want to open the Deck "
                "Editor?")
          : core::Text(
                "Вы получили полный набор из 20 Карт Слияния второго порядка! Хотите открыть редактор "
                "колоды для их просмотра?",
                "You've received a full set of 20 Fusion Cards (second order)! Do you want to open the Deck "
                "Editor?");
  client_.requests.showConfirmationBox(
      client_.language.tr("ПОЗДРАВЛЯЕМ!", "CONGRATULATIONS!"), client_.language.tr(text), [this](bool yes) {
        if (!yes) return;
        // Passes the shop's `waiting` callbacks on to the deck editor, so that the shop's caller continues
        // when the deck editor is closed.
        Screen_Shop& shop = client_.screens.get<Screen_Shop>();
        client_.frame.closeScreen(shop, [this, on_close = client_.frame.takeCloseCallback(shop)] {
          client_.navigator.showDeck(DeckCategory::UNIT, on_close);
        });
      });
}

}  // namespace lobby
