/*
 * Runs the two places where a player spends honor, from opening the screen to booking the server's
 * answer. In the shop, a click passes through a check, a price confirmation and a request before
 * the item is added to the player's inventory. In the altar, the player confirms the price and
 * then the loss of a card's levels, and the answer changes the levels of both cards. The client's
 * copy of honor, items and levels changes when a successful answer arrives, not when the player
 * clicks. The clan can be gone by the time a screen is filled again or a click arrives, so these
 * steps look it up anew instead of keeping a pointer.
 */
#include "lobby/clans/honor_trade.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/rewards.h"
#include "lobby/rules/card_rules.h"
#include "lobby/screens/screen_clanaltar.h"
#include "lobby/screens/screen_clanshop.h"

namespace lobby {

using platform::Metric;
using runtime::Done, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toUnsigned;

// The handlers capture `this` and stay in the navigator, so this object must live as long as they
// can be called.
HonorTrade::HonorTrade(Client& client) : client_(client) {
  client.navigator.showClanShop = [this](ClanShopItemType category, const Done& on_close) {
    showClanShop(category, on_close);
  };
  // Hands on just the card's id. The altar looks the card up in the inventory each time it is
  // filled, so it shows the current level.
  client.navigator.showClanAltar = [this](const InventoryUnitCard& card, const Done& on_close) {
    showClanAltar(card.sku().id, on_close);
  };
}

static std::uint32_t discounted(std::uint32_t price, std::uint32_t percents) {
  return price * (100 - std::min(percents, 100u)) / 100;
}

// The shop

void HonorTrade::showClanShop(ClanShopItemType category, const Done& on_close) {
  const Clan* clan = client_.session->user_clan();
  // The shop doesn't open for a player without a clan, but `on_close` still runs, because the
  // caller may be waiting for it to go on.
  if (!clan) {
    client_.gui.sounds.Play("gui_cancel");
    return on_close();
  }
  // Without the full data, the clan is fetched and this method runs again from the top. That
  // repeats the check for a clan, since the player may have lost it in the meantime.
  if (clan->hasFullData()) return openShop(category, on_close);
  fetchFullClan(
      client_, clan->tag, [this, category, on_close](const Clan&) { showClanShop(category, on_close); },
      /*on_failed=*/on_close);
}

void HonorTrade::openShop(ClanShopItemType category, const Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_CLAN_SHOP);
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  client_.frame.onClick(screen.btn_add_honor, [this] { client_.navigator.showClanTreasury({}); });
  // Set by clicks, and read by `fill`, which also runs when the player returns from another screen.
  const auto last_category = std::make_shared<ClanShopItemType>(category);
  // The index of a button is taken as the value of its category, so the order of
  // `buttons_by_category` must match the order of `ClanShopItemType`.
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    client_.frame.onClick(*screen.buttons_by_category[i], [this, i, last_category] {
      *last_category = static_cast<ClanShopItemType>(i);
      activateCategory(*last_category);
    });
  }

  const auto buy = [this](const InventorySKU& sku, const ShopPricelistEntry& price, std::size_t slot) {
    purchase(sku, price, slot);
  };
  const auto describe = [this](const InventorySKU& sku) {
    client_.requests.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
  };
  // Reads the clan and its discount again at each fill, and then returns to the category that was
  // clicked last rather than the one the shop was opened with.
  const auto fill = [this, &screen, last_category, buy, describe] {
    const Clan* clan = client_.session->user_clan();
    if (!clan) return client_.frame.closeScreen(screen);
    screen.fillup(*client_.session, client_.icons, clan->clanshopDiscountPercents(), buy, describe);
    activateCategory(*last_category);
  };
  // Runs on ticks, so the label follows the balance after a purchase or a visit to the treasury
  // without filling the whole screen.
  const auto updateHonor = [this, &screen] {
    screen.lbl_honor.setText(core::FormatPrice(client_.session->user.honor()));
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = updateHonor, .on_closed = {on_close}});
}

void HonorTrade::activateCategory(ClanShopItemType category) {
  // `stock` reads the clan's faction without a check of its own, so a player without a clan must
  // not get past this line.
  if (!client_.session->user_clan()) return client_.frame.leaveScreen();
  stock(category);  // sets what the player can buy
  client_.screens.get<Screen_Clanshop>().activateCategory(category);
}

