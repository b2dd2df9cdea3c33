#include "lobby/cards/skill_unlock.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_skill_unlock.h"

namespace lobby {

using platform::Metric;

// In emeralds. Each tome lowers the price.
static std::uint32_t priceOf(const Client& client, const InventoryUnitCardSKU& sku, std::uint32_t tomes) {
  return client.session->server_vars.UnitCardSkillUnlockEmeraldsPrice(sku.tier, tomes);
}

// Puts one more of the player's tomes into the slot, which has room for as many as the card's tier.
static void putTomeDown(Client& client, const InventoryUnitCardSKU& sku, std::uint32_t& tomes_in_slot) {
  Screen_SkillUnlock& screen = client.screens.get<Screen_SkillUnlock>();
  const bool is_slot_full = tomes_in_slot >= sku.tier;
  const bool has_more_tomes = tomes_in_slot < client.session->user.tomes();
  if (is_slot_full || !has_more_tomes) {
    if (!is_slot_full) screen.dontHaveTomesEnough();
    client.gui.sounds.Play("gui_cancel");
    return;
  }
  ++tomes_in_slot;
  screen.setTomesPutDown(tomes_in_slot);
  screen.setEmeraldsPrice(priceOf(client, sku, tomes_in_slot));
}

static void onUnlocked(Client& client, const InventoryUnitCardSKU& sku, std::uint32_t tomes,
                       const runtime::Record& answer) {
  const std::uint32_t emeralds = priceOf(client, sku, tomes);
  User& user = client.session->user;
  client.gui.sounds.Play("gui_purchase_complete");
  client.requests.applyTotals(answer);
  if (auto* card = dynamic_cast<InventoryUnitCard*>(user.inventoryCard(sku.id))) card->fused_skill_level = 1;
  if (emeralds > 0) client.track.Purchase("unit_skill", "emeralds", emeralds);
  if (tomes > 0) client.track.Purchase("unit_skill", "tomes", tomes);
  ++user.stats.unit_skills_unlocked;
  client.track.CustomEvent(Metric::UNIT_SKILL_UPGRADED);

  // Shows the card in place of this screen. The screen's caller continues when the card is closed.
  Screen& screen = client.screens.get<Screen_SkillUnlock>();
  const runtime::Done on_close = client.frame.takeCloseCallback(screen);
  client.frame.closeScreen(screen, [&client, &sku, on_close] {
    client.navigator.showCardInfo(
        {.sku = &sku, .item = client.session->user.inventoryCard(sku.id), .on_close = on_close});
  });
}

static void unlock(Client& client, const InventoryUnitCardSKU& sku, std::uint32_t tomes,
                   const Requests::Price& agreed) {
  static constexpr char request[] = "unit_card.unlock_skill";
  client.requests.modalServerRequest(request, {{"id", sku.id}, {"t", sku.tier}, {"tomes", tomes}}, agreed,
                                     [&client, &sku, tomes](const runtime::RecordPtr& answer) {
                                       if (succeeded(client, request, answer, {"hardcurrency", "tomes"})) {
                                         onUnlocked(client, sku, tomes, *answer);
                                       }
                                     });
}

void showUnitSkillUpgrade(Client& client, const std::string& id, runtime::Done on_close) {
  const auto* card = dynamic_cast<const InventoryUnitCard*>(client.session->user.inventoryCard(id));
  ASSERT(card && card->fused_skill_level == 0, id.c_str());
  const InventoryUnitCardSKU& sku = card->sku();
  const auto tomes_in_slot = std::make_shared<std::uint32_t>(0);
  Screen_SkillUnlock& screen = client.screens.get<Screen_SkillUnlock>();
  client.frame.onClick(screen.btn_tome_slot,
                       [&client, &sku, tomes_in_slot] { putTomeDown(client, sku, *tomes_in_slot); });
  client.frame.onClick(screen.btn_tomes_info, [&client] {
    client.requests.showNoticeBox(
        client.language.tr(captions::help),
        client.language.tr(
            "Вы можете найти книги на Карте Мира либо обменять их в здании Библиотеки на свитки.",
            "Tomes are found with bosses on the World Map, or traded for scrolls in your Library."));
  });
  client.frame.onClick(screen.btn_unlock, [&client, &sku, tomes_in_slot] {
    const auto on_confirmed = [&client, &sku, tomes_in_slot](bool yes, Requests::Price price) {
      if (!yes) return;
      price[ResourceType::TOMES] = *tomes_in_slot;
      unlock(client, sku, *tomes_in_slot, price);
    };
    client.purchases.showPurchaseConfirmation(priceOf(client, sku, *tomes_in_slot),
                                              CurrencyType::CURRENCY_EMERALDS, on_confirmed,
                                              {.purchased = Metric::PURCHASEINTENT_UNITSKILL_SUCCESS,
                                               .skipped = Metric::PURCHASEINTENT_UNITSKILL_FAILED});
  });
  const auto fill = [&client, &screen, &sku, tomes_in_slot] {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(client.session->user.inventoryCard(sku.id));
    const bool can_be_unlocked = card && card->fused_skill_level == 0;
    if (!can_be_unlocked) return client.frame.closeScreen(screen);
    *tomes_in_slot = std::min(*tomes_in_slot, client.session->user.tomes());
    screen.fillup(client.icons, *card, priceOf(client, sku, *tomes_in_slot), client.session->user.tomes(),
                  sku.tier);
    if (*tomes_in_slot > 0) screen.setTomesPutDown(*tomes_in_slot);
  };
  client.frame.showScreen(screen, {.fill = fill, .on_closed = {std::move(on_close)}});
}

}  // namespace lobby
