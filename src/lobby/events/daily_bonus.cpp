#include "lobby/events/daily_bonus.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::toUnsigned;

static void showShards(Client& client, const InventoryUnitCardSKU& card, const InventoryItem* shards,
                       const runtime::Done& on_end) {
  Dialog_ShardsReceived& dialog = client.dialogs.dlg_shards_received();
  client.frame.onClick(dialog.btn_close,
                       [&client, &dialog, on_end] { client.frame.closeModalDialog(dialog, on_end); });
  client.frame.onClick(dialog.btn_info, [&client, &card] {
    client.requests.showNoticeBox(
        client.language.tr("ОСКОЛКИ", "SHARDS"),
        client.language.tr("Собрав все осколки, вы получите карту '%1'.",
                           "By gathering shards you get '%1' card.", {runtime::capitalized(card.name)}));
  });
  dialog.fillup(client.icons, card, shards, client.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED,
                [&client, &card] {
                  client.navigator.showCardInfo({.sku = &card,
                                                 .item = client.session->user.inventoryCard(card.id),
                                                 .disable_dissipation = true,
                                                 .disable_upgrade = true});
                });
  client.frame.showModalDialog(dialog);
}

static void take(Client& client, const runtime::Done& on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.dlg_dailybonus();
  client.requests.modalCommand(
      "misc", "collect_dailybonus", runtime::Record::object(),
      [&client, &dialog, on_end](const runtime::RecordPtr& answer) {
        const InventoryUnitCardSKU* card = nullptr;
        if (answer) {
          client.gui.sounds.Play("income");
          client.requests.applyTotals(*answer);
          card = client.items.find<InventoryUnitCardSKU>(runtime::toText(member(*answer, "card_id")));
        }
        if (!card) return client.frame.closeModalDialog(dialog, on_end);
        const InventoryItem* shards = client.session->user.appendConquestCardShards(
            card->id, toUnsigned(member(*answer, "shards_gain")));
        client.frame.closeModalDialog(
            dialog, [&client, card, shards, on_end] { showShards(client, *card, shards, on_end); }, true);
      });
}

void showDailyBonus(Client& client, runtime::Done on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.dlg_dailybonus();
  client.frame.onClick(dialog.btn_take, [&client, on_end] { take(client, on_end); });
  client.frame.onClick(dialog.btn_shards_info, [&client] {
    client.requests.showNoticeBox(
        client.language.tr("СПРАВКА", "HELP"),
        client.language.tr(
            "Эти осколки позволят собрать одну из Карт Лояльности (из раздела Карт Завоеваний в колоде).",
            "This shards are needed for Loyalty Cards."));
  });
  dialog.fillup(client.session->server_vars.dailybonus_tab, *client.session->dailybonus_stage);
  client.frame.showModalDialog(dialog);
}

}  // namespace lobby
