#include "lobby/kingdom/trophies.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_chestkeys.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_trophies.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric, platform::SocialNetworkCapabilities;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

namespace {

struct Content {
  std::string_view type;  // a resource, or cards, which are shown one by one
  Metric::Id found;
  core::Text text;
};
constexpr Content contents[] = {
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

// Flags of SocialNetworkCapabilities
std::uint32_t networkCapabilities(Client& client) {
  return client.launcher.currentAccount()->social_api->capabilities();
}

bool canAskForChestkeys(Client& client) {
  return SocialNetworkCapabilities::canAskForChestkeys(networkCapabilities(client));
}

}  // namespace

Trophies::Trophies(Client& client) : client_(client) {
  client.navigator.showTrophies = [this](const runtime::Done& on_close) { showTrophies(on_close); };
}

void Trophies::showTrophies(const runtime::Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_TROPHIES);
  Screen_Trophies& screen = client_.screens.get<Screen_Trophies>();
  client_.frame.onClick(screen.btn_add_chestkeys, [this] { explainOrRequestKeys(); });
  const auto fill = [this, &screen] {
    screen.fillup(*client_.session, {.open = [this](const std::string& chest) { open(chest); },
                                     .speedup = [this](const std::string& chest) { offerKeys(chest); },
                                     .purchase = [this](std::uint32_t price) { purchasePlace(price); }});
  };
  const auto tick = [this, &screen] { screen.update(*client_.session); };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = tick, .onClosed = {on_close}});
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
  addAndShowContent(type, amount, answer);
  client_.track.CustomEvent(Metric::OPENED_TROPHY);
}

// Adds what a chest contained, and shows it. The `type` is a resource, such as "coins", or "specialcards".
void Trophies::addAndShowContent(const std::string& type, std::uint32_t amount, const Record& answer) {
  if (type == InventoryTrophy::CONTENT_SPECIALCARD) return addAndShowCards(amount, answer);
  // From {"coins": 500}. `applyTotals` would look for "softcurrency".
  const std::uint32_t new_balance = toUnsigned(member(answer, type));
  client_.session->user.adjust(type, new_balance);
  showContent(type, amount);
}

// Shows the number of cards first, and then the cards themselves.
void Trophies::addAndShowCards(std::uint32_t amount, const Record& answer) {
  const std::string joined_cards = toText(member(answer, "resulting_cards"));  // ids, separated by ";"
  const std::vector<std::string> cards = runtime::split(joined_cards, ";");
  const std::uint32_t scrolls = toUnsigned(member(answer, "scrolls_gain"));
  addSpecialCards(client_, cards);
  client_.requests.applyTotals(answer);  // sets the balance of scrolls, if there are any

  const auto show_scrolls = [this, scrolls] { showScrollsForCopies(client_, scrolls); };
  const auto show_cards = [this, cards, show_scrolls] {
    showSpecialCards(client_, /*booster=*/nullptr, cards, show_scrolls);
  };
  showContent(InventoryTrophy::CONTENT_SPECIALCARD, amount, /*on_close=*/show_cards);
}

void Trophies::showContent(const std::string& type, std::uint32_t amount, std::function<void()> on_close) {
  // Resources that aren't in the table have no text and no event of their own.
  const Content* content = std::ranges::find(contents, type, &Content::type);
  const bool has_own_text = content != std::end(contents);
  const core::Text& text = has_own_text ? content->text : resourceOf(type).help;
  showCollectedResources(client_, client_.language.tr(text), type, amount, std::move(on_close));
  if (has_own_text) client_.track.CustomEvent(content->found);
}

// Keys

// Offers to open a locked chest at once, for keys.
void Trophies::offerKeys(const std::string& id) {
  if (!client_.session->user.inventoryTrophy(id)) return;
  Dialog_Chestkeys& dialog = client_.dialogs.get<Dialog_Chestkeys>();
  client_.frame.closeOnClick(dialog.btn_no, dialog);
  client_.frame.onClick(dialog.btn_yes, [this, &dialog, id] {
    // If the chest has been opened in the meantime, the server rejects the request and takes no keys.
    const std::uint32_t keys = keysFor(id);
    client_.frame.closeModalDialog(dialog, [this, id, keys] { speedUp(id, keys); });
  });
  client_.frame.onClick(dialog.btn_ask_friends, [this] { askFriendsForChestkey(); });

  const auto fill = [this, &dialog, id] {
    if (isLocked(id)) {
      dialog.fillup(client_.session->user.chestkeys(), keysFor(id), canAskForChestkeys(client_));
    } else {
      client_.frame.closeModalDialog(dialog);
    }
  };
  const auto close_if_unlocked = [this, &dialog, id] {
    if (!isLocked(id)) client_.frame.closeModalDialog(dialog);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill, .on_tick = close_if_unlocked});
}

// Chests can only be opened some time after they were won.
bool Trophies::isLocked(const std::string& id) const {
  const InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (!chest) return false;
  const double unlock_time = chest->timer_end_time.value_or(0);
  return unlock_time > client_.loop.clock.now();
}

// Returns how many keys it costs to open the chest now; 0 if there is no such chest.
std::uint32_t Trophies::keysFor(const std::string& id) const {
  const InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (!chest) return 0;
  return chestSpeedupPrice(*client_.session, *chest);
}