// Called after a purchase, which changes what the player can buy.
void HonorTrade::refreshOpenCategory() {
  if (!client_.session->user_clan()) return;  // without a clan, the shop closes when it is shown again
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  // A category must be open by now. The lists are renewed before the page is redrawn, otherwise it
  // would still offer what was just bought.
  stock(screen.activeCategory().value());
  screen.refreshActivePage();
}

// Handles the categories whose offer depends on what the player already has. For other categories,
// the lists in the screen stay as they are.
void HonorTrade::stock(ClanShopItemType category) {
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  if (category == ClanShopItemType::CATEGORY_MILITARYRANK) {
    screen.military_ranks = nextRanks();
  } else if (category == ClanShopItemType::CATEGORY_FACTIONCARD) {
    screen.faction_card_shards = missingCardShards();
  } else if (category == ClanShopItemType::CATEGORY_DUNGEONHERO) {
    screen.dungeon_heroes = missingHeroes();
  }
}

// A player of rank 4 is offered mrank_5, mrank_6 and mrank_7. Ids that the database doesn't have
// are skipped, so the list gets shorter near the highest rank and is empty at the top. The
// ascending order matters: `purchase` takes slot 0 for the player's next rank.
ItemIds HonorTrade::nextRanks() const {
  static constexpr std::size_t ranksOnOffer = 3;
  const std::uint32_t current_rank = client_.session->user.militaryRank();
  ItemIds ranks;
  for (std::size_t i = 1; i <= ranksOnOffer; ++i) {
    const std::string id = "mrank_" + std::to_string(current_rank + i);
    const bool exists = client_.items.find(id) != nullptr;
    if (exists) ranks.push_back(id);
  }
  return ranks;
}

// Shards of the cards that the player doesn't own, except for those of the element opposed to the clan's.
ItemIds HonorTrade::missingCardShards() const {
  const std::uint32_t opposed_element =
      CardElementType::CounterElement(client_.session->user_clan()->faction);
  ItemIds shards;
  for (const std::string& id : client_.items.factioncardshards) {
    // The ids in the list are those of shards, but the element and the question of ownership
    // belong to the card behind them, so both checks use `unit_sku`.
    const auto* card = client_.items.find<InventoryFactionCardShardSKU>(id)->unit_sku;
    if (card->element_type == opposed_element) continue;
    if (!client_.session->user.inventoryCard(card->id)) shards.push_back(id);
  }
  return shards;
}

// Heroes that the player doesn't own, except for the one of the clan's faction.
ItemIds HonorTrade::missingHeroes() const {
  const std::uint32_t faction = client_.session->user_clan()->faction;
  // The faction serves as an index into the element names. If the name is "fire", the result is
  // "dhero_fire", and the other three heroes remain on offer if the player owns none of them. The
  // names must be spelled like the ids below, or no hero would be left out.
  const std::string faction_hero = "dhero_" + std::string(CardElementType::names[faction].en);
  ItemIds heroes;
  for (const char* hero : {"dhero_air", "dhero_earth", "dhero_fire", "dhero_water"}) {
    const bool isOwned = client_.session->user.inventoryGenericItem(hero);
    if (hero != faction_hero && !isOwned) heroes.emplace_back(hero);
  }
  return heroes;
}

