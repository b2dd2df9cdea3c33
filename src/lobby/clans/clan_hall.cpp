#include "lobby/clans/clan_hall.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_clantreasury.h"
#include "lobby/vip_gate.h"

namespace lobby {

using platform::Metric;
using runtime::Done, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toUnsigned;

ClanHall::ClanHall(Client& client) : client_(client) {
  client.navigator.showClanHall = [this] { showClanhall(); };
  client.navigator.showClanTreasury = [this](const Done& on_close) { showClanTreasury(on_close); };
}

void ClanHall::showClanhall() {
  if (!client_.session->user.clanTag) return client_.navigator.showClanSearch();
  fetchFullClan(client_, *client_.session->user.clanTag, [this](const Clan&) {
    client_.track.CustomEvent(Metric::VISIT_CLANHALL);
    client_.track.ScreenView("clanhall");
    wire();
    Screen_Clanhall& screen = client_.screens.get<Screen_Clanhall>();
    const auto fill = [this, &screen] {
      if (!client_.session->user_clan()) return client_.frame.closeScreen(screen);
      screen.fillup(*client_.session);
    };
    client_.frame.showScreen(screen, {.fill = fill, .on_tick = [this] { tick(); }});
  });
}

void ClanHall::wire() {
  Screen_Clanhall& screen = client_.screens.get<Screen_Clanhall>();
  Frame& frame = client_.frame;
  const Navigator& go = client_.navigator;
  // Fetches the clan again, because others may have joined or gone to war since the player entered the hall.
  const auto withNews = [this](std::function<void(const Clan&)> then) {
    return [this, then = std::move(then)] {
      fetchFullClan(client_, client_.session->user.clanTag.value_or(""), then);
    };
  };
  frame.onClick(screen.btn_activities, withNews([this](const Clan& clan) { showWars(clan); }));
  frame.onClick(screen.btn_claninfo, withNews([&go](const Clan&) { go.showClanManagement(); }));
  const auto showTreasury = [&go] { go.showClanTreasury({}); };
  const auto showShop = [&go] { go.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {}); };
  frame.onClick(screen.btn_treasury, showTreasury);
  frame.onClick(screen.btn_shop, showShop);
  for (const Screen_Clanhall::Site& site : screen.sites) {
    const std::string& id = site.id;
    const Callback on_enter = id == ClanBuildingType::TREASURY ? Callback(showTreasury)
                              : id == ClanBuildingType::SHOP   ? Callback(showShop)
                                                               : Callback();
    frame.onClick(site.cell, [this, id, on_enter] {
      const Clan* clan = client_.session->user_clan();
      if (const auto* building = clan ? clan->inventoryBuilding(id) : nullptr) {
        showClanBuilding(*building, on_enter);
      }
    });
    if (!site.selector) continue;
    frame.onClick(*site.selector, [this, &screen, id] {
      showMissingClanBuilding(id, [this, &screen, id] {
        const Clan* clan = client_.session->user_clan();
        if (clan && clan->inventoryBuilding(id)) screen.fillup(*client_.session);
      });
    });
  }
}

void ClanHall::showWars(const Clan& clan) {
  if (clan.readyForClanWars()) return client_.navigator.showClanWarsList();
  if (clan.leader_qvuid == client_.session->user.qvuid()) {
    return showMissingClanBuilding(ClanBuildingType::GATES, [this] {
      const Clan* clan = client_.session->user_clan();
      if (clan && clan->readyForClanWars()) client_.screens.get<Screen_Clanhall>().fillup(*client_.session);
    });
  }
  const core::Language& language = client_.language;
  client_.requests.showNoticeBox(
      language.tr(captions::attention),
      language.tr(
          "Для участия в клановых войнах необходимы Ворота. Их должен построить лидер клана на "
          "деньги из Казны.",
          "The Gates are needed to participate in clan wars. The leader has to build them with coins from "
          "the treasury."));
}

void ClanHall::tick() {
  static constexpr std::uint32_t worthCollecting = 100;
  Screen_Clanhall& screen = client_.screens.get<Screen_Clanhall>();
  const User& user = client_.session->user;
  const Clan* clan = client_.session->user_clan();
  screen.wg_treasury_exclamation.visible = user.pendingHonor() >= worthCollecting;
  screen.wg_clanwars_exclamation.visible =
      clan && clan->readyForClanWars() && !user.activeClanWar && !user.activeClanWarRegistration;
  screen.update(*client_.session);
}

// Buildings

// Sends an empty request, because every answer contains the treasury's balance. Other members may have
// changed it.
void ClanHall::refreshTreasury() {
  client_.server.Request("time.sync", Record::object(), [](const auto&) {});
}