void Trophies::speedUp(const std::string& id, std::uint32_t keys) {
  const auto on_answer = [this, id](const RecordPtr& answer) {
    const bool is_paid = answer && answer->contains("chestkeys");
    if (is_paid) onSpedUp(id, *answer);
  };
  client_.requests.modalServerRequest("trophy.speedup", {{"sku_id", id}}, {{ResourceType::CHESTKEYS, keys}},
                                      on_answer);
}

// Called when the player has paid keys to open the chest without waiting.
void Trophies::onSpedUp(const std::string& id, const Record& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (chest) chest->timer_end_time.reset();
  client_.requests.applyTotals(answer);  // sets the player's keys
  const std::string_view message = client_.language.tr("Ваш ларец готов к открытию. Желаем удачи!",
                                                       "Your trophy chest is ready to open now. Good luck!");
  client_.requests.showNoticeBox(client_.language.tr(captions::success), message);
  client_.track.CustomEvent(Metric::SPEEDUP_TROPHY);
}

// Called when the player wants more keys.
void Trophies::explainOrRequestKeys() {
  if (canAskForChestkeys(client_)) return askFriendsForChestkey();
  const std::string_view message =
      client_.language.tr("Ключи от трофейных ларцов вы можете найти на Карте Мира.",
                          "Trophy keys can be found on the World Map.");
  client_.requests.showNoticeBox(client_.language.tr(captions::help), message);
}

// Lets the player choose a friend, in the social network's own dialog if it has one, and asks for a key.
void Trophies::askFriendsForChestkey() {
  const bool has_network_dialog = networkCapabilities(client_) & SocialNetworkCapabilities::USER_REQUEST_UI;
  if (has_network_dialog) return showKeyRequest(/*target_uid=*/{});
  const auto on_chosen = [this](const platform::SocialNetworkUser* chosen) {
    if (chosen) showKeyRequest(chosen->uid);
  };
  client_.navigator.showUserSelector(FriendFilter::players, on_chosen);
}

void Trophies::showKeyRequest(const std::optional<std::string>& target_uid) {
  platform::ISocialNetworkAPI::Uids targets;
  if (target_uid) targets.push_back(*target_uid);
  const std::string text(client_.language.tr("Вышли мне, пожалуйста, ключ от трофейного ларца.",
                                             "Please send me a trophy key to open a trophy chest."));
  const std::string& own_uid = client_.session->user_profile.uid;
  const auto on_closed = [this](bool sent) {
    if (sent) client_.track.CustomEvent(Metric::KEY_REQUEST_SENT);
  };
  client_.launcher.currentAccount()->social_api->showRequestDialog(on_closed, targets, text,
                                                                   /*id=*/"key_req", /*value=*/own_uid);
}

// Places

// Lets the player buy room for another chest.
void Trophies::purchasePlace(std::uint32_t price) {
  const auto on_result = [this](bool may_go_on, const Requests::Price& agreed_price) {
    if (may_go_on) requestPlace(agreed_price);
  };
  const BankEvents events{.purchased = Metric::PURCHASEINTENT_TROPHYSLOT_SUCCESS,
                          .skipped = Metric::PURCHASEINTENT_TROPHYSLOT_FAILED};
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_EMERALDS, on_result, events);
}

// Called when the player has agreed to the price of another place.
void Trophies::requestPlace(const Requests::Price& agreed) {
  client_.gui.sounds.Play("gui_purchase_complete");
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_bought = answer && answer->contains("hardcurrency");
    if (!is_bought) return;
    client_.requests.applyTotals(*answer);
    addPlace();
    const std::string_view message = client_.language.tr("Вы разблокировали новый слот для трофейных ларцов!",
                                                         "You've unlocked a new slot for trophy chests!");
    client_.requests.showNoticeBox(client_.language.tr(captions::success), message);
  };
  client_.requests.modalServerRequest("trophy.unlock_slot", Record::object(), agreed, on_answer);
}

// Adds the place that the player has bought, and reports it to analytics.
void Trophies::addPlace() {
  const InventoryItem& places = client_.session->user.addItem(platform::StaticConfig::WAREHOUSE_SLOT_ID, 1);
  const std::uint32_t bought_places = places.amount;
  client_.screens.get<Screen_Trophies>().reconstruct(*client_.session);
  client_.gui.sounds.Play("win");

  client_.track.CustomEvent(Metric::TROPHY_SLOT_UNLOCKED);
  static constexpr Metric::Id events_by_tier[] = {
      Metric::TROPHY_SLOT_T1_UNLOCKED, Metric::TROPHY_SLOT_T2_UNLOCKED, Metric::TROPHY_SLOT_T3_UNLOCKED,
      Metric::TROPHY_SLOT_T4_UNLOCKED, Metric::TROPHY_SLOT_T5_UNLOCKED};
  constexpr std::size_t places_per_tier = 2;
  const std::size_t tier = (bought_places - 1) / places_per_tier;
  if (tier < std::size(events_by_tier)) client_.track.CustomEvent(events_by_tier[tier]);
}

}  // namespace lobby
