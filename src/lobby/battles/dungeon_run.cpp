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

// Reads the server's answer to a request to enter the dungeon.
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
    const bool is_usable = card && kind->tier <= highest_tier;
    if (is_usable) power[kind->element_type] += card->cornersPower();
  }
  return power;
}

// Returns the elements of the heroes that the player can choose: first the clan's, then those of bought
// heroes.
static std::vector<std::string> heroesOf(const GameSession& session) {
  const Clan* clan = session.user_clan();
  ASSERT(clan, "only for members of a clan");
  std::vector<std::string> elements;
  elements.emplace_back(CardElementType::names.at(clan->faction).en);  // factions have their element's number
  for (const std::string element : {"air", "earth", "fire", "water"}) {
    const bool is_bought = session.user.inventoryGenericItem("dhero_" + element) != nullptr;
    if (is_bought) runtime::addOnce(elements, element);
  }
  return elements;
}

// Returns what the battle needs to know about the run.
static Record dungeonConfiguration(const GameSession& session, const DungeonEntry& entry) {
  const auto power = elementalPower(session);
  const std::uint32_t health = std::accumulate(power.begin(), power.end(), 0u);  // the sum of all elements
  Record configuration = {{"boss_encounter_room", entry.boss_encounter_room},
                          {"chest_encounter_room", entry.chest_encounter_room},
                          {"boss_reward", entry.boss_reward},
                          {"difficulty", entry.difficulty},
                          {"hp", health},
                          {"heroes", heroesOf(session)}};
  for (std::size_t i = 0; i < power.size(); ++i) {
    const std::string element(CardElementType::names[i].en);
    configuration[element + "_power"] = power[i];  // such as "fire_power"
  }
  const std::string& boss_card = entry.target_recipe;  // bosses guard the recipes of their own cards
  if (entry.hasBoss()) configuration["boss"] = boss_card;
  return configuration;
}

// Returns the description of a run for the battle module.
BattleData dungeonRun(const GameSession& session, const DungeonEntry& entry) {
  BattleData data = battleAgainstComputer(BattleKind::DUNGEON, session);
  data.dungeon_config = runtime::share(dungeonConfiguration(session, entry));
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

// Called in each frame. After an interrupted run, notifies the player of the free entry as soon as the server
// grants it.
void DungeonRuns::announceFreeEntryIfDue() {
  const bool is_loading = client_.preloader != nullptr;  // the lobby hasn't been shown yet
  if (is_loading || !client_.session->login->dungeon_is_free) return;
  if (client_.options.dungeonRun != RUN_UNFINISHED) return;
  if (!client_.frame.isIdle() || client_.frame.tutorialRuns()) return;

  client_.options.dungeonRun = RUN_LOSS_SHOWN;
  const core::Language& language = client_.language;
  const std::string_view message =
      language.tr("Ваш поход в Каземат прервался. Его можно начать заново бесплатно.",
                  "Your run in the dungeon was cut off. You can begin it again for free.");
  client_.requests.showNoticeBox(language.tr("КАЗЕМАТ", "DUNGEON"), message);
}

void DungeonRuns::enterDungeon() {
  const core::Language& language = client_.language;
  const bool is_in_clan = client_.session->user_clan() != nullptr;
  if (!is_in_clan) {
    const std::string_view message = language.tr(
        "Для входа в Каземат нужно состоять в клане.\nВы получите героя в соответствии со стихией "
        "вашего клана.",
        "To enter the Dungeon you must be in a clan.\nYou will receive a hero in accordance with the "
        "elemental affinity of your clan.");
    client_.requests.showNoticeBox(language.tr("ПОМОЩЬ", "TIP"), message);
    return;
  }

  const bool is_free = client_.session->login->dungeon_is_free;
  if (is_free) return buyEntry(/*price=*/{});
  const auto on_confirmed = [this](bool yes, const Requests::Price& agreed) {
    if (yes) buyEntry(agreed);
  };
  const std::uint32_t emeralds = client_.session->server_vars.DUNGEON_PRICE;
  client_.purchases.showPurchaseConfirmation(emeralds, CurrencyType::CURRENCY_EMERALDS, on_confirmed);
}

// Requests an entry. `price` is what the player has agreed to pay; it is empty if the entry is free.
void DungeonRuns::buyEntry(const Requests::Price& price) {
  // The cards whose recipes bosses can guard
  const auto recipes = client_.items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE2);
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    const bool is_accepted = answer && !answer->contains("error");
    if (is_accepted) handleEntry(*answer);
  };
  client_.requests.modalCommand("misc", "enter_dungeon", {{"recipe_candidates", recipes}}, price, on_answer);
}

// Called when the server has accepted the player. Begins the run.
void DungeonRuns::handleEntry(const Record& answer) {
  client_.requests.applyTotals(answer);
  rememberEntry();
  const DungeonEntry entry(answer);
  const bool has_chest = entry.chest_encounter_room >= 0;
  if (entry.hasBoss()) client_.track.CustomEvent(Metric::DUNGEON_BOSS_ENCOUNTER);
  if (has_chest) client_.track.CustomEvent(Metric::DUNGEON_CHEST_ENCOUNTER);
  launchDungeon(entry);
  client_.track.CustomEvent(Metric::DUNGEON_LAUNCHED);
}

