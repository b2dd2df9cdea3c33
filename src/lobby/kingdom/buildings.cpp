#include "lobby/kingdom/buildings.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/kingdom/home.h"
#include "lobby/rewards.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::RecordPtr, runtime::toNumber;

Buildings::Buildings(Client& client, Home& home) : client_(client), home_(home) {
  client.navigator.showMissingBuilding = [this](const std::string& type, const Navigator::Done& on_close) {
    showMissingBuilding(type, on_close);
  };
  client.navigator.showBuilding = [this](const std::string& type, const std::function<void()>& on_enter) {
    showBuilding(type, on_enter);
  };
  client.navigator.speedUpBuilding = [this](const std::string& type) { speedUp(type); };
}

// Purchases. `on_close` is called even if nothing is bought.

void Buildings::showMissingBuilding(const std::string& type, const Navigator::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_MISSING_BUILDING);
  const auto* kind = client_.items.find<InventoryBuildingSKU>(type);
  ASSERT(kind, type.c_str());
  Dialog_MissingBuildingInfo& dialog = client_.dialogs.get<Dialog_MissingBuildingInfo>();
  const auto fill = [this, &dialog, kind, on_close] {
    if (client_.session->user.inventoryBuilding(kind->id))
      return client_.frame.closeModalDialog(dialog, on_close);
    const auto& prices = client_.session->server_vars.shop_pricelist;
    const auto entry = prices.find(kind->id);
    dialog.fillup(client_.icons, *client_.session, *kind, entry == prices.end() ? 0 : entry->second.price);
    if (entry == prices.end()) dialog.btn_buy.setEnabled(false);  // not for sale
  };
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_buy, [this, &dialog, type, on_close] {
    const ShopPricelistEntry price = client_.session->server_vars.shop_pricelist.at(type);
    const auto ask = [this, type, price, on_close] {
      client_.purchases.showPurchaseConfirmation(
          price.price, price.currency,
          [this, type, on_close](bool yes, const Requests::Price& agreed) {
            yes ? build(type, agreed, on_close) : on_close();
          },
          {Metric::PURCHASEINTENT_MISSINGBUILDING_SUCCESS, Metric::PURCHASEINTENT_MISSINGBUILDING_FAILED});
    };
    client_.frame.closeModalDialog(dialog, ask, Frame::instantly);
  });
  client_.frame.showModalDialog(dialog, {.fill = fill, .on_open = [this, &dialog] {
                                           client_.frame.announce("a site is open", dialog.btn_buy);
                                         }});
}

void Buildings::build(const std::string& type, const Requests::Price& price,
                      const Navigator::Done& on_close) {
  client_.requests.modalServerRequest(
      "shop.purchase", {{"sku_id", type}}, price, [this, type, price, on_close](const RecordPtr& answer) {
        if (!answer || !answer->contains("softcurrency")) return on_close();
        const auto* kind = client_.items.find<InventoryBuildingSKU>(type);
        client_.session->user.putNewInventoryBuilding(*kind);
        client_.gui.sounds.Play("gui_purchase_complete");
        client_.requests.applyTotals(*answer);
        for (const auto& [resource, amount] : price)
          client_.track.Purchase("build_building", resource, amount);
        home_.updateLobby();
        client_.gui.sounds.Play("construction", {.volume = 0.75});
        client_.requests.showNoticeBox(client_.language.tr(captions::success),
                                       builtText(*client_.session, *kind), on_close);
        client_.track.CustomEvent(Metric::PURCHASED_BUILDING);
      });
}

// Upgrades

