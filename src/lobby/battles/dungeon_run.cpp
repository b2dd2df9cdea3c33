#include "lobby/battles/dungeon_run.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

// The run

static constexpr char hero_deck[] =
    "c_red_knight_hero:1;c_blue_mage_hero:1;c_green_ranger_hero:1;c_yellow_assassin_hero:1";
// Monsters and bosses have the pictures of these units.
static constexpr char monster_deck[] =
    "c_red_dwarf:1;c_blue_naga:1;c_green_golem:1;c_yellow_revenant:1;c_red_goblin:1;c_blue_sprite:1;"
    "c_green_druid:1;c_yellow_posessed:1;c_red_pirate:1;c_blue_titan:1;c_green_kentaur:1;c_yellow_lich:1;"
    "c_red_duelist:1;c_blue_valkyrie:1;c_green_lizard:1;c_yellow_mummy:1;c_red_cerberus:1;c_blue_unicorn:1;"
    "c_green_cobra:1;c_yellow_skeleton:1;c_red_pyroman:1;c_blue_captain:1;c_green_fetish:1;"
    "c_yellow_faceless:1;c_red_ifrit:1;c_blue_spymaster:1;c_green_berserk:1;c_yellow_succubus:1;"
    "c_red_blacksmith:1;c_blue_poseidon:1;c_green_sentinel:1;c_yellow_viking:1;c_red_phoenix:1;"
    "c_blue_angel:1;c_green_kong:1;c_yellow_queen:1";

DungeonEntry::DungeonEntry(const Record& answer)
    : boss_encounter_room(toInteger(member(answer, "boss_encounter_room"))),
      chest_encounter_room(toInteger(member(answer, "chest_encounter_room"))),
      boss_reward(toText(member(answer, "boss_reward"))),
      target_recipe(toText(member(answer, "target_recipe"))),
      difficulty(toNumber(member(answer, "difficulty"))) {}

// The power of the player's units by element, without cards above the player's league
static std::array<std::uint32_t, CardElementType::MAX_ELEMENTS> elementalPower(const GameSession& session) {
  const std::uint32_t highest_tier = session.user.league() + 1;  // leagues count from 0, tiers from 1
  std::array<std::uint32_t, CardElementType::MAX_ELEMENTS> power{};
  for (const std::string& id : session.items.unit_cards) {
    const auto* kind = session.items.find<InventoryUnitCardSKU>(id);
    const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
    const bool isUsable = card && kind->tier <= highest_tier;
    if (isUsable) power[kind->element_type] += card->cornersPower();
  }
  return power;
}

// The element of the player's clan, then those of the heroes that were bought
static std::vector<std::string> heroesOf(const GameSession& session) {
  const Clan* clan = session.user_clan();
  ASSERT(clan, "only for members of a clan");
  std::vector<std::string> elements{std::string(CardElementType::names.at(clan->faction).en)};
  for (const char* element : {"air", "earth", "fire", "water"}) {
    if (session.user.inventoryGenericItem(std::string("dhero_") + element))
      runtime::addOnce(elements, element);
  }
  return elements;
}

BattleData dungeonRun(const GameSession& session, const DungeonEntry& entry) {
  const auto power = elementalPower(session);
  Record configuration = {{"boss_encounter_room", entry.boss_encounter_room},
                          {"chest_encounter_room", entry.chest_encounter_room},
                          {"boss_reward", entry.boss_reward},
                          {"difficulty", entry.difficulty},
                          {"hp", std::accumulate(power.begin(), power.end(), 0u)},
                          {"heroes", heroesOf(session)}};
  for (std::size_t i = 0; i < power.size(); ++i) {
    configuration[std::string(CardElementType::names[i].en) + "_power"] = power[i];
  }
  const std::string& boss_card = entry.target_recipe;  // he guards the recipe of his own card
  if (entry.hasBoss()) configuration["boss"] = boss_card;

  BattleData data = battleAgainstComputer(BattleKind::DUNGEON, session);
  data.dungeon_config = runtime::share(std::move(configuration));
  auto& [player, enemy] = data.players;
  player.deck = hero_deck;
  enemy.id = "enemy";
  enemy.deck = monster_deck;
  return data;
}