// `slot` is the item's position on its page and matters for ranks alone. The discount is taken
// from the clan as it is at the click: 200 honor with 10 percent off is offered for 180.
void HonorTrade::purchase(const InventorySKU& sku, const ShopPricelistEntry& entry, std::size_t slot) {
  const Clan* clan = client_.session->user_clan();
  if (!clan) return client_.frame.leaveScreen();
  const bool isRank = dynamic_cast<const InventoryMilitaryRankSKU*>(&sku) != nullptr;
  const bool skipsRank = isRank && slot > 0;  // the first slot has the player's next rank
  if (skipsRank) {
    return client_.requests.showNoticeBox(
        client_.language.tr("НОВОЕ ЗВАНИЕ", "NEW RANK"),
        client_.language.tr("Сначала купите предыдущее звание.", "Buy the previous rank first."));
  }
  const std::uint32_t price = discounted(entry.price, clan->clanshopDiscountPercents());
  // Keeps `sku` by reference through the dialog and the request, so the item must outlive both; a
  // temporary would not do. The request uses the price handed back by the confirmation, not the
  // one computed above.
  const auto on_confirmed = [this, &sku](bool yes, const Requests::Price& agreed) {
    if (!yes) return;
    requestPurchase(sku, agreed);
    // These count the requests; successful purchases are tracked after the answer.
    if (sku.purchase_metric != InventorySKU::none) client_.track.CustomEvent(sku.purchase_metric);
    client_.track.CustomEvent(Metric::CLANSHOP_PURCHASE);
  };
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_HONOR, on_confirmed);
}

void HonorTrade::requestPurchase(const InventorySKU& sku, const Requests::Price& price) {
  Record params{{"sku_id", sku.id}};
  // For a shard, the server is also told which card it belongs to.
  if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&sku)) {
    params["faction_card_id"] = shard->unit_sku->id;
  }
  // The honor paid is copied while the handler is created, because `price` is a reference that may
  // be gone when the answer comes. It is used for tracking; the new balance comes from the answer.
  // A null answer or an error leaves the inventory and the balance unchanged.
  const auto on_answer = [this, &sku, honor_paid = price.at(ResourceType::HONOR)](const RecordPtr& answer) {
    if (!answer) return;
    if (answer->contains("error")) {
      return showClanError(
          client_, client_.language.tr("К сожалению, возникла непредвиденная ошибка, попробуйте чуть позже.",
                                       "An unknown error has occurred. Please try again later."));
    }
    addAndShowPurchase(sku, *answer);
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.session->user.adjustHonor(toUnsigned(member(*answer, "honor")));  // sets the balance
    client_.track.Purchase(sku.id, "honor", honor_paid);
  };
  client_.requests.modalCommand("clan", "shop_purchase", std::move(params), price, on_answer);
}

// Ranks and shards are recognized by their class, heroes by the prefix of their id, and whatever
// is left is treated as a vial. A new kind of item therefore needs its own branch before the last
// one. A vial needs no refresh of the page, since the offer doesn't depend on it.
void HonorTrade::addAndShowPurchase(const InventorySKU& sku, const Record& answer) {
  const core::Language& language = client_.language;
  User& user = client_.session->user;
  if (const auto* rank = dynamic_cast<const InventoryMilitaryRankSKU*>(&sku)) {
    raiseRank(*rank);
  } else if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&sku)) {
    // If the player owns the card after this shard, the refresh takes the card's shards off the
    // page.
    gainAndShowShards(client_, shard->unit_sku->id, /*shards_gain=*/1);
    refreshOpenCategory();
  } else if (sku.id.starts_with("dhero_")) {
    // The hero has to be in the inventory before the refresh, because `missingHeroes` leaves out
    // owned heroes.
    user.putGenericItem(std::make_unique<InventoryItem>(sku));
    client_.gui.sounds.Play("gong");
    client_.requests.showNoticeBox(language.tr("НОВЫЙ ГЕРОЙ", "NEW HERO"),
                                   language.tr("Вы получили нового героя «%1» для Каземата.",
                                               "You've got a new hero for the Dungeon: '%1'.", {sku.name}));
    refreshOpenCategory();
  } else {  // a vial of revival points
    // The number of points comes from the answer, not from the item. The key must match the
    // server's spelling letter for letter.
    const std::uint32_t points = toUnsigned(member(answer, "ressurection_points_gain"));
    user.increaseExtraRessurectionPoints(points);
    showGainedItem(
        client_, sku, points, language.tr("БУТЫЛЬ", "VIAL"),
        language.tr(
            "Вы с трудом проглотили мутную жидкость, и этот настой некроманта даровал вам очки воскрешения:",
            "You took a deep gulp from this murky bottle, and the necromancer's brew granted you revival "
            "points:"));
  }
}