void Buildings::showBuilding(const std::string& type, const std::function<void()>& on_enter) {
  client_.track.CustomEvent(Metric::VISIT_BUILDING);
  ASSERT(client_.session->user.inventoryBuilding(type), type.c_str());
  Dialog_BuildingInfo& dialog = client_.dialogs.get<Dialog_BuildingInfo>();
  const auto fill = [this, &dialog, type] {
    const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
    if (!building || building->upgrading()) return client_.frame.closeModalDialog(dialog);
    dialog.fillup(client_.icons, *client_.session, *building);
  };
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_enter, [this, &dialog, on_enter] {
    client_.frame.closeModalDialog(dialog, on_enter, Frame::instantly);
  });
  client_.frame.onClick(dialog.btn_upgrade, [this, &dialog, type] {
    ASSERT(dialog.upgrade, "there is no upgrade");
    const auto ask = [this, type, price = dialog.upgrade->price] {
      client_.purchases.showPurchaseConfirmation(
          price, CurrencyType::CURRENCY_COINS,
          [this, type](bool yes, const Requests::Price& agreed) {
            if (yes) upgrade(type, agreed);
          },
          {Metric::PURCHASEINTENT_BUILDINGUPGRADE_SUCCESS, Metric::PURCHASEINTENT_BUILDINGUPGRADE_FAILED});
    };
    client_.frame.closeModalDialog(dialog, ask, Frame::instantly);
  });
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Buildings::upgrade(const std::string& type, const Requests::Price& price) {
  client_.requests.modalServerRequest(
      "building.upgrade", {{"sku_id", type}}, price, [this, type, price](const RecordPtr& answer) {
        if (!answer || !answer->contains("upgrade_end_time")) return;
        const core::Language& language = client_.language;
        client_.gui.sounds.Play("gui_purchase_complete");
        client_.gui.sounds.Play("construction");
        const double end = toNumber((*answer)["upgrade_end_time"]);
        InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
        building.startUpgrade(end);
        client_.requests.applyTotals(*answer);
        client_.track.Purchase("upgrade_building", "coins", price.at(ResourceType::COINS));
        home_.updateLobby();
        // Rounds up to minutes, without the second by which the game's clock may be behind the server's.
        const double minutes = std::ceil((end - client_.loop.clock.now() - 1) / 60);
        client_.requests.showNoticeBox(
            language.tr(captions::success),
            language.tr(
                "Вы успешно начали апгрейд здания «%1»! Всего через %2 он будет завершен, и здание улучшит "
                "свои показатели.",
                "You've started the upgrade of '%1'. It will be finished in %2, and the building will do "
                "more.",
                {building.sku().name,
                 runtime::trimmed(core::FormatTimeInterval(language, minutes * 60'000))}),
            [this, answer] { checkAndShowNewTrophyChest(client_, *answer); });
        if (const auto event = BuildingKind::of(type).upgrade_metric) client_.track.CustomEvent(*event);
        client_.track.CustomEvent(Metric::UPGRADING_BUILDING);
      });
}

void Buildings::speedUp(const std::string& type) {
  const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
  if (!building || !building->upgrading()) return;
  const std::uint32_t price =
      client_.session->server_vars.buildingUpgradeSpeedupPrice(*building, client_.loop.clock.now());
  const auto request = [this, type, price](const Requests::Price& agreed) {
    client_.requests.modalServerRequest(
        "building.speedup_upgrade", {{"sku_id", type}}, agreed, [this, type, price](const RecordPtr& answer) {
          if (!answer || !answer->contains("hardcurrency")) return;
          client_.gui.sounds.Play("gui_purchase_complete");
          InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
          if (building.upgrading()) building.completeUpgrade();  // it may be complete already
          client_.requests.applyTotals(*answer);
          client_.track.Purchase("bld_upgrade_speedup", "emeralds", price);
          client_.requests.showNoticeBox(
              client_.language.tr(captions::success),
              client_.language.tr("Вы успешно ускорили апгрейд здания «%1». Теперь оно в вашем распоряжении!",
                                  "You've sped up the upgrade of '%1'. It's at your disposal now!",
                                  {building.sku().name}));
          client_.track.CustomEvent(Metric::BUILDING_UPGRADE_SPEEDUP);
        });
  };
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_EMERALDS,
                                             [request](bool yes, const Requests::Price& agreed) {
                                               if (yes) request(agreed);
                                             },
                                             {Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_SUCCESS,
                                              Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_FAILED});
}

}  // namespace lobby
