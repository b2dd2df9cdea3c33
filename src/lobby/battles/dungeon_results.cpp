#include "lobby/battles/dungeon_results.h"

#include <nlohmann/json.hpp>

#include "lobby/battles/dungeon_entry.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

// `boss` is the name of the boss whom the player has met, or "".
static std::string describeRun(const core::Language& language, const std::string& boss, bool is_boss_defeated,
                               bool has_chest) {
  const bool is_boss_met = !boss.empty();
  if (is_boss_met && is_boss_defeated) {
    return language.tr("Ура! Вы достигли Босса «%1» и, сразив его в кровавой битве, получаете награду:",
                       "Wow! You've reached the Boss '%1' and, having slain him in a bloody battle, you "
                       "receive a reward:",
                       {boss});
  }
  if (is_boss_met) {
    return language.tr("Босс %1 оказался сильнее. В следующий раз вы его одолеете!",
                       "%1 was stronger. Next time you'll beat him!", {boss});
  }
  if (has_chest) return std::string(language.tr("Этот сундук — ваш трофей!", "This chest is your trophy!"));
  return std::string(
      language.tr("Славное вышло приключение! Может быть, в следующий раз вам встретится Босс!",
                  "What a glorious adventure! Maybe you'll meet a Boss next time!"));
}

void DungeonResults::show(const DungeonEntry& entry, BossFight boss_fight, const Record& answer) {
  client_.requests.applyTotals(answer);
  const bool is_boss_met = boss_fight != BossFight::none;
  const bool is_boss_defeated = boss_fight == BossFight::won;
  std::string boss;  // stays empty if the player hasn't met one
  const InventorySKU* boss_card = client_.items.find(entry.target_recipe);  // bosses guard their own recipes
  if (boss_card && is_boss_met) {
    if (is_boss_defeated) client_.track.CustomEvent(Metric::DUNGEON_BOSS_KILLED);
    boss = runtime::capitalized(boss_card->name);
  }

  const Loot loot = takeLoot(answer);
  const bool has_chest = !loot.chest.empty();
  const bool has_recipe = !loot.recipe.empty();
  const std::uint32_t coins_for_monsters = toUnsigned(member(answer, "mobs_reward"));
  const std::string text = describeRun(client_.language, boss, is_boss_defeated, has_chest);
  Dialog_DungeonResult& dialog = client_.dialogs.get<Dialog_DungeonResult>();
  dialog.fillup(has_chest, has_recipe, coins_for_monsters, text, /*chest_from_boss=*/entry.hasBoss());
  client_.gui.sounds.Play("prize_mystery");
  open(dialog, loot);
}

// Shows the filled dialog. One of its buttons opens the loot.
void DungeonResults::open(Dialog_DungeonResult& dialog, const Loot& loot) {
  const auto close = [this, &dialog] {
    if (isTapTooEarly()) return;
    client_.frame.closeModalDialog(dialog);
  };
  const auto close_and_open_loot = [this, &dialog, loot] {
    if (isTapTooEarly()) return;
    client_.gui.sounds.Play("chest_opening");
    client_.frame.closeModalDialog(dialog, [this, loot] { openLoot(loot); });
  };
  client_.frame.onClick(dialog.btn_close, close);
  client_.frame.onClick(dialog.btn_get_loot, close_and_open_loot);
  const auto remember_time = [this] { shown_at_ = client_.application.clock->milliseconds(); };
  client_.frame.showModalDialog(dialog, {.onOpen = remember_time});
}

// Early taps were meant for the battle's last box, and would close the results unread.
bool DungeonResults::isTapTooEarly() const {
  constexpr double delay = 500;  // milliseconds
  return client_.application.clock->milliseconds() < shown_at_ + delay;
}

// The loot

