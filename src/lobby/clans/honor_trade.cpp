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

HonorTrade::HonorTrade(Client& client) : client_(client) {
  client.navigator.showClanShop = [this](ClanShopItemType category, const Done& on_close) {
    showClanShop(category, on_close);
  };
  client.navigator.showClanAltar = [this](const InventoryUnitCard& card, const Done& on_close) {
    showClanAltar(card.sku().id, on_close);
  };
}

static std::uint32_t discounted(std::uint32_t price, std::uint32_t percents) {
  return price * (100 - std::min(percents, 100u)) / 100;
}

// Makes the button for more honor open the treasury. Returns a function that shows the player's honor, to be
// called in every frame.
template <class ScreenWithHonor>
static Frame::Callback showHonor(Client& client, ScreenWithHonor& screen) {
  client.frame.onClick(screen.btn_add_honor, [&client] { client.navigator.showClanTreasury({}); });
  return [&client, &screen] { screen.lbl_honor.setText(core::FormatPrice(client.session->user.honor())); };
}

// The shop

void HonorTrade::showClanShop(ClanShopItemType category, const Done& on_close) {
  const Clan* clan = client_.session->user_clan();
  if (!clan) {
    client_.gui.sounds.Play("gui_cancel");
    return on_close();
  }
  if (!clan->hasFullData()) {
    return fetchFullClan(
        client_, clan->tag, [this, category, on_close](const Clan&) { showClanShop(category, on_close); },
        on_close);
  }
  client_.track.CustomEvent(Metric::VISIT_CLAN_SHOP);
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  // The category to show when the player returns
  const auto shown = std::make_shared<ClanShopItemType>(category);
  for (std::size_t i = 0; i < screen.buttons_by_category.size(); ++i) {
    client_.frame.onClick(*screen.buttons_by_category[i], [this, i, shown] {
      *shown = static_cast<ClanShopItemType>(i);
      activateCategory(*shown);
    });
  }
  const auto fill = [this, &screen, shown] {
    const Clan* clan = client_.session->user_clan();
    if (!clan) return client_.frame.closeScreen(screen);
    screen.fillup(
        *client_.session, client_.icons, clan->clanshopDiscountPercents(),
        [this](const InventorySKU& sku, const ShopPricelistEntry& price, std::size_t slot) {
          purchase(sku, price, slot);
        },
        [this](const InventorySKU& sku) {
          client_.requests.showNoticeBox(client_.language.tr("ОПИСАНИЕ", "DESCRIPTION"), sku.description);
        });
    activateCategory(*shown);
  };
  client_.frame.showScreen(screen,
                           {.fill = fill, .on_tick = showHonor(client_, screen), .waiting = {on_close}});
}

void HonorTrade::activateCategory(ClanShopItemType category) {
  if (!client_.session->user_clan()) return client_.frame.leaveScreen();
  stock(category);
  client_.screens.get<Screen_Clanshop>().activateCategory(category);
}

void HonorTrade::restock() {
  if (!client_.session->user_clan()) return;  // without a clan, the shop closes when it is shown again
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  stock(screen.activeCategory().value());
  screen.refreshActivePage();
}

void HonorTrade::stock(ClanShopItemType category) {
  static constexpr const char* heroes[] = {"dhero_air", "dhero_earth", "dhero_fire", "dhero_water"};
  static constexpr std::size_t ranksOnOffer = 3;
  Screen_Clanshop& screen = client_.screens.get<Screen_Clanshop>();
  const User& user = client_.session->user;
  const std::uint32_t faction = client_.session->user_clan()->faction;
  if (category == ClanShopItemType::CATEGORY_MILITARYRANK) {
    screen.military_ranks.clear();
    for (std::size_t i = 1; i <= ranksOnOffer; ++i) {
      const std::string id = "mrank_" + std::to_string(user.militaryRank() + i);
      if (client_.items.find(id)) screen.military_ranks.push_back(id);
    }
  } else if (category == ClanShopItemType::CATEGORY_FACTIONCARD) {
    screen.faction_card_shards.clear();
    for (const std::string& id : client_.items.factioncardshards) {
      const auto* card = client_.items.find<InventoryFactionCardShardSKU>(id)->unit_sku;
      if (card->element_type == CardElementType::CounterElement(faction)) continue;
      if (!user.inventoryCard(card->id)) screen.faction_card_shards.push_back(id);
    }
  } else if (category == ClanShopItemType::CATEGORY_DUNGEONHERO) {
    screen.dungeon_heroes.clear();
    const std::string own = "dhero_" + std::string(CardElementType::names[faction].en);
    for (const char* hero : heroes) {
      if (hero != own && !user.inventoryGenericItem(hero)) screen.dungeon_heroes.emplace_back(hero);
    }
  }
}

