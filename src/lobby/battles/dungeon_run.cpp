#include "lobby/battles/dungeon_run.h"

#include <nlohmann/json.hpp>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toUnsigned;

// Entering

// Whether the player can repeat a run for free, because the game was closed during it. Stored on the device.
enum FreeRepetition {
  REPETITION_UNAVAILABLE,  // the last run has ended, or is itself a repetition
  REPETITION_AVAILABLE,    // if the run that has begun is interrupted
  REPETITION_ANNOUNCED     // it was interrupted, and the player has been told
};

DungeonRuns::DungeonRuns(Client& client)
    : client_(client), frames_(client.loop.enterFrame.add([this] { announceFreeEntryIfDue(); })) {
  client.navigator.enterDungeon = [this] { enterDungeon(); };
}

// Called in each frame. After an interrupted run, notifies the player of the free entry as soon as the server
// grants it.
void DungeonRuns::announceFreeEntryIfDue() {
  const bool is_loading = client_.preloader != nullptr;  // the lobby hasn't been shown yet
  if (is_loading || !client_.session->login->dungeon_is_free) return;
  if (client_.options.dungeon_run != REPETITION_AVAILABLE) return;
  if (!client_.frame.isIdle() || client_.frame.tutorialRuns()) return;

  client_.options.dungeon_run = REPETITION_ANNOUNCED;
  const core::Language& language = client_.language;
  const std::string_view message =
      language.tr("Ваш поход в Каземат прервался. Его можно начать заново бесплатно.",
                  "Your run in the dungeon was cut off. You can begin it again for free.");
  client_.messages.showNoticeBox(language.tr("КАЗЕМАТ", "DUNGEON"), message);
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
    client_.messages.showNoticeBox(language.tr("ПОМОЩЬ", "TIP"), message);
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
  useUpEntry();
  const DungeonEntry entry(answer);
  if (entry.hasBoss()) client_.track.CustomEvent(Metric::DUNGEON_BOSS_ENCOUNTER);
  if (entry.hasChest()) client_.track.CustomEvent(Metric::DUNGEON_CHEST_ENCOUNTER);
  launchDungeon(entry);
  client_.track.CustomEvent(Metric::DUNGEON_LAUNCHED);
}

// An entry is free if the player has paid for one without getting a complete run. Either that run was
// interrupted, and is repeated now; or the answer to its request got lost, and it only begins now.
void DungeonRuns::useUpEntry() {
  const bool was_free = client_.session->login->dungeon_is_free;
  client_.session->login->dungeon_is_free = false;
  client_.frame.refill();  // shows the price of the next entry

  const bool is_repetition = was_free && client_.options.dungeon_run != REPETITION_UNAVAILABLE;
  if (is_repetition) {
    client_.options.dungeon_run = REPETITION_UNAVAILABLE;
  } else {
    client_.options.dungeon_run = REPETITION_AVAILABLE;
    // If the game is closed during the run, the server returns the entry.
    client_.requests.markBattleStarted();
    client_.track.Purchase("dungeon_pass", "emeralds", client_.session->server_vars.DUNGEON_PRICE);
  }
}

// Starts the battle module for a run, and reports its end.
void DungeonRuns::launchDungeon(const DungeonEntry& entry) {
  const auto handle_end = [this, entry](const BattleEnd& end) {
    if (end.retreat) {
      client_.track.CustomEvent(Metric::DUNGEON_RETREATED);
    } else {
      report(entry, end);
    }
    client_.options.dungeon_run = REPETITION_UNAVAILABLE;
    client_.requests.markBattleEnded();  // from now on, the server doesn't return the entry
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
