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

// Purchases. `on_close` is called even if nothing is bought.

// Offers a building that the player doesn't have yet.
void Buildings::showMissingBuilding(const std::string& type, const Navigator::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_MISSING_BUILDING);
  ASSERT(client_.items.find<InventoryBuildingSKU>(type), type.c_str());
  Dialog_MissingBuildingInfo& dialog = client_.dialogs.get<Dialog_MissingBuildingInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_buy, [this, &dialog, type, on_close] {
    const ShopPricelistEntry price = client_.session->server_vars.shop_pricelist.at(type);
    const auto confirm = [this, type, price, on_close] { confirmBuilding(type, price, on_close); };
    client_.frame.closeModalDialog(dialog, confirm, Frame::instantly);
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

// Called when the player wants to buy the building. Offers emeralds or coins first if there aren't enough.
void Buildings::confirmBuilding(const std::string& type, const ShopPricelistEntry& price,
                                const Navigator::Done& on_close) {
  const auto on_result = [this, type, on_close](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) {
      build(type, agreed_price, on_close);
    } else {
      on_close();
    }
  };
  // For analytics: whether a player who was short of emeralds has bought some
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_MISSINGBUILDING_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_MISSINGBUILDING_FAILED};
  client_.purchases.showPurchaseConfirmation(price.price, price.currency, on_result, events);
}

// Sends the purchase to the server, and shows the new building when it has answered.
void Buildings::build(const std::string& type, const Requests::Price& price,
                      const Navigator::Done& on_close) {
  const auto on_answer = [this, type, price, on_close](const RecordPtr& answer) {
    const bool is_bought = answer && answer->contains("softcurrency");
    if (!is_bought) return on_close();
    addBuilding(type, price, *answer);
    client_.gui.sounds.Play("construction", {.volume = 0.75});
    const auto& kind = *client_.items.find<InventoryBuildingSKU>(type);
    client_.requests.showNoticeBox(client_.language.tr(captions::success), builtText(*client_.session, kind),
                                   on_close);
    client_.track.CustomEvent(Metric::PURCHASED_BUILDING);
  };
  client_.requests.modalServerRequest("shop.purchase", {{"sku_id", type}}, price, on_answer);
}

// Adds the building that the player has paid for. `answer` contains the new balances.
void Buildings::addBuilding(const std::string& type, const Requests::Price& price,
                            const runtime::Record& answer) {
  client_.session->user.putNewInventoryBuilding(*client_.items.find<InventoryBuildingSKU>(type));
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.requests.applyTotals(answer);
  for (const auto& [resource, amount] : price) {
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
    ASSERT(dialog.upgrade, "there is no upgrade");
    const std::uint32_t price = dialog.upgrade->price;
    const auto confirm = [this, type, price] { confirmUpgrade(type, price); };
    client_.frame.closeModalDialog(dialog, confirm, Frame::instantly);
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

// Called when the player wants to upgrade the building. Offers coins first if there aren't enough.
void Buildings::confirmUpgrade(const std::string& type, std::uint32_t price) {
  const auto on_result = [this, type](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) upgrade(type, agreed_price);
  };
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADE_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADE_FAILED};
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_COINS, on_result, events);
}

void Buildings::upgrade(const std::string& type, const Requests::Price& price) {
  const auto on_answer = [this, type, price](const RecordPtr& answer) {
    const bool is_started = answer && answer->contains("upgrade_end_time");
    if (is_started) onUpgradeStarted(type, price, answer);
  };
  client_.requests.modalServerRequest("building.upgrade", {{"sku_id", type}}, price, on_answer);
}

// Called when the server has begun the upgrade. Its answer may also contain a trophy chest.
void Buildings::onUpgradeStarted(const std::string& type, const Requests::Price& price,
                                 const RecordPtr& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  client_.gui.sounds.Play("construction");
  const double end = toNumber((*answer)["upgrade_end_time"]);
  InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
  building.startUpgrade(end);
  client_.requests.applyTotals(*answer);
  client_.track.Purchase("upgrade_building", "coins", price.at(ResourceType::COINS));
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
  client_.requests.showNoticeBox(language.tr(captions::success), message, on_close);
}

// Offers to complete an upgrade at once, for emeralds.
void Buildings::speedUp(const std::string& type) {
  const InventoryBuilding* building = client_.session->user.inventoryBuilding(type);
  const bool is_upgrading = building && building->upgrading();
  if (!is_upgrading) return;

  const double now = client_.loop.clock.now();
  const std::uint32_t price = client_.session->server_vars.buildingUpgradeSpeedupPrice(*building, now);
  const auto on_result = [this, type](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) requestSpeedUp(type, agreed_price);
  };
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_BUILDINGUPGRADESPEEDUP_FAILED};
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_EMERALDS, on_result, events);
}

void Buildings::requestSpeedUp(const std::string& type, const Requests::Price& price) {
  const auto on_answer = [this, type, price](const RecordPtr& answer) {
    const bool is_paid = answer && answer->contains("hardcurrency");
    if (is_paid) onSpedUp(type, price, *answer);
  };
  client_.requests.modalServerRequest("building.speedup_upgrade", {{"sku_id", type}}, price, on_answer);
}

// Called when the server has completed the upgrade for emeralds.
void Buildings::onSpedUp(const std::string& type, const Requests::Price& price,
                         const runtime::Record& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  InventoryBuilding& building = *client_.session->user.inventoryBuilding(type);
  if (building.upgrading()) building.completeUpgrade();  // it may be complete already
  client_.requests.applyTotals(answer);
  client_.track.Purchase("bld_upgrade_speedup", "emeralds", price.at(ResourceType::EMERALDS));

  const std::string message = client_.language.tr(
      "Вы успешно ускорили апгрейд здания «%1». Теперь оно в вашем распоряжении!",
      "You've sped up the upgrade of '%1'. It's at your disposal now!", {building.sku().name});
  client_.requests.showNoticeBox(client_.language.tr(captions::success), message);
  client_.track.CustomEvent(Metric::BUILDING_UPGRADE_SPEEDUP);
}

}  // namespace lobby