// Adds the loot to the player's record.
DungeonResults::Loot DungeonResults::takeLoot(const Record& answer) {
  Loot loot;
  loot.recipe = toText(member(answer, "recipe_reward"));
  loot.chest = toText(member(answer, "chest_reward_type"));
  loot.chest_amount = toUnsigned(member(answer, "chest_reward_amount"));
  if (!loot.recipe.empty()) {
    client_.session->user.appendFuse2Recipe(loot.recipe);
    client_.track.CustomEvent(Metric::DUNGEON_RECIPE_RECEIVED);
  }
  if (!loot.chest.empty()) client_.track.CustomEvent(Metric::DUNGEON_CHEST_RECEIVED);
  if (loot.chest == ResourceType::SPECIALCARDS) {  // the player gets these even without opening the chest
    const std::string ids = toText(member(answer, "chest_reward_extra"));  // separated by semicolons
    loot.special_cards = takeSpecialCards(ids);
  }
  return loot;
}

// Gives these golden cards to the player. Ids of unknown cards are skipped.
DungeonResults::SpecialCards DungeonResults::takeSpecialCards(const std::string& ids) {
  SpecialCards cards;
  for (const std::string& id : runtime::split(ids, ";")) {
    const auto* card = client_.items.find<InventorySpecialCardSKU>(id);
    if (!card) continue;
    client_.session->user.putInventorySpecialCard(*card);
    cards.push_back(card);
  }
  return cards;
}

// Shows what the player has won. A recipe is shown instead of the chest's content, which the player has
// received all the same.
void DungeonResults::openLoot(const Loot& loot) {
  const bool has_recipe = !loot.recipe.empty();
  if (has_recipe) {
    offerRecipe(loot.recipe);
  } else {
    openChest(loot);
  }
}

// Shows what was in the chest.
void DungeonResults::openChest(const Loot& loot) {
  core::Text text{"Сундук распахнулся и обнажил свои сокровища!",
                  "The chest burst open and revealed its treasures!"};
  if (loot.chest == ResourceType::SPECIALCARDS) {
    text = {"На дне сундука вы увидели что-то блестящее:",
            "At the bottom of the chest you saw something glittering:"};
  } else if (loot.chest == ResourceType::SCROLLS) {
    text = {"Сундук распахнулся и обнажил свои сокровища! Свитки улучшают оружие и заклятия.",
            "The chest burst open and revealed its treasures! Scrolls upgrade weapons and spells."};
  }
  client_.gui.sounds.Play("prize_mystery");
  const auto show_special_cards = [this, cards = loot.special_cards] { showCards(cards); };
  showCollectedResources(client_, client_.language.tr(text), loot.chest, loot.chest_amount,
                         show_special_cards);
}

// Shows golden cards one after another.
void DungeonResults::showCards(SpecialCards cards) {
  if (cards.empty()) return;
  const InventorySpecialCardSKU* card = cards.back();
  cards.pop_back();
  const auto show_others = [this, cards] { showCards(cards); };
  client_.navigator.showCardInfo({.sku = card,
                                  .item = client_.session->user.inventoryCard(card->id),
                                  .on_close = client_.completion(show_others),
                                  .close_instantly = true,
                                  .disable_dissipation = true});
}

// Asks whether to open the new recipe. The player owns it already.
void DungeonResults::offerRecipe(const std::string& id) {
  client_.gui.sounds.Play("gong");
  const auto on_answer = [this, id](bool yes) {
    if (!yes) return;
    client_.gui.sounds.Play("prize_mystery");
    const InventorySKU* card = client_.items.find(id);
    if (card) client_.navigator.showRecipe(*card, /*on_card_fused=*/{});
  };
  const std::string_view question = client_.language.tr(
      "Поздравляем, вы получаете редкий рецепт карты Слияния второго порядка! Хотите открыть его?",
      "Congratulations, you get a rare second-order Fusion Card recipe! Do you want to open it?");
  client_.messages.showConfirmationBox(client_.language.tr("НОВЫЙ РЕЦЕПТ", "NEW RECIPE"), question,
                                       on_answer);
}

}  // namespace lobby
