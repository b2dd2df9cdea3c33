#include "lobby/cards/card_info.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/cards/card_upgrade.h"
#include "lobby/cards/skill_unlock.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/rewards.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toUnsigned;

// The name of a kind of card, and how to obtain one
struct KindTexts {
  core::Text title, how_to_obtain;
};

// Returns the texts for fused cards of this CardSubtierType; not set if there are none.
static std::optional<KindTexts> textsOfFusedCards(std::uint32_t subtier) {
  static const std::map<std::uint32_t, KindTexts> texts_by_subtier = {
      {CardSubtierType::SUBTIER_BOSS,
       {{"КАРТА БОССА", "BOSS CARD"},
        {"Эту загадочную карту вы получите, собрав все ее осколки на Карте Мира в качестве трофеев за "
         "боссов. Текущий прогресс указан красными цифрами.",
         "This mysterious card can be collected only on the World Map, from shards of defeated bosses. Your "
         "progress is shown in red."}}},
      {CardSubtierType::SUBTIER_PORTAL,
       {{"КАРТА ПОРТАЛА", "PORTAL CARD"},
        {"Карту Портала можно собрать из наградных осколков за прохождение Темного Портала. Текущий "
         "прогресс указан красными цифрами.",
         "Portal Card shards are earned in the Dark Portal. Your progress is shown in red."}}},
      {CardSubtierType::SUBTIER_FACTION,
       {{"КАРТА ФРАКЦИИ", "FACTION CARD"},
        {"Карту Фракции можно собрать из осколков, купленных в Военторге вашего клана. Текущий прогресс "
         "указан красными цифрами.",
         "Faction Card shards are sold in your clan's shop. Your progress is shown in red."}}},
      {CardSubtierType::SUBTIER_LOYALTY,
       {{"К. ЛОЯЛЬНОСТИ", "LOYALTY CARD"},
        {"Осколки Карты Лояльности дают за ежедневный вход. Текущий прогресс указан красными цифрами.",
         "Loyalty Card shards are earned with the daily bonus. Your progress is shown in red."}}},
      {CardSubtierType::SUBTIER_EVENT,
       {{"КАРТА СОБЫТИЙ", "EVENT CARD"},
        {"Осколки этих карт выигрывают в событиях недели. Текущий прогресс указан красными цифрами.",
         "Event cards can be obtained by completing various events that occur periodically in the game. "
         "Your progress is shown in red."}}},
      {CardSubtierType::SUBTIER_FUSE1,
       {{"КАРТА СЛИЯНИЯ #1", "FUSION CARD #1"},
        {"Карту Слияния первого порядка делает Алхимик нужного уровня.",
         "A first-order Fusion Card can be obtained from a recipe, with an Alchemist of the right level."}}},
      {CardSubtierType::SUBTIER_FUSE2,
       {{"КАРТА СЛИЯНИЯ #2", "FUSION CARD #2"},
        {"Рецепт Карты Слияния второго порядка хранит Босс Каземата. Он появляется не при каждом заходе.",
         "A second-order Fusion Card can be produced from a recipe found in the Dungeon by killing its "
         "boss. Note that the Boss does not appear every time you enter."}}}};
  const auto texts = texts_by_subtier.find(subtier);
  if (texts == texts_by_subtier.end()) return std::nullopt;
  return texts->second;
}