void HonorTrade::raiseRank(const InventoryMilitaryRankSKU& new_rank) {
  User& user = client_.session->user;
  // The player's rank is the amount of this item. A new item has the amount 1, which is the first rank.
  if (InventoryItem* rank_item = user.inventoryGenericItem("mrank")) {
    ++rank_item->amount;
  } else {
    user.putGenericItem(std::make_unique<InventoryItem>(*client_.items.find("mrank")));
  }
  // The clan's list of members holds its own copy of the rank, which is raised too so that both
  // agree. There may be no clan or no entry for the player; the rank item is raised regardless.
  Clan* clan = client_.session->user_clan();
  ClanMember* player = clan ? clan->findMember(user.qvuid()) : nullptr;
  if (player) ++player->rank;

  Dialog_PurchasedRank& dialog = client_.dialogs.get<Dialog_PurchasedRank>();
  // The dialog and the refresh both read the rank, so they must come after the increase. When rank
  // 4 becomes 5, the page moves from ranks 5 to 7 to ranks 6 to 8, and its first slot is again the
  // next rank.
  dialog.fillup(client_.icons, new_rank, user.militaryRank(), user.personalData().name);
  refreshOpenCategory();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.showModalDialog(dialog);
  client_.track.CustomEvent(Metric::CLANSHOP_RANK_PURCHASE);
}

// The altar

void HonorTrade::showClanAltar(const std::string& id, const Done& on_close) {
  const GameSession& session = *client_.session;
  // The cast gives null both for a card the player doesn't own and for one that isn't a unit, so
  // `canRise` covers both cases.
  const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
  const bool canRise = card && !card->sku().tierless();  // by sacrificing a card of the same tier
  if (!canRise || !session.user_clan()) {
    client_.gui.sounds.Play("gui_cancel");
    return on_close();
  }
  client_.track.CustomEvent(Metric::VISIT_CLAN_ALTAR);
  Screen_ClanAltar& screen = client_.screens.get<Screen_ClanAltar>();
  client_.frame.onClick(screen.btn_add_honor, [this] { client_.navigator.showClanTreasury({}); });
  const auto updateHonor = [this, &screen] {
    screen.lbl_honor.setText(core::FormatPrice(client_.session->user.honor()));
  };
  client_.frame.showScreen(
      screen, {.fill = [this, id] { fillAltar(id); }, .on_tick = updateHonor, .on_closed = {on_close}});
}

// The cards that can be sacrificed for this one: units of the same tier and subtier
std::vector<const InventoryUnitCardSKU*> HonorTrade::victimsFor(const InventoryUnitCardSKU& sku) const {
  std::vector<const InventoryUnitCardSKU*> victims;
  // `at` needs an entry for this tier; `showClanAltar` has already turned away tierless cards.
  for (const std::string& id : client_.items.cards_by_tier.at(sku.tier).units) {
    const auto* victim = client_.items.find<InventoryUnitCardSKU>(id);
    // Leaves out the card itself. Whether the player owns a victim, and at which level, isn't
    // checked here.
    if (id != sku.id && victim->subtier == sku.subtier) victims.push_back(victim);
  }
  return victims;
}