void HonorTrade::purchase(const InventorySKU& sku, const ShopPricelistEntry& entry, std::size_t slot) {
  const core::Language& language = client_.language;
  const Clan* clan = client_.session->user_clan();
  if (!clan) return client_.frame.leaveScreen();
  if (dynamic_cast<const InventoryMilitaryRankSKU*>(&sku) && slot > 0) {
    return client_.requests.showNoticeBox(
        language.tr("НОВОЕ ЗВАНИЕ", "NEW RANK"),
        language.tr("Сначала купите предыдущее звание.", "Buy the previous rank first."));
  }
  const std::uint32_t price = discounted(entry.price, clan->clanshopDiscountPercents());
  client_.purchases.showPurchaseConfirmation(
      price, CurrencyType::CURRENCY_HONOR, [this, &sku, price](bool yes, const Requests::Price& agreed) {
        if (!yes) return;
        Record params{{"sku_id", sku.id}};
        if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&sku)) {
          params["faction_card_id"] = shard->unit_sku->id;
        }
        client_.requests.modalCommand(
            "clan", "shop_purchase", std::move(params), agreed, [this, &sku, price](const RecordPtr& answer) {
              if (!answer) return;
              if (answer->contains("error")) {
                return showClanError(
                    client_,
                    client_.language.tr("К сожалению, возникла непредвиденная ошибка, попробуйте чуть позже.",
                                        "An unknown error has occurred. Please try again later."));
              }
              receive(sku, *answer);
              client_.gui.sounds.Play("gui_purchase_complete");
              client_.session->user.adjustHonor(toUnsigned(member(*answer, "honor")));
              client_.track.Purchase(sku.id, "honor", price);
            });
        if (sku.purchase_metric != InventorySKU::none) client_.track.CustomEvent(sku.purchase_metric);
        client_.track.CustomEvent(Metric::CLANSHOP_PURCHASE);
      });
}