// Returns the texts for this kind of card. `item` is a card of the kind, or null. It is only needed to tell
// black cards from golden ones.
static std::optional<KindTexts> textsOf(const InventoryCardSKU& sku, const InventoryCard* item = nullptr) {
  if (sku.fused) return textsOfFusedCards(sku.subtier);
  switch (sku.category()) {
    case CardCategoryType::UNIT:
      return KindTexts{{"КАРТА БОЙЦА", "UNIT CARD"},
                       {"Эта Карта Бойца станет доступной сразу же, когда вы перейдете в эту лигу!",
                        "This Unit Card will become available immediately when you move to this league."}};
    case CardCategoryType::SPELL:
      return KindTexts{{"КАРТА ЗАКЛЯТИЯ", "SPELL CARD"},
                       {"Эта Карта Заклятия станет доступной сразу же, когда вы перейдете в эту лигу!",
                        "This Spell Card will become available immediately when you move to this league."}};
    case CardCategoryType::WEAPON:
      return KindTexts{{"КАРТА ОРУЖИЯ", "WEAPON CARD"},
                       {"Эта Карта Оружия станет доступной сразу же, когда вы перейдете в эту лигу!",
                        "This Weapon Card will become available immediately when you move to this league."}};
  }

  core::Text title("ЗОЛОТАЯ КАРТА", "GOLDEN CARD");
  const auto* special_card = dynamic_cast<const InventorySpecialCard*>(item);
  if (special_card && special_card->black) title = {"ЧЕРНАЯ КАРТА", "BLACK CARD"};
  return KindTexts{
      title,
      {"Самый простой способ получить подобную карту — открыть Бустер из магазина. Также эти карты выпадают "
       "на Карте Мира.",
       "The easiest way to get a card like this is to open a Booster. Also, these cards appear in the "
       "trophy chests on the World Map."}};
}

CardInfo::CardInfo(Client& client) : client_(client) {
  client.navigator.showCardInfo = [this](const Navigator::CardInfo& card) { showCardInfo(card); };
}

// Opens the dialog that describes a card, with buttons for what the player can do with it.
void CardInfo::showCardInfo(const Navigator::CardInfo& card) {
  const auto* sku = dynamic_cast<const InventoryCardSKU*>(card.sku);
  ASSERT(sku, card.sku ? card.sku->id.c_str() : "no card");
  on_close_ = card.on_close;
  Dialog_CardInfo& dialog = client_.dialogs.get<Dialog_CardInfo>();
  const Frame::Transition transition = card.close_instantly ? Frame::instantly : Frame::animated;
  client_.frame.onClick(dialog.btn_close, [this, &dialog, transition] {
    client_.frame.closeModalDialog(dialog, takeCloseCallback(), transition);
  });
  handleClicks(*sku);
  fillup(card);  // filled now, because the item may be destroyed before the dialog opens

  // The player's own card may change while the dialog is open, so it is looked up again each time.
  std::function<void()> refill_own_card;  // empty for other cards, which don't change
  const InventoryCard* own_card = client_.session->user.inventoryCard(sku->id);
  const bool is_own_card = card.item && card.item == own_card;
  if (is_own_card) {
    refill_own_card = [this, shown = card]() mutable {
      shown.item = client_.session->user.inventoryCard(shown.sku->id);
      fillup(shown);
    };
  }
  // Lessons wait for this announcement.
  const auto announce = [this, &dialog] { client_.frame.announce("a card is shown", dialog.btn_upgrade); };
  client_.frame.showModalDialog(dialog, {.fill = refill_own_card, .onOpen = announce});
}

// Sets what the dialog's buttons do with this card.
void CardInfo::handleClicks(const InventoryCardSKU& sku) {
  Dialog_CardInfo& dialog = client_.dialogs.get<Dialog_CardInfo>();
  Frame& frame = client_.frame;
  frame.onClick(dialog.btn_obtain_info, [this, &sku] { explainHowToObtain(sku); });
  frame.onClick(dialog.btn_info, [this] { explainDissipation(); });
  frame.onClick(dialog.btn_dissipate, [this, &sku] { dissipate(sku, /*all=*/false); });
  frame.onClick(dialog.btn_dissipate_all, [this, &sku] { dissipate(sku, /*all=*/true); });
  frame.onClick(dialog.btn_increase_limit, [this, &sku] { raiseLimit(sku); });

  // The caller of this dialog continues when the upgrade's screen closes, for instance with its next card.
  const auto upgrade_card = [this, &sku] { showCardUpgrade(client_, sku.id, takeCloseCallback()); };
  const auto unlock_skill = [this, &sku] { showUnitSkillUpgrade(client_, sku.id, takeCloseCallback()); };
  frame.closeOnClick(dialog.btn_upgrade, dialog, upgrade_card);
  frame.closeOnClick(dialog.btn_unlock_skill, dialog, unlock_skill);
  frame.closeOnClick(dialog.btn_altar, dialog, [this, &sku] { goToAltar(sku); });
}