// Entering

// State of the last run, stored on the device. If the game is closed during a run, the player may enter once
// more for free. RUN_LOSS_SHOWN: it was interrupted, and the player knows about the free entry.
enum LastRun { RUN_FINISHED, RUN_UNFINISHED, RUN_LOSS_SHOWN };

DungeonRuns::DungeonRuns(Client& client)
    : client_(client), frames_(client.loop.enterFrame.add([this] { announceFreeEntryIfDue(); })) {
  client.navigator.enterDungeon = [this] { enterDungeon(); };
}

// After an interrupted run, notifies the player of the free entry as soon as the server grants it.
void DungeonRuns::announceFreeEntryIfDue() {
  if (client_.preloader || !client_.session->login->dungeon_is_free) return;  // loading, or nothing is free
  if (client_.options.dungeon_run != RUN_UNFINISHED) return;
  if (!client_.frame.isIdle() || client_.frame.tutorialRuns()) return;
  client_.options.dungeon_run = RUN_LOSS_SHOWN;
  const core::Language& language = client_.language;
  client_.requests.showNoticeBox(
      language.tr("КАЗЕМАТ", "DUNGEON"),
      language.tr("Ваш поход в Каземат прервался. Его можно начать заново бесплатно.",
                  "Your run in the dungeon was cut off. You can begin it again for free."));
}

void DungeonRuns::enterDungeon() {
  const core::Language& language = client_.language;
  if (!client_.session->user_clan()) {
    return client_.requests.showNoticeBox(
        language.tr("ПОМОЩЬ", "TIP"),
        language.tr(
            "Для входа в Каземат нужно состоять в клане.\nВы получите героя в соответствии со стихией "
            "вашего клана.",
            "To enter the Dungeon you must be in a clan.\nYou will receive a hero in accordance with the "
            "elemental affinity of your clan."));
  }
  const Requests::Price nothing;
  if (client_.session->login->dungeon_is_free) return buyEntry(nothing);
  client_.purchases.showPurchaseConfirmation(client_.session->server_vars.DUNGEON_PRICE,
                                             CurrencyType::CURRENCY_EMERALDS,
                                             [this](bool yes, const Requests::Price& agreed) {
                                               if (yes) buyEntry(agreed);
                                             });
}

void DungeonRuns::buyEntry(const Requests::Price& price) {
  client_.requests.modalCommand(
      "misc", "enter_dungeon",
      {{"recipe_candidates", client_.items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE2)}}, price,
      [this](const runtime::RecordPtr& answer) {
        if (answer && !answer->contains("error")) handleEntry(*answer);
      });
}

void DungeonRuns::handleEntry(const Record& answer) {
  client_.requests.applyTotals(answer);
  // An entry is free if the player has paid for one without getting a complete run. Either that run was
  // interrupted, and is repeated now, or the answer to its request got lost, so it only begins now.
  const bool wasFree = client_.session->login->dungeon_is_free;
  const bool repeatsInterruptedRun = wasFree && client_.options.dungeon_run != RUN_FINISHED;
  client_.session->login->dungeon_is_free = false;
  client_.frame.refill();  // shows the price of the next entry
  if (repeatsInterruptedRun) {
    client_.options.dungeon_run = RUN_FINISHED;  // already now, because a run can only be repeated once
  } else {                                 // a new run, paid now or by the request whose answer got lost
    client_.requests.markBattleStarted();  // if the game is closed during the run, the next entry is free
    client_.track.Purchase("dungeon_pass", "emeralds", client_.session->server_vars.DUNGEON_PRICE);
    client_.options.dungeon_run = RUN_UNFINISHED;
  }
  const DungeonEntry entry(answer);
  if (entry.hasBoss()) client_.track.CustomEvent(Metric::DUNGEON_BOSS_ENCOUNTER);
  if (entry.chest_encounter_room >= 0) client_.track.CustomEvent(Metric::DUNGEON_CHEST_ENCOUNTER);
  launchDungeon(entry);
  client_.track.CustomEvent(Metric::DUNGEON_LAUNCHED);
}

