#include "lobby/kingdom/library.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_library.h"

namespace lobby {

using platform::Metric;
using runtime::Record, runtime::RecordPtr;

Library::Library(Client& client) : client_(client) {
  client.navigator.showLibrary = [this] { showLibrary(); };
}

void Library::showLibrary() {
  client_.track.CustomEvent(Metric::VISIT_LIBRARY);
  client_.track.ScreenView("library");
  Screen_Library& screen = client_.screens.get<Screen_Library>();
  for (const Good good : goods) {
    const Screen_Library::Slot& slot = screen.wg_slots[static_cast<std::size_t>(good)];
    client_.frame.onClick(slot.btn_buy, [this, good] { buy(good); });
    client_.frame.onClick(slot.btn_info, [this, good] {
      client_.messages.showNoticeBox(client_.language.tr(captions::help), explanationOf(good));
    });
  }
  client_.frame.onClick(screen.btn_goto_deck,
                        [this] { client_.navigator.showDeck(DeckCategory::SPECIAL, /*on_close=*/{}); });
  explained_resources_.clear();
  const auto fill = [this, &screen] { screen.fillup(*client_.session); };
  client_.frame.showScreen(screen, {.fill = fill, .onTick = [this] { updateScrolls(); }});
}

std::string Library::explanationOf(Good good) const {
  const core::Language& language = client_.language;
  switch (good) {
    case Good::health:
      return std::string(language.tr(
          "Добавляет 1 пункт здоровья вашему персонажу. Действует всего одну дуэль или битву с боссом.",
          "Adds 1 health for your next duel or boss battle."));
    case Good::tome:
      return explanationWithBalance(ResourceType::TOMES);
    case Good::rune:
      return explanationWithBalance(ResourceType::RUNES);
    case Good::black_card:
      return std::string(language.tr(
          "Произвольная золотая карта становится вашей навеки (не исчезает после использования в дуэли).",
          "A random Golden Card turns black and is never used up."));
  }
  return "";
}

std::string Library::explanationWithBalance(std::string_view resource) const {
  const core::Language& language = client_.language;
  const std::uint32_t balance = client_.session->user.total(resource);
  const core::Text& help = resourceOf(resource).help;
  return language.tr("%1\nУ вас сейчас: %2.", "%1\nYou have: %2.", {language.tr(help), balance});
}

void Library::buy(Good good) {
  switch (good) {
    case Good::health:
      return buyHealth();
    case Good::tome:
      return buyResource(good, ResourceType::TOMES, Metric::LIBRARYPURCHASE_TOME);
    case Good::rune:
      return buyResource(good, ResourceType::RUNES, Metric::LIBRARYPURCHASE_RUNES);
    case Good::black_card:
      return buyBlackCard();
  }
}

// Shows the player's scrolls.
void Library::updateScrolls() {
  const std::string scrolls = core::FormatPrice(client_.session->user.scrolls());
  client_.screens.get<Screen_Library>().lbl_scrolls_amount.setText(scrolls);
}

// Buys one of the goods. `on_bought` is only called if the player has paid, with the server's answer.
void Library::callPurchase(Good good, std::function<void(const Record&)> on_bought) {
  const auto on_answer = [this, on_bought](const RecordPtr& answer) {
    const bool is_bought = answer && answer->contains("scrolls");
    if (!is_bought) return;
    client_.gui.taps.pause();  // so that a double click doesn't buy two
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.requests.applyTotals(*answer);
    updateScrolls();
    on_bought(*answer);
  };
  const auto sku_idx = static_cast<std::uint32_t>(good);
  const auto on_result = [this, sku_idx, on_answer](bool may_go_on, const Requests::Price& agreed_price) {
    if (!may_go_on) return;
    client_.requests.modalServerRequest("library.use", {{"sku_idx", sku_idx}}, agreed_price, on_answer);
  };
  // For this building, the table contains the price of each good instead of values by level.
  const std::int32_t price = client_.session->server_vars.buildingValue(BuildingType::LIBRARY, sku_idx);
  client_.purchases.showPurchaseConfirmation(static_cast<std::uint32_t>(price),
                                             CurrencyType::CURRENCY_SCROLLS, on_result);
}

void Library::buyHealth() {
  if (client_.session->user.hasBonusHP()) {
    return client_.messages.showNoticeBox(
        client_.language.tr(captions::attention),
        client_.language.tr(
            "Бонус здоровья у вас уже есть. После боя можно взять новый.",
            "You have the health bonus already. It lasts for one duel, then you can get a new one."));
  }

  const auto on_bought = [this](const Record&) {
    client_.session->user.setBonusHP();
    client_.track.CustomEvent(Metric::LIBRARYPURCHASE_HP);
    const std::string_view text =
        client_.language.tr("В следующей дуэли или битве с боссом у вас будет на 1 здоровье больше!",
                            "In the next duel or boss battle you'll have an advantage of 1 health!");
    showCollectedResources(client_, text, ResourceType::HEARTS, /*gain=*/1);
  };
  callPurchase(Good::health, on_bought);
}

// Buys a tome or a rune. The first of each kind in a visit is explained.
void Library::buyResource(Good good, std::string_view resource, Metric::Id event) {
  const auto on_bought = [this, resource, event](const Record&) {
    client_.track.CustomEvent(event);
    const bool is_explained = explained_resources_.contains(resource);
    if (is_explained) return;
    explained_resources_.insert(resource);
    showCollectedResources(client_, client_.language.tr(resourceOf(resource).help), resource, /*gain=*/1);
  };
  callPurchase(good, on_bought);
}

// Buys a golden card that has turned black, which is never used up. The server chooses the card.
void Library::buyBlackCard() {
  const auto on_bought = [this](const Record& answer) {
    const std::string id = runtime::toText(runtime::member(answer, "card_id"));
    const auto* card = client_.items.find<InventorySpecialCardSKU>(id);
    ASSERT(card, id.c_str());
    client_.session->user.putInventorySpecialCard(*card, /*is_black=*/true);
    client_.track.CustomEvent(Metric::LIBRARYPURCHASE_BLACKCARD);
    const std::uint32_t scrolls = runtime::toUnsigned(runtime::member(answer, "scrolls_gain"));
    showBlackCard(id, /*scrolls_for_copies=*/scrolls);
  };
  callPurchase(Good::black_card, on_bought);
}

// Announces the card, shows it, and then the scrolls that the player has got for superfluous copies of it.
void Library::showBlackCard(const std::string& id, std::uint32_t scrolls_for_copies) {
  // The last step is defined first, since each step gets the next one as its callback.
  const auto show_scrolls = [this, scrolls_for_copies] { showScrollsForCopies(client_, scrolls_for_copies); };
  const auto show_card = [this, id, show_scrolls] {
    client_.gui.sounds.Play("prize_mystery");
    // `completion` drops the callback if the player has logged in again meanwhile.
    client_.navigator.showCardInfo({.sku = client_.items.find(id),
                                    .item = client_.session->user.inventoryCard(id),
                                    .on_close = client_.completion(show_scrolls)});
  };
  const std::string_view announcement =
      client_.language.tr("Сейчас будет выбрана 1 случайная золотая карта, которая превратится в Черную!",
                          "Now 1 random golden card will be chosen and turn black!");
  client_.messages.showNoticeBox(client_.language.tr(captions::attention), announcement, show_card);
}

}  // namespace lobby
