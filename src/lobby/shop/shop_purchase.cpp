#include "lobby/shop/shop_purchase.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/rewards.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/shop/shop.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;
namespace Config = platform::StaticConfig;

// A package with all fusion cards of the first or second order
struct FusionPack {
  std::string_view id;
  std::uint32_t subtier;  // of its cards
  core::Text order;
};
static constexpr FusionPack fusion_packs[] = {
    {Config::FUSE1PACK_ID, CardSubtierType::SUBTIER_FUSE1, {"первого", "first"}},
    {Config::FUSE2PACK_ID, CardSubtierType::SUBTIER_FUSE2, {"второго", "second"}}};

// Returns null for all other items.
static const FusionPack* findFusionPack(const InventorySKU& sku) {
  const auto* pack = std::ranges::find(fusion_packs, sku.id, &FusionPack::id);
  return pack == std::end(fusion_packs) ? nullptr : pack;
}

void ShopPurchase::confirm() {
  shop_.addWanted(sku_.id);
  const auto on_result = [self = shared_from_this()](bool may_go_on, const Requests::Price& agreed_price) {
    // If the player had to get more coins first, the item may have been bought or given up meanwhile.
    const bool is_still_wanted = self->shop_.removeWanted(self->sku_.id);
    if (may_go_on && is_still_wanted) self->request(agreed_price);
  };
  // For analytics: whether a player who was short of emeralds has bought some
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_EMERALDSREQUIRED_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_EMERALDSREQUIRED_FAILED};
  client_.purchases.showPurchaseConfirmation(price_.price, price_.currency, on_result, events);
}

// Sends the purchase to the server. `agreed_price` is the price in the form that requests need, such as
// {{"coins", 150}}.
void ShopPurchase::request(const Requests::Price& agreed_price) {
  Record params{{"sku_id", sku_.id}};
  const bool is_bought_in_lesson = client_.frame.tutorial == TutorialStages::STAGE_COMPLEX;
  if (is_bought_in_lesson) {
    // The lesson's booster must contain this card.
    params["tutorial_mode"] = AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  } else if (const FusionPack* pack = findFusionPack(sku_)) {
    params["cards"] = client_.items.GatherFusedCardIds(pack->subtier);
  }

  const auto on_answer = [self = shared_from_this()](const RecordPtr& answer) {
    if (!answer) return;
    // Only after a successful purchase, the answer contains the player's new coins and emeralds.
    const bool is_sold = answer->contains("softcurrency") && answer->contains("hardcurrency");
    if (is_sold) {
      self->answer_ = answer;
      self->onSold();
    } else {
      self->explainFailure();
    }
  };
  client_.requests.modalServerRequest("shop.purchase", params, agreed_price, on_answer);
}

void ShopPurchase::explainFailure() {
  const std::string_view text =
      client_.language.tr("Покупка не состоялась. Ваши монеты и изумруды остались при вас.",
                          "Nothing was bought. Your coins and emeralds are still yours.");
  client_.messages.showNoticeBox(client_.language.tr("НЕУДАЧА", "FAILURE"), text);
}

void ShopPurchase::onSold() {
  addAndShow();
  client_.gui.sounds.Play("gui_purchase_complete");
  User& user = client_.session->user;
  user.adjustSoftCurrency(/*total=*/toUnsigned((*answer_)["softcurrency"]));
  user.adjustHardCurrency(/*total=*/toUnsigned((*answer_)["hardcurrency"]));
  track();
}

// Reports the purchase to analytics.
void ShopPurchase::track() {
  const bool is_paid_in_coins = price_.currency == CurrencyType::CURRENCY_COINS;
  const char* currency = is_paid_in_coins ? "coins" : "emeralds";
  client_.track.Purchase(sku_.id, currency, price_.price);

  if (client_.frame.tutorialRuns()) return;  // the events below only count purchases outside of lessons
  const bool has_own_event = sku_.purchase_metric != InventorySKU::none;
  if (has_own_event) client_.track.CustomEvent(sku_.purchase_metric);
  client_.track.CustomEvent(Metric::SHOPPURCHASE);
}

void ShopPurchase::addAndShow() {
  // The item's class says what it contains. Only packages have none of their own.
  if (const auto* booster = dynamic_cast<const InventoryBoosterSKU*>(&sku_)) {
    openBooster(*booster);
  } else if (const auto* chest = dynamic_cast<const InventoryChestSKU*>(&sku_)) {
    openChest(*chest);
  } else if (const auto* vip = dynamic_cast<const InventoryVIPSKU*>(&sku_)) {
    becomeVip(*vip);
  } else if (dynamic_cast<const InventoryCatalystSKU*>(&sku_)) {
    addCatalysts();
  } else if (dynamic_cast<const InventoryElixirSKU*>(&sku_)) {
    addExplorationPoints();
  } else if (const FusionPack* pack = findFusionPack(sku_)) {
    addFusedCards(*pack);
  } else if (sku_.id == Config::RATINGPACK_ID) {
    raiseRating();
  }
}