void DungeonRuns::launchDungeon(const DungeonEntry& entry) {
  const auto handleEnd = [this, entry](const BattleEnd& end) {
    if (end.retreat) {
      client_.track.CustomEvent(Metric::DUNGEON_RETREATED);
    } else {
      report(entry, end);
    }
    client_.options.dungeon_run = RUN_FINISHED;
    client_.requests.markBattleEnded();
  };
  client_.battles.bootstrapGameplayModule(dungeonRun(*client_.session, entry), handleEnd);
}

// Leaving. The battle reports a victory even if the hero has died, so only the run's record is used.

void DungeonRuns::report(const DungeonEntry& entry, const BattleEnd& end) {
  const Record& run = end.extra ? *end.extra : Record::object();
  const bool isBossDefeated = member(run, "boss_defeated") == true;
  const bool isBossMet =
      entry.hasBoss() && toInteger(member(run, "rooms_opened")) >= entry.boss_encounter_room;
  BossFight boss_fight = BossFight::none;
  if (isBossMet) boss_fight = BossFight::lost;
  if (isBossDefeated) boss_fight = BossFight::won;
  client_.requests.modalReport("misc", "exit_dungeon",
                               {{"boss_defeated", isBossDefeated},
                                {"mobs_defeated", toUnsigned(member(run, "mobs_killed"))},
                                {"chest_received", member(run, "chest_found") == true}},
                               [this, entry, boss_fight](const runtime::RecordPtr& answer) {
                                 if (!answer || answer->contains("error")) return;
                                 showResults(entry, boss_fight, *answer);
                               });
}

DungeonRuns::Loot DungeonRuns::takeLoot(const Record& answer) {
  Loot loot{.recipe = toText(member(answer, "recipe_reward")),
            .chest = toText(member(answer, "chest_reward_type")),
            .chest_amount = toUnsigned(member(answer, "chest_reward_amount")),
            .special_cards = {}};
  if (!loot.recipe.empty()) {
    client_.session->user.appendFuse2Recipe(loot.recipe);
    client_.track.CustomEvent(Metric::DUNGEON_RECIPE_RECEIVED);
  }
  if (!loot.chest.empty()) client_.track.CustomEvent(Metric::DUNGEON_CHEST_RECEIVED);
  if (loot.chest == ResourceType::SPECIALCARDS) {  // the player gets these even without opening the chest
    for (const std::string& id : runtime::split(toText(member(answer, "chest_reward_extra")), ";")) {
      if (const auto* card = client_.items.find<InventorySpecialCardSKU>(id)) {
        client_.session->user.putInventorySpecialCard(*card);
        loot.special_cards.push_back(card);
      }
    }
  }
  return loot;
}

// `boss` is the name of the boss whom the player has met, or "".
static std::string describeRun(const core::Language& language, const std::string& boss, bool isBossDefeated,
                               bool hasChest) {
  if (!boss.empty() && !isBossDefeated) {
    return language.tr("Босс %1 оказался сильнее. В следующий раз вы его одолеете!",
                       "%1 was stronger. Next time you'll beat him!", {boss});
  }
  if (!boss.empty()) {
    return language.tr("Ура! Вы достигли Босса «%1» и, сразив его в кровавой битве, получаете награду:",
                       "Wow! You've reached the Boss '%1' and, having slain him in a bloody battle, you "
                       "receive a reward:",
                       {boss});
  }
  if (hasChest) return std::string(language.tr("Этот сундук — ваш трофей!", "This chest is your trophy!"));
  return std::string(
      language.tr("Славное вышло приключение! Может быть, в следующий раз вам встретится Босс!",
                  "What a glorious adventure! Maybe you'll meet a Boss next time!"));
}

