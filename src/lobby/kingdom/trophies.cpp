#include "lobby/kingdom/trophies.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_trophies.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

namespace {

// What is special about the common contents of chests
struct Content {
  std::string_view type;  // a resource such as "coins", or "specialcards"
  Metric::Id found;
  core::Text text;
};
constexpr Content common_contents[] = {
    {InventoryTrophy::CONTENT_COINS,
     Metric::TROPHY_CONTAINS_COINS,
     {"Из волшебного ларца выпадают звонкие монеты. Новый повод усилить вашу колоду:",
      "You've found some coins inside the chest. Another reason to upgrade your deck:"}},
    {InventoryTrophy::CONTENT_CATALYST,
     Metric::TROPHY_CONTAINS_CATALYSTS,
     {"Ларец содержал несколько мерцающих катализаторов, способных улучшить шанс апгрейда карт:",
      "You've found some catalysts inside the chest. They significantly increase the chance of card "
      "upgrades:"}},
    {InventoryTrophy::CONTENT_MINERS,
     Metric::TROPHY_CONTAINS_MINER,
     {"Роботы-шахтеры иногда попадаются в этих ларцах. Они безропотно выполнят любую работу:",
      "You've found some miners inside the chest. Assign them to your mine slots to increase production:"}},
    {InventoryTrophy::CONTENT_SPECIALCARD,
     Metric::TROPHY_CONTAINS_SPECIALCARDS,
     {"Золотые карты — желанная награда в любом ларце и неоспоримое преимущество в бою:",
      "You've found some golden cards inside the chest. They will give you an advantage in future duels:"}},
};

// Shows how much of this the chest contained, and reports it to analytics.
void showContent(Client& client, const std::string& type, std::uint32_t amount,
                 std::function<void()> on_close = {}) {
  const Content* content = std::ranges::find(common_contents, type, &Content::type);
  const bool is_common = content != std::end(common_contents);
  const core::Text& text = is_common ? content->text : resourceOf(type).help;
  showCollectedResources(client, client.language.tr(text), type, amount, std::move(on_close));
  if (is_common) client.track.CustomEvent(content->found);
}

}  // namespace

Trophies::Trophies(Client& client) : client_(client) {
  client.navigator.showTrophies = [this](const runtime::Done& on_close) { showTrophies(on_close); };
}

void Trophies::showTrophies(const runtime::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_TROPHIES);
  Screen_Trophies& screen = client_.screens.get<Screen_Trophies>();
  client_.frame.onClick(screen.btn_add_chestkeys, [this] { keys_.explainOrRequest(); });
  const auto fill = [this, &screen] {
    screen.fillup(*client_.session, {.open = [this](const std::string& chest) { open(chest); },
                                     .speedup = [this](const std::string& chest) { keys_.offer(chest); },
                                     .purchase = [this](std::uint32_t price) { purchaseSlot(price); }});
  };
  const auto tick = [this, &screen] { screen.update(*client_.session); };
  client_.frame.showScreen(screen, {.fill = fill, .onTick = tick, .onClosed = {on_close}});
}

void Trophies::open(const std::string& id) {
  client_.gui.sounds.Play("chest_opening");
  const auto on_answer = [this, id](const RecordPtr& answer) {
    const bool is_opened = answer && !answer->contains("error");
    if (is_opened) onOpened(id, *answer);
  };
  client_.requests.modalServerRequest("trophy.open", {{"sku_id", id}}, on_answer);
}

// Called when the server has opened the chest `id`.
void Trophies::onOpened(const std::string& id, const Record& answer) {
  User& user = client_.session->user;
  const InventoryTrophy* chest = user.inventoryTrophy(id);
  if (!chest) return;
  const std::string type = chest->content_type;  // such as "coins"
  const std::uint32_t amount = user.withBonuses(type, chest->content_amount);
  user.removeTrophy(*chest);
  client_.screens.get<Screen_Trophies>().cleanupSlot(id);
  client_.gui.sounds.Play("prize_mystery");
  if (type == InventoryTrophy::CONTENT_SPECIALCARD) {
    receiveCards(amount, answer);
  } else {
    receiveResource(type, amount, answer);
  }
  client_.track.CustomEvent(Metric::OPENED_TROPHY);
}

// The answer contains the new balance, such as {"coins": 500}.
void Trophies::receiveResource(const std::string& resource, std::uint32_t amount, const Record& answer) {
  const std::uint32_t new_balance = toUnsigned(member(answer, resource));
  client_.session->user.adjust(resource, new_balance);
  showContent(client_, resource, amount);
}

// Shows the number of cards first, and then the cards themselves.
void Trophies::receiveCards(std::uint32_t amount, const Record& answer) {
  const std::string joined_cards = toText(member(answer, "resulting_cards"));  // ids, separated by ";"
  const std::vector<std::string> cards = runtime::split(joined_cards, ";");
  const std::uint32_t scrolls = toUnsigned(member(answer, "scrolls_gain"));
  addSpecialCards(client_, cards);
  client_.requests.applyTotals(answer);  // sets the balance of scrolls, if there are any

  const auto show_scrolls = [this, scrolls] { showScrollsForCopies(client_, scrolls); };
  const auto show_cards = [this, cards, show_scrolls] {
    showSpecialCards(client_, /*booster=*/nullptr, cards, show_scrolls);
  };
  showContent(client_, InventoryTrophy::CONTENT_SPECIALCARD, amount, /*on_close=*/show_cards);
}

// Slots

// Lets the player buy room for another chest.
void Trophies::purchaseSlot(std::uint32_t price) {
  const auto on_result = [this](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) requestSlot(agreed_price);
  };
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_TROPHYSLOT_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_TROPHYSLOT_FAILED};
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_EMERALDS, on_result, events);
}

// Called when the player has agreed to the price of another slot.
void Trophies::requestSlot(const Requests::Price& agreed) {
  client_.gui.sounds.Play("gui_purchase_complete");  // for the decision; the new slot has its own sound
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_bought = answer && answer->contains("hardcurrency");
    if (!is_bought) return;
    client_.requests.applyTotals(*answer);
    addSlot();
    const std::string_view message = client_.language.tr("Вы разблокировали новый слот для трофейных ларцов!",
                                                         "You've unlocked a new slot for trophy chests!");
    client_.messages.showNoticeBox(client_.language.tr(captions::success), message);
  };
  client_.requests.modalServerRequest("trophy.unlock_slot", Record::object(), agreed, on_answer);
}

// Adds the slot that the player has bought, and reports it to analytics.
void Trophies::addSlot() {
  const InventoryItem& slots = client_.session->user.addItem(platform::StaticConfig::WAREHOUSE_SLOT_ID, 1);
  const std::uint32_t bought_slots = slots.amount;
  client_.screens.get<Screen_Trophies>().update(*client_.session);  // shows the new slot
  client_.gui.sounds.Play("win");

  client_.track.CustomEvent(Metric::TROPHY_SLOT_UNLOCKED);
  static constexpr Metric::Id events_by_tier[] = {
      Metric::TROPHY_SLOT_T1_UNLOCKED, Metric::TROPHY_SLOT_T2_UNLOCKED, Metric::TROPHY_SLOT_T3_UNLOCKED,
      Metric::TROPHY_SLOT_T4_UNLOCKED, Metric::TROPHY_SLOT_T5_UNLOCKED};
  constexpr std::size_t slots_per_tier = 2;
  const std::size_t tier = (bought_slots - 1) / slots_per_tier;
  if (tier < std::size(events_by_tier)) client_.track.CustomEvent(events_by_tier[tier]);
}

}  // namespace lobby
