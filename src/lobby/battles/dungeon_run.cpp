#include "lobby/battles/dungeon_run.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"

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
  if (client_.options.dungeon_run != RUN_UNFINISHED) return;
  if (!client_.frame.isIdle() || client_.frame.tutorialRuns()) return;

  client_.options.dungeon_run = RUN_LOSS_SHOWN;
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
  const bool repeats_interrupted_run = was_free && client_.options.dungeon_run != RUN_FINISHED;
  client_.session->login->dungeon_is_free = false;
  client_.frame.refill();  // shows the price of the next entry
  if (repeats_interrupted_run) {
    client_.options.dungeon_run = RUN_FINISHED;  // already now, because a run can only be repeated once
    return;
  }

  // A new run, paid now or by the request whose answer got lost
  client_.requests.markBattleStarted();  // if the game is closed during the run, the next entry is free
  client_.track.Purchase("dungeon_pass", "emeralds", client_.session->server_vars.DUNGEON_PRICE);
  client_.options.dungeon_run = RUN_UNFINISHED;
}

// Starts the battle module for a run, and reports its end.
void DungeonRuns::launchDungeon(const DungeonEntry& entry) {
  const auto handle_end = [this, entry](const BattleEnd& end) {
    if (end.retreat) {
      client_.track.CustomEvent(Metric::DUNGEON_RETREATED);
    } else {
      report(entry, end);
    }
    client_.options.dungeon_run = RUN_FINISHED;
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

  using BossFight = DungeonResults::BossFight;
  BossFight boss_fight = BossFight::none;
  if (is_boss_met) boss_fight = BossFight::lost;
  if (is_boss_defeated) boss_fight = BossFight::won;
  const auto on_answer = [this, entry, boss_fight](const runtime::RecordPtr& answer) {
    const bool is_accepted = answer && !answer->contains("error");
    if (is_accepted) results_.show(entry, boss_fight, *answer);
  };
  const Record params = {
      {"boss_defeated", is_boss_defeated}, {"mobs_defeated", monsters}, {"chest_received", is_chest_found}};
  client_.requests.modalReport("misc", "exit_dungeon", params, on_answer);
}

}  // namespace lobby
