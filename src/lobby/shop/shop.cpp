#include "lobby/shop/shop.h"

#include "lobby/client.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/shop/shop_purchase.h"

namespace lobby {

using platform::Metric;
namespace Config = platform::StaticConfig;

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
  subscriptions_.forget();
  const Visit new_visit{.category = category, .had_lesson_card = ownsLessonCard(client_)};
  const auto visit = std::make_shared<Visit>(new_visit);
  handleCategoryClicks(visit);

  Navigator::Done on_closed;  // stays empty if no caller waits for the shop to close
  if (resume_caller) {
    // The caller will check whether the player is VIP.
    on_closed = client_.completion([this, resume_caller] { subscriptions_.callWhenDecided(resume_caller); });
  }
  client_.frame.showScreen(client_.screens.get<Screen_Shop>(), {.fill = [this, visit] { fill(*visit); },
                                                                .onOpen = [this, visit] { onOpen(*visit); },
                                                                .onClosed = {on_closed}});
}

// Lets the player change the category.
void Shop::handleCategoryClicks(const std::shared_ptr<Visit>& visit) {
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    const auto category = static_cast<ShopItemType>(i);
    client_.frame.onClick(*screen.buttons_by_category[i], [this, category, visit] {
      visit->category = category;
      activateCategory(category);
    });
  }
}

// Called when the shop opens, and when the player returns to it from another view.
void Shop::fill(const Visit& visit) {
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  if (hasFinishedLesson(visit)) return client_.frame.closeScreen(screen);

  const auto buy = [this](const InventorySKU& sku, const ShopPricelistEntry& price) {
    std::make_shared<ShopPurchase>(client_, *this, sku, price)->confirm();
  };
  const auto describe = [this](const InventorySKU& sku) {
    client_.messages.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
  };
  screen.fillup(*client_.session, client_.icons, buy, describe);
  showCategory(visit.category, Subscriptions::show_known);  // since `fill` must not send requests
}

// Called when the shop has fully appeared.
void Shop::onOpen(const Visit& visit) {
  activateCategory(visit.category);
  const Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  if (screen.booster_for_tutorial) client_.frame.announce("the shop is open", *screen.booster_for_tutorial);
}

// A lesson sends the player from the deck editor to the shop to buy a card, and continues in the editor.
bool Shop::hasFinishedLesson(const Visit& visit) const {
  const bool has_bought_card = !visit.had_lesson_card && ownsLessonCard(client_);
  return has_bought_card && client_.frame.tutorial == card_lesson;
}

void Shop::activateCategory(ShopItemType category) { showCategory(category, Subscriptions::request); }

// Shows what the category offers: the shop's items or, if the device's store sells VIP, its subscriptions.
void Shop::showCategory(ShopItemType category, Subscriptions subscriptions) {
  const bool offers_subscriptions = category == ShopItemType::CATEGORY_VIP && subscriptions_.areSold();
  if (!offers_subscriptions) return showItems(category);

  const auto show_boosters = [this] { showItems(ShopItemType::CATEGORY_BOOSTERS); };
  if (subscriptions == Subscriptions::request) {
    subscriptions_.fetchAndShow(/*on_failure=*/show_boosters);
  } else if (subscriptions_.areFetched()) {
    subscriptions_.showFetched();
  } else {
    show_boosters();  // until the server has answered
  }
}

// Packages are only offered to players who lack something that they contain.
static ItemIds packagesFor(const GameSession& session) {
  const User& user = session.user;
  const ServerVariables::Amounts& ratings_by_league = session.server_vars.league_thresholds;
  const bool is_below_top_league = !ratings_by_league.empty() && user.rating() < ratings_by_league.back();

  ItemIds packs_category;
  if (is_below_top_league) packs_category.emplace_back(Config::RATINGPACK_ID);
  const ItemIds missing_fuse1_cards = user.missingCards(session.items.fuse1_cards);
  const ItemIds missing_fuse2_cards = user.missingCards(session.items.fuse2_cards);
  if (!missing_fuse1_cards.empty()) packs_category.emplace_back(Config::FUSE1PACK_ID);
  if (!missing_fuse2_cards.empty()) packs_category.emplace_back(Config::FUSE2PACK_ID);
  return packs_category;
}

void Shop::showItems(ShopItemType category) {
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  if (category == ShopItemType::CATEGORY_VIP) {
    const std::optional<double> vip_end = vipEnd();
    if (vip_end) return screen.showVipAccount(*vip_end);
  }
  if (category == ShopItemType::CATEGORY_PACKS) packages_ = packagesFor(*client_.session);
  screen.activateCategory(category, itemsOf(category));
}

const ItemIds& Shop::itemsOf(ShopItemType category) const {
  const AllItemsDatabase& items = client_.items;
  switch (category) {
    case ShopItemType::CATEGORY_BOOSTERS:
      return items.boosters;
    case ShopItemType::CATEGORY_CATALYSTS:
      return items.catalysts;
    case ShopItemType::CATEGORY_CHESTS:
      return items.chests;
    case ShopItemType::CATEGORY_ELIXIRS:
      return items.elixirs;
    case ShopItemType::CATEGORY_VIP:
      return items.vips;
    default:
      return packages_;
  }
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

void Shop::removePackage(const std::string& package) {
  Screen_Shop& screen = client_.screens.get<Screen_Shop>();
  std::erase(packages_, package);
  screen.resetCategory();  // so that the open category is redrawn
  screen.activateCategory(ShopItemType::CATEGORY_PACKS, packages_);
  client_.gui.sounds.Play("gong");
}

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
