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
  // The category chosen last, shared by the callbacks that set it and show it. Each visit has its own, since
  // the player can open the shop again from a screen above it.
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
    if (isForSubscriptions(category)) showSubscriptions();
    if (screen.booster_for_tutorial) client_.frame.announce("the shop is open", *screen.booster_for_tutorial);
  };
  Navigator::Done on_closed;  // stays empty if no caller waits for the shop to close
  if (resume_caller) {
    // The caller will check whether the player is VIP.
    on_closed = client_.completion([this, resume_caller] { subscriptions_.callWhenDecided(resume_caller); });
  }
  client_.frame.showScreen(screen, {.fill = fill, .onOpen = on_open, .onClosed = {on_closed}});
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

// Whether the category offers subscriptions instead of the shop's own items.
bool Shop::isForSubscriptions(ShopItemType category) const {
  return category == ShopItemType::CATEGORY_VIP && subscriptions_.areSold();
}

// Fills the shop, and opens this category.
void Shop::fillShop(ShopItemType category) {
  const auto buy = [this](const InventorySKU& sku, const ShopPricelistEntry& price) {
    std::make_shared<ShopPurchase>(client_, *this, sku, price)->confirm();
  };
  const auto describe = [this](const InventorySKU& sku) {
    client_.messages.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
  };
  client_.screens.get<Screen_Shop>().fillup(*client_.session, client_.icons, buy, describe);

  if (!isForSubscriptions(category)) {
    activateCategory(category);
  } else if (subscriptions_.areFetched()) {
    subscriptions_.showFetched();
  } else {
    activateCategory(ShopItemType::CATEGORY_BOOSTERS);  // until the server has answered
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

void Shop::activateCategory(ShopItemType category) {
  if (isForSubscriptions(category)) return showSubscriptions();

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

void Shop::showSubscriptions() {
  const auto on_failure = [this] { activateCategory(ShopItemType::CATEGORY_BOOSTERS); };
  subscriptions_.fetchAndShow(on_failure);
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