// Only called for cards that have such texts; for others, the button is hidden.
void CardInfo::explainHowToObtain(const InventoryCardSKU& sku) {
  const core::Text how_to_obtain = textsOf(sku)->how_to_obtain;
  client_.requests.showNoticeBox(client_.language.tr("КАК ПОЛУЧИТЬ?", "HOW TO OBTAIN?"),
                                 client_.language.tr(how_to_obtain));
}

// Explains the exchange of golden cards for scrolls.
void CardInfo::explainDissipation() {
  const std::string_view text = client_.language.tr(
      "Распыляя одну золотую карту либо всю стопку, вы получаете свитки, которые можно использовать "
      "для апгрейда карт заклятий и оружия в здании Арсенала.",
      "By disenchanting one golden card or the whole stack you receive ancient scrolls, which are "
      "used to upgrade weapon and spell cards in the Arsenal building.");
  client_.requests.showNoticeBox(client_.language.tr(captions::help), text);
}

// Called when the player leaves this dialog for the clan's altar.
void CardInfo::goToAltar(const InventoryCardSKU& sku) {
  takeCloseCallback().cancel();  // the view that has opened the dialog doesn't continue
  const auto* card = dynamic_cast<const InventoryUnitCard*>(client_.session->user.inventoryCard(sku.id));
  if (card) client_.navigator.showClanAltar(*card, /*on_close=*/{});
}

// Fills the dialog with a card, or with a kind of card.
void CardInfo::fillup(const Navigator::CardInfo& card) {
  const auto& sku = dynamic_cast<const InventoryCardSKU&>(*card.sku);
  // The player's own card or, for instance, a prize. Null if only a kind of card is described.
  const auto* item = dynamic_cast<const InventoryCard*>(card.item);
  const std::optional<KindTexts> texts = textsOf(sku, item);
  std::optional<core::Text> title;
  if (texts) title = texts->title;
  // Players can buy that a deck may contain more copies of a card, but only if they own the card.
  const bool owns_such_card = client_.session->user.inventoryCard(sku.id) != nullptr;
  const std::uint32_t raise_limit_price = owns_such_card ? raiseLimitPrice(sku) : 0;

  Dialog_CardInfo& dialog = client_.dialogs.get<Dialog_CardInfo>();
  dialog.fillup(client_.icons, *client_.session,
                {.title = title,
                 .sku = sku,
                 .item = item,
                 .raise_limit_price = raise_limit_price,
                 .disable_dissipation = card.disable_dissipation,
                 .disable_upgrade = card.disable_upgrade,
                 .enable_obtain_info = texts && !item});
}

void CardInfo::refill(const InventoryCardSKU& sku) {
  const InventoryCard* own_card = client_.session->user.inventoryCard(sku.id);  // null after its last copy
  fillup({.sku = &sku, .item = own_card});
}

// Asks the server for scrolls in exchange for golden cards.
void CardInfo::dissipate(const InventoryCardSKU& sku, bool all) {
  client_.gui.sounds.Play("prize_mystery");
  // `sku` belongs to the table of all items, so it still exists when the server answers.
  const auto on_answer = [this, &sku](const runtime::RecordPtr& answer) {
    const auto expected_fields = {"scrolls", "cards_dissipated", "scrolls_gain"};
    if (succeeded(client_, "card.dissipate", answer, expected_fields)) onDissipated(sku, *answer);
  };
  client_.requests.modalServerRequest("card.dissipate", {{"card_id", sku.id}, {"all", all}}, on_answer);
}