void ClanHall::showMissingClanBuilding(const std::string& sku, Callback on_close) {
  client_.track.CustomEvent(Metric::VISIT_CLAN_MISSING_BUILDING);
  refreshTreasury();
  const std::uint32_t price = client_.session->server_vars.shop_pricelist.at(sku).price;
  Dialog_MissingBuildingInfo& dialog = client_.dialogs.get<Dialog_MissingBuildingInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_buy, [this, &dialog, sku, price, on_close] {
    const auto buy = [this, sku, price, on_close] {
      showClanPurchaseConfirmation(price, [this, sku, on_close](bool can, const Requests::Price& agreed) {
        can ? purchase(sku, agreed, on_close) : on_close();
      });
    };
    client_.frame.closeModalDialog(
        dialog, [this, buy, on_close] { checkVipStatusForClanManagement(client_, buy, on_close); },
        Frame::instantly);
  });
  const auto fill = [this, &dialog, sku, price, on_close] {
    const Clan* clan = client_.session->user_clan();
    if (!clan || clan->inventoryBuilding(sku)) return client_.frame.closeModalDialog(dialog, on_close);
    dialog.fillup(client_.icons, *client_.session, *client_.items.find<InventoryBuildingSKU>(sku), price,
                  clan);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void ClanHall::purchase(const std::string& sku, const Requests::Price& price, const Callback& on_close) {
  client_.requests.modalCommand(
      "clan", "purchase_building", {{"sku_id", sku}}, price, [this, sku, on_close](const RecordPtr& answer) {
        const core::Language& language = client_.language;
        Clan* clan = client_.session->user_clan();
        if (!answer || !clan) return on_close();
        if (answer->contains("error")) {
          return showClanError(
              client_,
              language.tr("К сожалению, возникла ошибка при постройке здания. Попробуйте еще раз.",
                          "The building could not be built. Please try again."),
              on_close);
        }
        const auto& kind = *client_.items.find<InventoryBuildingSKU>(sku);
        clan->putNewInventoryBuilding(kind);
        client_.screens.get<Screen_Clanhall>().fillup(*client_.session);
        client_.gui.sounds.Play("gui_purchase_complete");
        clan->adjustSoftCurrency(toUnsigned(member(*answer, "treasury")));
        client_.gui.sounds.Play("construction", {.volume = 0.75});
        client_.requests.showNoticeBox(language.tr(captions::success), builtText(*client_.session, kind),
                                       on_close);
        client_.track.CustomEvent(Metric::CLAN_PURCHASED_BUILDING);
      });
}

void ClanHall::showClanBuilding(const InventoryBuilding& building, const Callback& on_enter) {
  client_.track.CustomEvent(Metric::CLAN_VISIT_BUILDING);
  refreshTreasury();
  Dialog_BuildingInfo& dialog = client_.dialogs.get<Dialog_BuildingInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_enter, [this, &dialog, on_enter] {
    client_.frame.closeModalDialog(dialog, on_enter, Frame::instantly);
  });
  client_.frame.onClick(dialog.btn_upgrade, [this, &dialog, sku = building.sku().id] {
    const std::uint32_t price = dialog.upgrade->price;
    client_.frame.closeModalDialog(
        dialog,
        [this, sku, price] {
          checkVipStatusForClanManagement(client_, [this, sku, price] { upgrade(sku, price); });
        },
        Frame::instantly);
  });
  const auto fill = [this, &dialog, sku = building.sku().id] {
    const Clan* clan = client_.session->user_clan();
    const InventoryBuilding* building = clan ? clan->inventoryBuilding(sku) : nullptr;
    if (!building) return client_.frame.closeModalDialog(dialog);
    dialog.fillup(client_.icons, *client_.session, *building, clan);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void ClanHall::upgrade(const std::string& sku, std::uint32_t price) {
  const auto request = [this, sku](const Requests::Price& agreed) {
    client_.requests.modalCommand(
        "clan", "upgrade_building", {{"sku_id", sku}}, agreed, [this, sku](const RecordPtr& answer) {
          const core::Language& language = client_.language;
          Clan* clan = client_.session->user_clan();
          InventoryBuilding* building = clan ? clan->inventoryBuilding(sku) : nullptr;
          if (!answer || !building) return;
          if (answer->contains("error")) {
            return showClanError(
                client_, language.tr("К сожалению, не удалось улучшить здание. Попробуйте чуть позже.",
                                     "The building could not be upgraded. Please try again."));
          }
          client_.gui.sounds.Play("gui_purchase_complete");
          ++building->next_upgrade_tier;
          clan->adjustSoftCurrency(toUnsigned(member(*answer, "treasury")));
          client_.screens.get<Screen_Clanhall>().fillup(*client_.session);
          client_.requests.showNoticeBox(language.tr(captions::success),
                                         language.tr("Вы успешно улучшили здание «%1» до ур. %2.",
                                                     "You've successfully upgraded '%1' to level %2.",
                                                     {building->sku().name, building->level() + 1}));
          client_.track.CustomEvent(Metric::CLAN_BUILDING_UPGRADE);
        });
  };
  showClanPurchaseConfirmation(price, [request](bool can, const Requests::Price& agreed) {
    if (can) request(agreed);
  });
}

void ClanHall::showClanPurchaseConfirmation(std::uint32_t price, Purchases::Callback callback) {
  const core::Language& language = client_.language;
  const Clan* clan = client_.session->user_clan();
  const std::uint32_t treasury = clan ? clan->softcurrency : 0;
  const Requests::Price agreed{{ClanBuildingType::TREASURY, price}};
  if (treasury >= price) return callback(true, agreed);
  client_.requests.showNoticeBox(
      language.tr(captions::failure),
      language.tr("В казне не хватает %1. Казну пополняют пожертвования и 10% от заработка участников.",
                  "The treasury lacks %1. It grows with donations and 10% of what members earn.",
                  {core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS,
                                           static_cast<std::int32_t>(price - treasury),
                                           core::GrammaticalCase::genitive)}),
      [callback = std::move(callback), agreed] { callback(false, agreed); });
}

// The treasury

void ClanHall::showClanTreasury(const Done& on_close) {
  if (!client_.session->user.clanTag) return on_close();
  getFullClan(
      client_, *client_.session->user.clanTag,
      [this, on_close](const Clan&) {
        client_.track.CustomEvent(Metric::VISIT_CLAN_TREASURY);
        Screen_ClanTreasury& screen = client_.screens.get<Screen_ClanTreasury>();
        client_.frame.onClick(screen.btn_collect, [this] { collectPendingHonor(); });
        const auto fill = [this, &screen] {
          if (!client_.session->user_clan()) return client_.frame.closeScreen(screen);
          screen.fillup(client_.session->server_vars.honor_pricelist, client_.session->user.pendingHonor(),
                        [this](std::uint32_t pack, std::uint32_t price) { donate(pack, price); });
        };
        const auto tick = [this, &screen] {
          const User& user = client_.session->user;
          Clan* clan = client_.session->user_clan();
          const ClanMember* self = clan ? clan->findMember(user.qvuid()) : nullptr;
          screen.lbl_deposit.setText(core::FormatPrice(self ? self->deposit : 0));
          screen.lbl_honor.setText(core::FormatPrice(user.honor()));
        };
        client_.frame.showScreen(screen, {.fill = fill, .on_tick = tick, .waiting = {on_close}});
      },
      on_close);
}

void ClanHall::donate(std::uint32_t pack, std::uint32_t price) {
  const auto take = [this, price](const Record& answer) {
    const core::Language& language = client_.language;
    User& user = client_.session->user;
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.track.CustomEvent(Metric::CLAN_DEPOSIT_DONE);
    user.adjustHonor(toUnsigned(member(answer, "honor")));
    user.adjustSoftCurrency(toUnsigned(member(answer, "softcurrency")));
    Clan* clan = client_.session->user_clan();
    if (ClanMember* self = clan ? clan->findMember(user.qvuid()) : nullptr) self->deposit += price;
    const std::uint32_t bonus = toUnsigned(member(answer, "bonus_softcurrency"));
    showCollectedResources(
        client_,
        language.tr("Клан благодарит вас за взнос очками чести.",
                    "The clan thanks you for your donation with these honor points."),
        ResourceType::HONOR, toUnsigned(member(answer, "honor_gain")), [this, &language, bonus] {
          const Clan* clan = client_.session->user_clan();
          const InventoryBuilding* treasury =
              clan ? clan->inventoryBuilding(ClanBuildingType::TREASURY) : nullptr;
          if (bonus == 0 || !treasury) return;
          showCollectedResources(
              client_,
              language.tr("Казна ур. %1 прибавила к взносу %2%.",
                          "The clan's level %1 Treasury adds %2% to your donation.",
                          {treasury->level() + 1, clan->valueOf(ClanBuildingType::TREASURY)}),
              ResourceType::COINS, bonus, {}, language.tr("БОНУС КАЗНЫ", "TREASURY BONUS"));
        });
  };
  client_.purchases.showPurchaseConfirmation(
      price, CurrencyType::CURRENCY_COINS, [this, pack, take](bool yes, const Requests::Price& agreed) {
        if (!yes) return;
        client_.requests.modalCommand(
            "clan", "deposit", {{"idx", pack}}, agreed, [this, take](const RecordPtr& answer) {
              if (!answer) return;
              if (!answer->contains("error")) return take(*answer);
              showClanError(client_,
                            client_.language.tr("Не удалось сделать взнос. Попробуйте еще раз.",
                                                "Your donation could not be made. Please try again later."));
            });
      });
}

void ClanHall::collectPendingHonor() {
  client_.requests.modalCommand(
      "clan", "collect_pending_honor", Record::object(), [this](const RecordPtr& answer) {
        if (!answer) return;
        client_.gui.sounds.Play("gui_purchase_complete");
        client_.screens.get<Screen_ClanTreasury>().showPendingHonor(0);
        client_.session->user.adjustHonor(toUnsigned(member(*answer, "honor")));
        showCollectedResources(client_,
                               client_.language.tr("Очки чести за заработанные монеты.",
                                                   "Honor points for the coins you've earned."),
                               ResourceType::HONOR, toUnsigned(member(*answer, "honor_gain")));
        client_.track.CustomEvent(Metric::CLAN_PENDING_HONOR_COLLECTED);
      });
}

}  // namespace lobby