void DungeonRuns::showResults(const DungeonEntry& entry, BossFight boss_fight, const Record& answer) {
  client_.requests.applyTotals(answer);
  std::string boss;  // stays empty if the player hasn't met one
  const bool isBossDefeated = boss_fight == BossFight::won;
  const InventorySKU* boss_card = client_.items.find(entry.target_recipe);  // bosses guard their own recipes
  if (boss_card && boss_fight != BossFight::none) {
    if (isBossDefeated) client_.track.CustomEvent(Metric::DUNGEON_BOSS_KILLED);
    boss = runtime::capitalized(boss_card->name);
  }
  const Loot loot = takeLoot(answer);
  const bool hasChest = !loot.chest.empty(), hasRecipe = !loot.recipe.empty();

  Dialog_DungeonResult& dialog = client_.dialogs.get<Dialog_DungeonResult>();
  const std::uint32_t coins_for_monsters = toUnsigned(member(answer, "mobs_reward"));
  const std::string text = describeRun(client_.language, boss, isBossDefeated, hasChest);
  dialog.fillup(hasChest, hasRecipe, coins_for_monsters, text, /*chest_from_boss=*/entry.hasBoss());
  client_.gui.sounds.Play("prize_mystery");
  openResults(dialog, loot);
}

void DungeonRuns::openResults(Dialog_DungeonResult& dialog, const Loot& loot) {
  // Early taps were meant for the battle's last box, and would close this one unread.
  const auto ignoringEarlyTaps = [this](const std::function<void()>& handler) {
    constexpr double delay = 500;  // milliseconds
    return [this, handler] {
      if (client_.application.clock->milliseconds() >= results_shown_at_ + delay) handler();
    };
  };
  const auto close = [this, &dialog] { client_.frame.closeModalDialog(dialog); };
  const auto closeAndOpenLoot = [this, &dialog, loot] {
    client_.gui.sounds.Play("chest_opening");
    client_.frame.closeModalDialog(dialog, [this, loot] { openLoot(loot); });
  };
  client_.frame.onClick(dialog.btn_close, ignoringEarlyTaps(close));
  client_.frame.onClick(dialog.btn_get_loot, ignoringEarlyTaps(closeAndOpenLoot));
  client_.frame.showModalDialog(
      dialog, {.on_open = [this] { results_shown_at_ = client_.application.clock->milliseconds(); }});
}

void DungeonRuns::showCards(SpecialCards cards) {
  if (cards.empty()) return;
  const InventorySpecialCardSKU* card = cards.back();
  cards.pop_back();
  client_.navigator.showCardInfo({.sku = card,
                                  .item = client_.session->user.inventoryCard(card->id),
                                  .on_close = client_.completion([this, cards] { showCards(cards); }),
                                  .close_instantly = true,
                                  .disable_dissipation = true});
}

// If there is a recipe too, the chest's content isn't shown. The player has received it already.
void DungeonRuns::openLoot(const Loot& loot) {
  if (loot.recipe.empty()) {
    openChest(loot);
  } else {
    offerRecipe(loot.recipe);
  }
}

void DungeonRuns::openChest(const Loot& loot) {
  const core::Language& language = client_.language;
  std::string_view text = language.tr("Сундук распахнулся и обнажил свои сокровища!",
                                      "The chest burst open and revealed its treasures!");
  if (loot.chest == ResourceType::SPECIALCARDS) {
    text = language.tr("На дне сундука вы увидели что-то блестящее:",
                       "At the bottom of the chest you saw something glittering:");
  } else if (loot.chest == ResourceType::SCROLLS) {
    text =
        language.tr("Сундук распахнулся и обнажил свои сокровища! Свитки улучшают оружие и заклятия.",
                    "The chest burst open and revealed its treasures! Scrolls upgrade weapons and spells.");
  }
  client_.gui.sounds.Play("prize_mystery");
  showCollectedResources(client_, text, loot.chest, loot.chest_amount,
                         [this, cards = loot.special_cards] { showCards(cards); });
}

void DungeonRuns::offerRecipe(const std::string& id) {
  client_.gui.sounds.Play("gong");
  client_.requests.showConfirmationBox(
      client_.language.tr("НОВЫЙ РЕЦЕПТ", "NEW RECIPE"),
      client_.language.tr(
          "Поздравляем, вы получаете редкий рецепт карты Слияния второго порядка! Хотите открыть его?",
          "Congratulations, you get a rare second-order Fusion Card recipe! Do you want to open it?"),
      [this, id](bool yes) {
        if (!yes) return;
        client_.gui.sounds.Play("prize_mystery");
        if (const InventorySKU* card = client_.items.find(id)) client_.navigator.showRecipe(*card, {});
      });
}

}  // namespace lobby
