#include "lobby/cards/card_kind_texts.h"

#include <cstdint>
#include <map>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_sku.h"

namespace lobby {

// Returns the texts for fused cards of this CardSubtierType.
static std::optional<CardKindTexts> textsOfFusedCards(std::uint32_t subtier) {
  static const std::map<std::uint32_t, CardKindTexts> texts_by_subtier = {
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
        {"Карту Фракции можно собрать из осколков, купленных в Военторгах кланов, кроме кланов "
         "противоположной стихии. Текущий прогресс указан красными цифрами.",
         "Faction Card shards are sold in the shops of clans, except clans of the opposed element. Your "
         "progress is shown in red."}}},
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

std::optional<CardKindTexts> CardKindTexts::of(const InventoryCardSKU& card) {
  if (card.fused) return textsOfFusedCards(card.subtier);
  switch (card.category()) {
    case CardCategoryType::UNIT:
      return CardKindTexts{
          {"КАРТА БОЙЦА", "UNIT CARD"},
          {"Эта Карта Бойца станет доступной сразу же, когда вы перейдете в эту лигу!",
           "This Unit Card will become available immediately when you move to this league."}};
    case CardCategoryType::SPELL:
      return CardKindTexts{
          {"КАРТА ЗАКЛЯТИЯ", "SPELL CARD"},
          {"Эта Карта Заклятия станет доступной сразу же, когда вы перейдете в эту лигу!",
           "This Spell Card will become available immediately when you move to this league."}};
    case CardCategoryType::WEAPON:
      return CardKindTexts{
          {"КАРТА ОРУЖИЯ", "WEAPON CARD"},
          {"Эта Карта Оружия станет доступной сразу же, когда вы перейдете в эту лигу!",
           "This Weapon Card will become available immediately when you move to this league."}};
  }

  // Golden cards, and black ones, which players get in the same way
  return CardKindTexts{
      {"ЗОЛОТАЯ КАРТА", "GOLDEN CARD"},
      {"Самый простой способ получить подобную карту — открыть Бустер из магазина. Также эти карты выпадают "
       "на Карте Мира.",
       "The easiest way to get a card like this is to open a Booster. Also, these cards appear in the "
       "trophy chests on the World Map."}};
}

}  // namespace lobby