void HonorTrade::receive(const InventorySKU& sku, const Record& answer) {
  const core::Language& language = client_.language;
  User& user = client_.session->user;
  if (const auto* rank = dynamic_cast<const InventoryMilitaryRankSKU*>(&sku)) {
    becomeOfRank(*rank);
  } else if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&sku)) {
    gainAndShowShards(client_, shard->unit_sku->id, 1);
    restock();
  } else if (sku.id.starts_with("dhero_")) {
    user.putGenericItem(std::make_unique<InventoryItem>(sku));
    client_.gui.sounds.Play("gong");
    client_.requests.showNoticeBox(language.tr("НОВЫЙ ГЕРОЙ", "NEW HERO"),
                                   language.tr("Вы получили нового героя «%1» для Каземата.",
                                               "You've got a new hero for the Dungeon: '%1'.", {sku.name}));
    restock();
  } else {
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

void HonorTrade::becomeOfRank(const InventoryMilitaryRankSKU& sku) {
  User& user = client_.session->user;
  if (InventoryItem* rank = user.inventoryGenericItem("mrank")) {
    ++rank->amount;
  } else {
    user.putGenericItem(std::make_unique<InventoryItem>(*client_.items.find("mrank")));
  }
  Clan* clan = client_.session->user_clan();
  if (ClanMember* self = clan ? clan->findMember(user.qvuid()) : nullptr) ++self->rank;
  Dialog_PurchasedRank& dialog = client_.dialogs.get<Dialog_PurchasedRank>();
  dialog.fillup(client_.icons, sku, user.militaryRank(), user.personalData().name);
  restock();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.showModalDialog(dialog);
  client_.track.CustomEvent(Metric::CLANSHOP_RANK_PURCHASE);
}

// The altar

void HonorTrade::showClanAltar(const std::string& id, const Done& on_close) {
  const GameSession& session = *client_.session;
  const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
  if (!card || !session.user_clan() || card->sku().tierless()) {
    client_.gui.sounds.Play("gui_cancel");
    return on_close();
  }
  client_.track.CustomEvent(Metric::VISIT_CLAN_ALTAR);
  Screen_ClanAltar& screen = client_.screens.get<Screen_ClanAltar>();
  const Frame::Callback tick = showHonor(client_, screen);
  client_.frame.showScreen(screen,
                           {.fill = [this, id] { fillAltar(id); }, .on_tick = tick, .waiting = {on_close}});
}

// The card can rise one level by sacrificing a different unit of the same tier, subtier and level, which
// falls back to the first level.
void HonorTrade::fillAltar(const std::string& id) {
  const GameSession& session = *client_.session;
  Screen_ClanAltar& screen = client_.screens.get<Screen_ClanAltar>();
  const Clan* clan = session.user_clan();
  const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
  if (!clan || !card) return client_.frame.closeScreen(screen);
  ServerVariables::Amounts prices = session.server_vars.ALTAR_PRICELIST;
  for (std::uint32_t& price : prices) price = discounted(price, clan->clanaltarDiscountPercents());
  Screen_ClanAltar::Victims victims{};
  std::size_t place = 0;
  for (const std::string& other : client_.items.cards_by_tier.at(card->sku().tier).units) {
    const auto* kind = client_.items.find<InventoryUnitCardSKU>(other);
    if (other == id || kind->subtier != card->sku().subtier || place == victims.size()) continue;
    const auto* owned = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(other));
    if (!owned) missing_[place] = std::make_unique<InventoryUnitCard>(*kind);
    victims[place] = owned ? owned : missing_[place].get();
    const std::uint32_t price = ServerVariables::at(prices, card->level - 1);
    client_.frame.onClick(screen.wg_slots[place].btn_sacrifice,
                          [this, id, other, price] { sacrifice(id, other, price); });
    ++place;
  }
  ASSERT(place == victims.size(), id.c_str());
  screen.fillup(client_.icons, *card, victims, prices, altarMaxLevel(session.server_vars));
}

void HonorTrade::sacrifice(const std::string& card, const std::string& victim, std::uint32_t price) {
  const core::Language& language = client_.language;
  const auto request = [this, card, victim, price](const Requests::Price& agreed) {
    client_.requests.modalCommand(
        "card", "sacrifice", {{"id", card}, {"victim_id", victim}}, agreed,
        [this, card, victim, price](const RecordPtr& answer) {
          if (!answer) return;
          if (!answer->contains("new_level")) {
            return showClanError(
                client_, client_.language.tr("Алтарь не принял эту жертву. Ваши карты остались при вас.",
                                             "The altar refuses this card. You keep both."));
          }
          User& user = client_.session->user;
          InventoryCard& risen = *user.inventoryCard(card);
          client_.gui.sounds.Play("win");
          risen.setLevel(toUnsigned((*answer)["new_level"]));
          user.inventoryCard(victim)->setLevel(0);
          user.adjustHonor(toUnsigned(member(*answer, "honor")));
          client_.track.Purchase("unit_sacrifice", "honor", price);
          client_.track.CustomEvent(Metric::CARD_SACRIFICED);
          showUnitCardUpgradeResult(client_, risen.sku(), risen, false, [this] {
            client_.frame.closeScreen(client_.screens.get<Screen_ClanAltar>());
          });
        });
  };
  client_.purchases.showPurchaseConfirmation(
      price, CurrencyType::CURRENCY_HONOR,
      [this, &language, request](bool yes, const Requests::Price& agreed) {
        if (!yes) return;
        client_.requests.showConfirmationBox(
            language.tr(captions::confirm),
            language.tr("Жертвуя эту карту, вы сбросите ее уровень до первого. Вы уверены?",
                        "By sacrificing this card you'll reset its level to 1. Are you sure?"),
            [request, agreed](bool sure) {
              if (sure) request(agreed);
            });
      });
}

}  // namespace lobby
