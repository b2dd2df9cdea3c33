#include "lobby/kingdom/buildings.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "core/durations.h"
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

// Checks that the player can pay, offers coins or emeralds if there aren't enough, and sends the request.
void Buildings::purchase(const std::string& type, const Purchase& order, const BoughtCallback& on_bought,
                         const Navigator::Done& on_failure) {
  const auto send = [this, type, order, on_bought, on_failure](const Requests::Price& agreed) {
    const auto on_answer = [order, agreed, on_bought, on_failure](const RecordPtr& answer) {
      const bool is_bought = answer && answer->contains(order.result_key);
      if (!is_bought) return on_failure();
      on_bought(agreed, answer);
    };
    client_.requests.modalServerRequest(order.command, {{"sku_id", type}}, agreed, on_answer);
  };
  const auto on_result = [send, on_failure](bool may_go_on, const Requests::Price& agreed) {
    if (!may_go_on) return on_failure();
    send(agreed);
  };
  client_.purchases.showPurchaseConfirmation(order.price, order.currency, on_result, order.events);
}

// New buildings. `on_close` is called even if nothing is bought.

// Offers a building that the player doesn't have yet.
void Buildings::showMissingBuilding(const std::string& type, const Navigator::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_MISSING_BUILDING);
  ASSERT(client_.items.find<InventoryBuildingSKU>(type), type.c_str());
  Dialog_MissingBuildingInfo& dialog = client_.dialogs.get<Dialog_MissingBuildingInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_buy, [this, &dialog, type, on_close] {
    const ShopPricelistEntry price = client_.session->server_vars.shop_pricelist.at(type);
    const auto buy = [this, type, price, on_close] { build(type, price, on_close); };
    client_.frame.closeModalDialog(dialog, buy, Frame::instantly);
  });

  // Also called when the server has sent newer data of the player, in which the building may exist.
  const auto fill = [this, &dialog, type, on_close] {
    const bool is_built = client_.session->user.inventoryBuilding(type) != nullptr;
    if (is_built) {
      client_.frame.closeModalDialog(dialog, on_close);
    } else {
      fillOffer(type);
    }
  };
  // If a lesson waits for this, it then points at the button.
  const auto announce = [this, &dialog] { client_.frame.announce("a building is offered", dialog.btn_buy); };
  client_.frame.showModalDialog(dialog, {.fill = fill, .onOpen = announce});
}

void Buildings::fillOffer(const std::string& type) {
  const auto& prices = client_.session->server_vars.shop_pricelist;
  const auto found = prices.find(type);
  const bool is_for_sale = found != prices.end();
  std::uint32_t price = 0;
  if (is_for_sale) price = found->second.price;

  Dialog_MissingBuildingInfo& dialog = client_.dialogs.get<Dialog_MissingBuildingInfo>();
  const auto& kind = *client_.items.find<InventoryBuildingSKU>(type);
  dialog.fillup(client_.icons, *client_.session, kind, price);
  if (!is_for_sale) dialog.btn_buy.setEnabled(false);
}

// Buys the building, and shows it when the server has answered.
void Buildings::build(const std::string& type, const ShopPricelistEntry& price,
                      const Navigator::Done& on_close) {
  const auto on_bought = [this, type, on_close](const Requests::Price& paid, const RecordPtr& answer) {
    addBuilding(type, paid, *answer);
    client_.gui.sounds.Play("construction", {.volume = 0.75});
    const auto& kind = *client_.items.find<InventoryBuildingSKU>(type);
    client_.messages.showNoticeBox(client_.language.tr(captions::success), builtText(*client_.session, kind),
                                   on_close);
    client_.track.CustomEvent(Metric::PURCHASED_BUILDING);
  };
  const Purchase new_building{.command = "shop.purchase",
                              .result_key = "softcurrency",
                              .price = price.price,
                              .currency = price.currency,
                              .events = {.purchased = Metric::PURCHASEINTENT_MISSINGBUILDING_SUCCESS,
                                         .skipped = Metric::PURCHASEINTENT_MISSINGBUILDING_FAILED}};
  purchase(type, new_building, on_bought, /*on_failure=*/on_close);
}

// Adds the building that the player has paid for. `answer` contains the new balances.
void Buildings::addBuilding(const std::string& type, const Requests::Price& paid,
                            const runtime::Record& answer) {
  client_.session->user.putNewInventoryBuilding(*client_.items.find<InventoryBuildingSKU>(type));
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.requests.applyTotals(answer);
  for (const auto& [resource, amount] : paid) {
    client_.track.Purchase("build_building", resource, amount);
  }
  home_.updateLobby();
}

// Upgrades

