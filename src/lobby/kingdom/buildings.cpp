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
  // Also called when the server has sent newer data of the player, in which the building may exist.
  const auto refill = [this, &dialog, kind, on_close] {
    const bool is_built = client_.session->user.inventoryBuilding(kind->id) != nullptr;
    if (is_built) return client_.frame.closeModalDialog(dialog, on_close);
    const auto& prices = client_.session->server_vars.shop_pricelist;
    const auto entry = prices.find(kind->id);
    const bool is_for_sale = entry != prices.end();
    dialog.fillup(client_.icons, *client_.session, *kind, is_for_sale ? entry->second.price : 0);
    if (!is_for_sale) dialog.btn_buy.setEnabled(false);
  };
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_buy, [this, &dialog, type, on_close] {
    const ShopPricelistEntry price = client_.session->server_vars.shop_pricelist.at(type);
    client_.frame.closeModalDialog(
        dialog, [this, type, price, on_close] { confirmBuilding(type, price, on_close); }, Frame::instantly);
  });
  // If a lesson waits for this, it then points at the button.
  const auto announce = [this, &dialog] { client_.frame.announce("a building is offered", dialog.btn_buy); };
  client_.frame.showModalDialog(dialog, {.fill = refill, .on_open = announce});
}

void Buildings::confirmBuilding(const std::string& type, const ShopPricelistEntry& price,
                                const Navigator::Done& on_close) {
  const auto on_confirmed = [this, type, on_close](bool yes, const Requests::Price& agreed) {
    if (!yes) return on_close();
    build(type, agreed, on_close);
  };
  client_.purchases.showPurchaseConfirmation(price.price, price.currency, on_confirmed,
                                             {.purchased = Metric::PURCHASEINTENT_MISSINGBUILDING_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_MISSINGBUILDING_FAILED});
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
    const std::uint32_t price = dialog.upgrade->price;
    client_.frame.closeModalDialog(
        dialog, [this, type, price] { confirmUpgrade(type, price); }, Frame::instantly);
  });
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Buildings::confirmUpgrade(const std::string& type, std::uint32_t price) {
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_COINS,
                                             [this, type](bool yes, const Requests::Price& agreed) {
                                               if (yes) upgrade(type, agreed);
                                             },
                                             {.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADE_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADE_FAILED});
}

void Buildings::upgrade(const std::string& type, const Requests::Price& price) {
  const auto on_answer = [this, type, price](const RecordPtr& answer) {
    if (!answer || !answer->contains("upgrade_end_time")) return;
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.gui.sounds.Play("construction");
    const double end = toNumber((*answer)["upgrade_end_time"]);
    InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
    building.startUpgrade(end);
    client_.requests.applyTotals(*answer);
    client_.track.Purchase("upgrade_building", "coins", price.at(ResourceType::COINS));
    home_.updateLobby();
    showUpgradeStart(building, end,
                     /*on_close=*/[this, answer] { checkAndShowNewTrophyChest(client_, *answer); });
    if (const auto event = BuildingKind::of(type).upgrade_metric) client_.track.CustomEvent(*event);
    client_.track.CustomEvent(Metric::UPGRADING_BUILDING);
  };
  client_.requests.modalServerRequest("building.upgrade", {{"sku_id", type}}, price, on_answer);
}

void Buildings::showUpgradeStart(const InventoryBuilding& building, double end,
                                 const std::function<void()>& on_close) {
  const core::Language& language = client_.language;
  // Rounds up to minutes, without the second by which the game's clock may be behind the server's.
  const double minutes = std::ceil((end - client_.loop.clock.now() - 1) / 60);
  const std::string duration(
      runtime::trimmed(core::FormatTimeInterval(language, /*milliseconds=*/minutes * 60'000)));
  client_.requests.showNoticeBox(
      language.tr(captions::success),
      language.tr("Вы успешно начали апгрейд здания «%1»! Всего через %2 он будет завершен, и здание улучшит "
                  "свои показатели.",
                  "You've started the upgrade of '%1'. It will be finished in %2, and the building will do "
                  "more.",
                  {building.sku().name, duration}),
      on_close);
}

void Buildings::speedUp(const std::string& type) {
  const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
  if (!building || !building->upgrading()) return;
  const std::uint32_t price =
      client_.session->server_vars.buildingUpgradeSpeedupPrice(*building, client_.loop.clock.now());
  client_.purchases.showPurchaseConfirmation(
      price, CurrencyType::CURRENCY_EMERALDS,
      [this, type](bool yes, const Requests::Price& agreed) {
        if (yes) requestSpeedUp(type, agreed);
      },
      {.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_SUCCESS,
       .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_FAILED});
}

void Buildings::requestSpeedUp(const std::string& type, const Requests::Price& price) {
  const auto on_answer = [this, type, price](const RecordPtr& answer) {
    if (!answer || !answer->contains("hardcurrency")) return;
    client_.gui.sounds.Play("gui_purchase_complete");
    InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
    if (building.upgrading()) building.completeUpgrade();  // it may be complete already
    client_.requests.applyTotals(*answer);
    client_.track.Purchase("bld_upgrade_speedup", "emeralds", price.at(ResourceType::EMERALDS));
    client_.requests.showNoticeBox(
        client_.language.tr(captions::success),
        client_.language.tr("Вы успешно ускорили апгрейд здания «%1». Теперь оно в вашем распоряжении!",
                            "You've sped up the upgrade of '%1'. It's at your disposal now!",
                            {building.sku().name}));
    client_.track.CustomEvent(Metric::BUILDING_UPGRADE_SPEEDUP);
  };
  client_.requests.modalServerRequest("building.speedup_upgrade", {{"sku_id", type}}, price, on_answer);
}

}  // namespace lobby
