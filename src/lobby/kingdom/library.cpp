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

// What the library sells, by slot on the screen and by the index in requests
enum Good : std::uint32_t { health, tome, rune, blackCard };

Library::Library(Client& client) : client_(client) {
  client.navigator.showLibrary = [this] { showLibrary(); };
}

void Library::showLibrary() {
  client_.track.CustomEvent(Metric::VISIT_LIBRARY);
  client_.track.ScreenView("library");
  Screen_Library& screen = client_.screens.get<Screen_Library>();
  explainGoods();
  handlePurchases();
  client_.frame.onClick(screen.btn_goto_deck,
                        [this] { client_.navigator.showDeck(DeckCategory::SPECIAL, /*on_close=*/{}); });
  bought_in_this_visit_ = {};  // the first tome and the first rune of each visit are explained
  const auto fill = [this, &screen] { screen.fillup(*client_.session); };
  client_.frame.showScreen(screen, {.fill = fill, .onTick = [this] { updateScrolls(); }});
}

// Each item has a button that explains it.
void Library::explainGoods() {
  Screen_Library& screen = client_.screens.get<Screen_Library>();
  const auto explain_on_click = [this, &screen](Good good, core::Text text) {
    client_.frame.onClick(screen.wg_slots[good].btn_info, [this, text] {
      client_.requests.showNoticeBox(client_.language.tr(captions::help), client_.language.tr(text));
    });
  };
  explain_on_click(
      health, {"Добавляет 1 пункт здоровья вашему персонажу. Действует всего одну дуэль или битву с боссом.",
               "Adds 1 health for your next duel or boss battle."});
  explain_on_click(
      blackCard,
      {"Произвольная золотая карта становится вашей навеки (не исчезает после использования в дуэли).",
       "A random Golden Card turns black and is never used up."});

  // The text for resources ends with the player's balance.
  const auto explain_resource_on_click = [this, &screen](Good good, const Resource& resource) {
    client_.frame.onClick(screen.wg_slots[good].btn_info, [this, &resource] {
      const core::Language& language = client_.language;
      const std::uint32_t balance = client_.session->user.total(resource.name);
      const std::string message =
          language.tr("%1\nУ вас сейчас: %2.", "%1\nYou have: %2.", {language.tr(resource.help), balance});
      client_.requests.showNoticeBox(language.tr(captions::help), message);
    });
  };
  explain_resource_on_click(tome, resourceOf(ResourceType::TOMES));
  explain_resource_on_click(rune, resourceOf(ResourceType::RUNES));
}

void Library::handlePurchases() {
  Screen_Library& screen = client_.screens.get<Screen_Library>();
  Frame& frame = client_.frame;
  frame.onClick(screen.wg_slots[health].btn_buy, [this] { buyHealth(); });
  frame.onClick(screen.wg_slots[tome].btn_buy, [this] { buyTomeOrRune(tome); });
  frame.onClick(screen.wg_slots[rune].btn_buy, [this] { buyTomeOrRune(rune); });
  frame.onClick(screen.wg_slots[blackCard].btn_buy, [this] { buyBlackCard(); });
}

// Shows the player's scrolls.
void Library::updateScrolls() {
  const std::string scrolls = core::FormatPrice(client_.session->user.scrolls());
  client_.screens.get<Screen_Library>().lbl_scrolls_amount.setText(scrolls);
}

// Buys one of the goods. `on_bought` is only called if the player has paid, with the server's answer.
void Library::callPurchase(std::uint32_t sku_idx, std::function<void(const Record&)> on_bought) {
  const auto on_answer = [this, on_bought](const RecordPtr& answer) {
    const bool is_bought = answer && answer->contains("scrolls");
    if (!is_bought) return;
    client_.gui.taps.pause();  // so that a double click doesn't buy two
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.requests.applyTotals(*answer);
    updateScrolls();
    on_bought(*answer);
  };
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
    return client_.requests.showNoticeBox(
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
  callPurchase(health, on_bought);
}

// `sku_idx` is `tome` or `rune`.
void Library::buyTomeOrRune(std::uint32_t sku_idx) {
  const auto on_bought = [this, sku_idx](const Record&) {
    const bool is_tome = sku_idx == tome;
    client_.track.CustomEvent(is_tome ? Metric::LIBRARYPURCHASE_TOME : Metric::LIBRARYPURCHASE_RUNES);
    const bool is_first = !bought_in_this_visit_[sku_idx];
    bought_in_this_visit_[sku_idx] = true;
    if (!is_first) return;  // the player knows the explanation already
    const Resource& resource = resourceOf(is_tome ? ResourceType::TOMES : ResourceType::RUNES);
    showCollectedResources(client_, client_.language.tr(resource.help), resource.name, /*gain=*/1);
  };
  callPurchase(sku_idx, on_bought);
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
  callPurchase(blackCard, on_bought);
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
  client_.requests.showNoticeBox(client_.language.tr(captions::attention), announcement, show_card);
}

}  // namespace lobby