// Adds the cards from a booster, a pack of random cards, and shows them.
void ShopPurchase::openBooster(const InventoryBoosterSKU& booster) {
  ++client_.session->user.stats.boosters_got;
  client_.requests.applyTotals(*answer_);
  const std::string joined_cards = toText(member(*answer_, "resulting_cards"));  // ids, separated by ";"
  const std::vector<std::string> cards = runtime::split(joined_cards, ";");

  // The player gets scrolls in place of superfluous copies of black cards. They are shown after the cards.
  const std::uint32_t scrolls = toUnsigned(member(*answer_, "scrolls_gain"));
  const auto show_scrolls = [&client = client_, scrolls] { showScrollsForCopies(client, scrolls); };
  addAndShowSpecialCards(client_, &booster, cards, /*on_close=*/show_scrolls);
}

// Some purchases also bring a trophy chest. Returns a callback that shows it after what was bought.
std::function<void()> ShopPurchase::trophyChestCallback() {
  return [&client = client_, answer = answer_] { checkAndShowNewTrophyChest(client, *answer); };
}

void ShopPurchase::addCatalysts() {
  const std::uint32_t catalysts = toUnsigned(member(*answer_, "resulting_catalysts"));
  if (catalysts == 0) return;
  client_.session->user.increaseCatalysts(catalysts);
  const std::string_view text =
      client_.language.tr("Ваши катализаторы прибыли! Они увеличат шанс апгрейда карт.",
                          "Your catalysts have arrived. They will increase the chance of card upgrades.");
  showGainedItem(client_, sku_, catalysts, client_.language.tr("КАТАЛИЗАТОР", "CATALYST"), text,
                 trophyChestCallback());
}

// Elixirs give exploration points.
void ShopPurchase::addExplorationPoints() {
  const std::uint32_t points = toUnsigned(member(*answer_, "exploration_points_gain"));
  if (points == 0) return;
  client_.session->user.increaseExtraExplorationPoints(points);
  const std::string_view text = client_.language.tr(
      "Вы выпили бодрящий эликсир, силы вернулись к вам. Вы получили новые очки исследования:",
      "You've drunk an invigorating elixir, and your strength is back. Your new exploration points:");
  showGainedItem(client_, sku_, points, client_.language.tr("ЭЛИКСИР", "ELIXIR"), text,
                 trophyChestCallback());
}

// Shows the coins that the chest contained.
void ShopPurchase::openChest(const InventoryChestSKU& chest) {
  Dialog_ChestCoins& dialog = client_.dialogs.get<Dialog_ChestCoins>();
  const std::uint32_t coins = toUnsigned(member(*answer_, "softcurrency_gain"));
  dialog.fillup(client_.icons, chest, coins);
  client_.frame.closeOnClick(dialog.btn_close, dialog, trophyChestCallback());
  client_.frame.showModalDialog(dialog);
}

void ShopPurchase::becomeVip(const InventoryVIPSKU& vip) {
  User& user = client_.session->user;
  const bool is_new_vip = !user.vipAccountActive();
  user.adjustVipStatus(runtime::toNumber(member(*answer_, "vip_ends_sec")));

  Dialog_PurchasedVIP& dialog = client_.dialogs.get<Dialog_PurchasedVIP>();
  dialog.fillup(client_.icons, vip, is_new_vip);
  shop_.activateCategory(ShopItemType::CATEGORY_VIP);
  client_.frame.closeOnClick(dialog.btn_close, dialog, trophyChestCallback());
  client_.frame.showModalDialog(dialog);
}

// For the package that raises the player's rating, which may lead to a higher league
void ShopPurchase::raiseRating() {
  User& user = client_.session->user;
  user.adjustRating(toUnsigned(member(*answer_, "rating")));
  user.adjustLeague(toUnsigned(member(*answer_, "league")));
  shop_.removePackage(sku_.id);

  const core::Language& language = client_.language;
  const std::string_view league = language.tr(LeagueType::names.at(user.league()));
  const std::string message =
      language.tr("Вам начислен рейтинг %1 (лига «%2»)!", "You now have a rating of %1 ('%2' league)!",
                  {user.rating(), league});
  client_.messages.showNoticeBox(language.tr("ВЫПОЛНЕНО", "DONE"), message);
}

// Adds the cards of the pack, and unlocks the skills of those that the player owns already.
void ShopPurchase::addFusedCards(const FusionPack& pack) {
  User& user = client_.session->user;
  for (const std::string& id : client_.items.GatherFusedCardIds(pack.subtier)) {
    auto* owned_card = dynamic_cast<InventoryUnitCard*>(user.inventoryCard(id));
    if (owned_card) {
      owned_card->fused_skill_level = 1;  // there is no higher level
    } else {
      user.putInventoryConquestUnitCard(*client_.items.find<InventoryUnitCardSKU>(id));
    }
  }
  shop_.removePackage(sku_.id);
  offerDeckEditor(pack);
}

// Asks whether the player wants to see the new fusion cards.
void ShopPurchase::offerDeckEditor(const FusionPack& pack) {
  const core::Language& language = client_.language;
  const std::string question = language.tr(
      "Вы получили полный набор из 20 Карт Слияния %1 порядка! Хотите открыть редактор колоды "
      "для их просмотра?",
      "You've received a full set of 20 Fusion Cards (%1 order)! Do you want to open the Deck "
      "Editor?",
      {language.tr(pack.order)});
  const auto on_result = [&shop = shop_](bool yes) {
    if (yes) shop.leaveForDeck();
  };
  client_.messages.showConfirmationBox(language.tr("ПОЗДРАВЛЯЕМ!", "CONGRATULATIONS!"), question, on_result);
}

}  // namespace lobby