// The card can rise one level by sacrificing a different unit of the same tier, subtier and level, which
// falls back to level 0. That is the lowest one; players see it as level 1.
void HonorTrade::fillAltar(const std::string& id) {
  const GameSession& session = *client_.session;
  Screen_ClanAltar& screen = client_.screens.get<Screen_ClanAltar>();
  const Clan* clan = session.user_clan();
  const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
  // Filling can happen again after the altar was opened, so the checks of `showClanAltar` may no
  // longer hold.
  if (!clan || !card) return client_.frame.closeScreen(screen);
  // A copy, so that the discount doesn't touch the server's price list. A card of level 3 uses the
  // entry at index 2: if that is 500 and the discount is 10 percent, the sacrifice costs 450.
  ServerVariables::Amounts prices = session.server_vars.ALTAR_PRICELIST;
  for (std::uint32_t& price : prices) price = discounted(price, clan->clanaltarDiscountPercents());
  // The first price is for level 1. For a card of level 0, `screen.fillup` disables all sacrifices.
  const std::uint32_t price = card->level > 0 ? ServerVariables::itemOrZero(prices, card->level - 1) : 0;

  const std::vector<const InventoryUnitCardSKU*> victim_skus = victimsFor(card->sku());
  Screen_ClanAltar::Victims victims{};
  // Each slot needs a candidate, because the loop reads `victim_skus` at every slot's index.
  // Candidates beyond the number of slots are not shown.
  ASSERT(victim_skus.size() >= victims.size(), id.c_str());
  for (std::size_t i = 0; i < victims.size(); ++i) {
    const std::string& victim_id = victim_skus[i]->id;
    victims[i] = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(victim_id));
    if (!victims[i]) {  // the player doesn't own this card; `screen.fillup` disables its button
      unowned_victims_[i] = std::make_unique<InventoryUnitCard>(*victim_skus[i]);
      victims[i] = unowned_victims_[i].get();
    }
    // Captures ids and the price by value, since the pointers used here may no longer be valid
    // when the player clicks.
    client_.frame.onClick(screen.wg_slots[i].btn_sacrifice, [this, id, victim_id, price] {
      confirmSacrifice({.card = id, .victim = victim_id, .price = price});
    });
  }
  screen.fillup(client_.icons, *card, victims, prices, altarMaxLevel(session.server_vars));
}

// Asks two questions in turn, first about the price and then about the lost levels. A "no" to
// either ends the matter before anything is sent. `sacrifice` is copied because the dialogs
// outlast this call.
void HonorTrade::confirmSacrifice(const Sacrifice& sacrifice) {
  const auto confirmReset = [this, sacrifice](bool may_go_on, const Requests::Price& agreed) {
    if (!may_go_on) return;
    client_.requests.showConfirmationBox(
        client_.language.tr(captions::confirm),
        client_.language.tr("Жертвуя эту карту, вы сбросите ее уровень до первого. Вы уверены?",
                            "By sacrificing this card you'll reset its level to 1. Are you sure?"),
        [this, sacrifice, agreed](bool yes) {
          if (yes) requestSacrifice(sacrifice, agreed);
        });
  };
  client_.purchases.showPurchaseConfirmation(sacrifice.price, CurrencyType::CURRENCY_HONOR, confirmReset);
}

void HonorTrade::requestSacrifice(const Sacrifice& sacrifice, const Requests::Price& agreed) {
  const auto on_answer = [this, sacrifice](const RecordPtr& answer) {
    if (!answer) return;
    // Success is recognized by the new level in the answer, not by the absence of an error. Any
    // other answer leaves both cards as they were.
    if (answer->contains("new_level")) return onSacrificed(sacrifice, *answer);
    showClanError(client_, client_.language.tr("Алтарь не принял эту жертву. Ваши карты остались при вас.",
                                               "The altar refuses this card. You keep both."));
  };
  client_.requests.modalCommand("card", "sacrifice",
                                {{"id", sacrifice.card}, {"victim_id", sacrifice.victim}}, agreed, on_answer);
}

void HonorTrade::onSacrificed(const Sacrifice& sacrifice, const Record& answer) {
  User& user = client_.session->user;
  // Both cards must still be in the inventory at this point, as they are dereferenced directly.
  InventoryCard& risen_card = *user.inventoryCard(sacrifice.card);
  client_.gui.sounds.Play("win");
  // The server decides the new level, while the victim's reset is done here. If both cards had
  // level 3, the risen one gets 4 and the victim 0.
  risen_card.setLevel(toUnsigned(answer["new_level"]));
  user.inventoryCard(sacrifice.victim)->setLevel(0);      // the first level, which players see as 1
  user.adjustHonor(toUnsigned(member(answer, "honor")));  // sets the balance
  client_.track.Purchase("unit_sacrifice", "honor", sacrifice.price);
  client_.track.CustomEvent(Metric::CARD_SACRIFICED);
  // Comes after `setLevel`, so the result is shown with the new level. The altar is closed by the
  // callback given to the result, and that closing in turn runs the `on_close` passed to
  // `showClanAltar`.
  showUnitCardUpgradeResult(client_, risen_card.sku(), risen_card, /*downgraded=*/false,
                            [this] { client_.frame.closeScreen(client_.screens.get<Screen_ClanAltar>()); });
}

}  // namespace lobby