// Removes the cards from the player's record, and shows the scrolls.
void CardInfo::onDissipated(const InventoryCardSKU& sku, const Record& answer) {
  User& user = client_.session->user;
  client_.requests.applyTotals(answer);
  const std::uint32_t copies = toUnsigned(member(answer, "cards_dissipated"));
  client_.track.CustomEvent(Metric::SPECIALCARDS_DISSIPATED, static_cast<std::int32_t>(copies));
  for (std::uint32_t i = 0; i < copies; ++i) {
    if (!user.inventoryCard(sku.id)) break;
    user.decreaseCardAmount(sku.id);  // removes the card with its last copy
  }
  refill(sku);

  const core::Language& language = client_.language;
  const std::string cards = language.trCount(static_cast<std::int32_t>(copies), {"карту", "карты", "карт"},
                                             {"card", "cards", "cards"});  // such as "5 cards"
  const std::string text =
      language.tr("Вы распылили %1 и получили свитки, которые можно использовать в Библиотеке:",
                  "You've disenchanted %1 and received ancient scrolls, which can be used in the "
                  "Library building.",
                  {cards});
  const std::uint32_t scrolls = toUnsigned(member(answer, "scrolls_gain"));
  showCollectedResources(client_, text, ResourceType::SCROLLS, scrolls);
}

// Raises by one how many copies of the card a deck may contain. This costs runes.
void CardInfo::raiseLimit(const InventoryCardSKU& sku) {
  const std::uint32_t price = raiseLimitPrice(sku);
  const std::uint32_t owned_runes = client_.session->user.runes();
  if (price > owned_runes) return offerRunes(/*missing=*/price - owned_runes);

  const auto on_answer = [this, &sku, price](const runtime::RecordPtr& answer) {
    if (!succeeded(client_, "card.increase_limit", answer, {"limit_bonus", "runes"})) return;
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.requests.applyTotals(*answer);
    InventoryCard* card = client_.session->user.inventoryCard(sku.id);
    if (card && answer->contains("limit_bonus")) {
      card->limit_bonus = toUnsigned(member(*answer, "limit_bonus"));
    }
    client_.track.Purchase("card_limit", "runes", price);
    refill(sku);
    client_.track.CustomEvent(Metric::CARDLIMIT_INCREASED);
  };
  client_.requests.modalServerRequest("card.increase_limit", {{"card_id", sku.id}, {"runes", price}},
                                      {{ResourceType::RUNES, price}}, on_answer);
}

// Explains that runes are missing, and offers to get them in the library, if it is open.
void CardInfo::offerRunes(std::uint32_t missing) {
  const core::Language& language = client_.language;
  const std::string_view title = language.tr("РУНЫ", "RUNES");
  const std::string missing_runes = resourceOf(ResourceType::RUNES).count(language, missing);  // "5 runes"
  const InventoryBuilding* library = client_.session->user.inventoryBuilding(BuildingType::LIBRARY);
  const bool is_library_open = library && !library->upgrading();
  if (!is_library_open) {
    const std::string text = language.tr(
        "Вам не хватает %1 для поднятия лимита карты. Необходимо работающее здание "
        "Библиотеки для обмена свитков на руны.",
        "You are %1 short. You need a working Library to get them for scrolls.", {missing_runes});
    client_.requests.showNoticeBox(title, text);
    return;
  }

  const auto show_library = [this] {
    on_close_.cancel();  // the view that has shown the card doesn't continue, since the library opens
    client_.navigator.showLibrary();
  };
  const auto on_answer = [this, show_library](bool yes) {
    if (yes) client_.frame.closeModalDialog(client_.dialogs.get<Dialog_CardInfo>(), show_library);
  };
  const std::string question = language.tr(
      "Вам не хватает %1 для поднятия лимита карты. Хотите перейти в Библиотеку, чтобы "
      "получить руны?",
      "You are %1 short. You can get them for scrolls in the Library.\nDo you want to go there?",
      {missing_runes});
  client_.requests.showConfirmationBox(title, question, on_answer);
}

}  // namespace lobby