// Stores that a run begins, so that the player can repeat it for free if it is interrupted.
void DungeonRuns::rememberEntry() {
  // An entry is free if the player has paid for one without getting a complete run. Either that run was
  // interrupted, and is repeated now, or the answer to its request got lost, so it only begins now.
  const bool was_free = client_.session->login->dungeon_is_free;
  const bool repeats_interrupted_run = was_free && client_.options.dungeonRun != RUN_FINISHED;
  client_.session->login->dungeon_is_free = false;
  client_.frame.refill();  // shows the price of the next entry
  if (repeats_interrupted_run) {
    client_.options.dungeonRun = RUN_FINISHED;  // already now, because a run can only be repeated once
    return;
  }

  // A new run, paid now or by the request whose answer got lost
  client_.requests.markBattleStarted();  // if the game is closed during the run, the next entry is free
  client_.track.Purchase("dungeon_pass", "emeralds", client_.session->server_vars.DUNGEON_PRICE);
  client_.options.dungeonRun = RUN_UNFINISHED;
}

// Starts the battle module for a run, and reports its end.
void DungeonRuns::launchDungeon(const DungeonEntry& entry) {
  const auto handle_end = [this, entry](const BattleEnd& end) {
    if (end.retreat) {
      client_.track.CustomEvent(Metric::DUNGEON_RETREATED);
    } else {
      report(entry, end);
    }
    client_.options.dungeonRun = RUN_FINISHED;
    client_.requests.markBattleEnded();  // from now on, closing the game brings no free entry
  };
  client_.battles.bootstrapGameplayModule(dungeonRun(*client_.session, entry), handle_end);
}

// Leaving. The battle reports a victory even if the hero has died, so only the run's record is used.

// Reports to the server what the player has achieved. The answer contains the reward.
void DungeonRuns::report(const DungeonEntry& entry, const BattleEnd& end) {
  const Record run = end.extra ? *end.extra : Record::object();
  const bool is_boss_defeated = member(run, "boss_defeated") == true;
  const bool is_chest_found = member(run, "chest_found") == true;
  const std::uint32_t monsters = toUnsigned(member(run, "mobs_killed"));
  const int rooms_opened = toInteger(member(run, "rooms_opened"));
  const bool is_boss_met = entry.hasBoss() && rooms_opened >= entry.boss_encounter_room;

  BossFight boss_fight = BossFight::none;
  if (is_boss_met) boss_fight = BossFight::lost;
  if (is_boss_defeated) boss_fight = BossFight::won;
  const auto on_answer = [this, entry, boss_fight](const runtime::RecordPtr& answer) {
    const bool is_accepted = answer && !answer->contains("error");
    if (is_accepted) showResults(entry, boss_fight, *answer);
  };
  const Record params = {
      {"boss_defeated", is_boss_defeated}, {"mobs_defeated", monsters}, {"chest_received", is_chest_found}};
  client_.requests.modalReport("misc", "exit_dungeon", params, on_answer);
}

DungeonRuns::Loot DungeonRuns::takeLoot(const Record& answer) {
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
DungeonRuns::SpecialCards DungeonRuns::takeSpecialCards(const std::string& ids) {
  SpecialCards cards;
  for (const std::string& id : runtime::split(ids, ";")) {
    const auto* card = client_.items.find<InventorySpecialCardSKU>(id);
    if (!card) continue;
    client_.session->user.putInventorySpecialCard(*card);
    cards.push_back(card);
  }
  return cards;
}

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

// Shows how the run has ended. `answer` is the server's, and contains the reward.
void DungeonRuns::showResults(const DungeonEntry& entry, BossFight boss_fight, const Record& answer) {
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
  openResults(dialog, loot);
}

// Shows the filled dialog. One of its buttons opens the loot.
void DungeonRuns::openResults(Dialog_DungeonResult& dialog, const Loot& loot) {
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
  const auto remember_time = [this] { results_shown_at_ = client_.application.clock->milliseconds(); };
  client_.frame.showModalDialog(dialog, {.on_open = remember_time});
}

// Early taps were meant for the battle's last box, and would close the results unread.
bool DungeonRuns::isTapTooEarly() const {
  constexpr double delay = 500;  // milliseconds
  return client_.application.clock->milliseconds() < results_shown_at_ + delay;
}

void DungeonRuns::showCards(SpecialCards cards) {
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

// Shows what the player has won. A recipe is shown instead of the chest's content, which the player has
// received all the same.
void DungeonRuns::openLoot(const Loot& loot) {
  const bool has_recipe = !loot.recipe.empty();
  if (has_recipe) {
    offerRecipe(loot.recipe);
  } else {
    openChest(loot);
  }
}

// Shows what was in the chest.
void DungeonRuns::openChest(const Loot& loot) {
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

// Asks whether to open the new recipe. The player owns it already.
void DungeonRuns::offerRecipe(const std::string& id) {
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
  client_.requests.showConfirmationBox(client_.language.tr("НОВЫЙ РЕЦЕПТ", "NEW RECIPE"), question,
                                       on_answer);
}

}  // namespace lobby