// `on_enter` is called when the player clicks on the dialog's button for entering the building.
void Buildings::showBuilding(const std::string& type, const std::function<void()>& on_enter) {
  client_.track.CustomEvent(Metric::VISIT_BUILDING);
  ASSERT(client_.session->user.inventoryBuilding(type), type.c_str());
  Dialog_BuildingInfo& dialog = client_.dialogs.get<Dialog_BuildingInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_enter, [this, &dialog, on_enter] {
    client_.frame.closeModalDialog(dialog, on_enter, Frame::instantly);
  });
  client_.frame.onClick(dialog.btn_upgrade, [this, &dialog, type] {
    const std::uint32_t price = dialog.upgradePrice().value();  // the one that the player has seen
    const auto buy = [this, type, price] { upgrade(type, price); };
    client_.frame.closeModalDialog(dialog, buy, Frame::instantly);
  });

  // Also called when the server has sent newer data of the player, in which an upgrade may have begun.
  const auto fill = [this, &dialog, type] {
    const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
    const bool is_usable = building && !building->upgrading();
    if (is_usable) {
      dialog.fillup(client_.icons, *client_.session, *building);
    } else {
      client_.frame.closeModalDialog(dialog);
    }
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Buildings::upgrade(const std::string& type, std::uint32_t price) {
  const auto on_bought = [this, type](const Requests::Price& paid, const RecordPtr& answer) {
    onUpgradeStarted(type, paid, answer);
  };
  const Purchase next_level{.command = "building.upgrade",
                            .result_key = "upgrade_end_time",
                            .price = price,
                            .currency = CurrencyType::CURRENCY_COINS,
                            .events = {.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADE_SUCCESS,
                                       .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADE_FAILED}};
  purchase(type, next_level, on_bought);
}

// Called when the server has begun the upgrade. Its answer may also contain a trophy chest.
void Buildings::onUpgradeStarted(const std::string& type, const Requests::Price& paid,
                                 const RecordPtr& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.gui.sounds.Play("construction");
  const double end = toNumber((*answer)["upgrade_end_time"]);
  InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
  building.startUpgrade(end);
  client_.requests.applyTotals(*answer);
  client_.track.Purchase("upgrade_building", "coins", paid.at(ResourceType::COINS));
  home_.updateLobby();

  const auto show_trophy_chest = [this, answer] { checkAndShowNewTrophyChest(client_, *answer); };
  showUpgradeStart(building, end, /*on_close=*/show_trophy_chest);
  const std::optional<Metric::Id> event = BuildingKind::of(type).upgrade_metric;
  if (event) client_.track.CustomEvent(*event);  // the event of this kind of building
  client_.track.CustomEvent(Metric::UPGRADING_BUILDING);
}

// Tells the player how long the upgrade will take. `end` is in seconds of the game's clock.
void Buildings::showUpgradeStart(const InventoryBuilding& building, double end,
                                 const std::function<void()>& on_close) {
  // The game's clock may be a second behind the server's. That second is subtracted, so that 10 minutes
  // aren't rounded up to 11.
  const double seconds = end - client_.loop.clock.now() - 1;
  const double minutes = std::ceil(seconds / 60);
  const double milliseconds = minutes * 60'000;

  const core::Language& language = client_.language;
  const std::string duration = core::FormatTimeInterval(language, milliseconds);  // may begin with a blank
  const std::string message = language.tr(
      "Вы успешно начали апгрейд здания «%1»! Всего через %2 он будет завершен, и здание улучшит "
      "свои показатели.",
      "You've started the upgrade of '%1'. It will be finished in %2, and the building will do "
      "more.",
      {building.sku().name, runtime::trimmed(duration)});
  client_.messages.showNoticeBox(language.tr(captions::success), message, on_close);
}

// Offers to complete an upgrade at once, for emeralds.
void Buildings::speedUp(const std::string& type) {
  const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
  const bool is_upgrading = building && building->upgrading();
  if (!is_upgrading) return;

  const double now = client_.loop.clock.now();
  const auto on_bought = [this, type](const Requests::Price& paid, const RecordPtr& answer) {
    onSpedUp(type, paid, *answer);
  };
  const Purchase speedup{.command = "building.speedup_upgrade",
                         .result_key = "hardcurrency",
                         .price = client_.session->server_vars.buildingUpgradeSpeedupPrice(*building, now),
                         .currency = CurrencyType::CURRENCY_EMERALDS,
                         .events = {.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_SUCCESS,
                                    .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_FAILED}};
  purchase(type, speedup, on_bought);
}

// Called when the server has completed the upgrade for emeralds.
void Buildings::onSpedUp(const std::string& type, const Requests::Price& paid,
                         const runtime::Record& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
  if (building.upgrading()) building.completeUpgrade();  // it may be complete already
  client_.requests.applyTotals(answer);
  client_.track.Purchase("bld_upgrade_speedup", "emeralds", paid.at(ResourceType::EMERALDS));

  const std::string message = client_.language.tr(
      "Вы успешно ускорили апгрейд здания «%1». Теперь оно в вашем распоряжении!",
      "You've sped up the upgrade of '%1'. It's at your disposal now!", {building.sku().name});
  client_.messages.showNoticeBox(client_.language.tr(captions::success), message);
  client_.track.CustomEvent(Metric::BUILDING_UPGRADE_SPEEDUP);
}

}  // namespace lobby
