// Battles aren't simulated: they are won as often as real players have won them against the same opponents.
#include <algorithm>

#include "core/cell.h"
#include "core/duel_signature.h"
#include "life.h"
#include "lobby/rules/enums.h"
#include "lobby/worldmap/places.h"
#include "server/duel_rewards.h"
#include "server/operations.h"

using core::Cell, core::CellWord;
using runtime::member, runtime::Record, runtime::toText;
using server::Player;

static void note(Life& life, const std::string& battle, bool won) {
  ++life.counts[battle + (won ? " won" : " lost")];
}

void duel(Life& life) {
  constexpr double minutes = 2.5, onTheFirstDay = 0.9, later = 0.62;
  const bool won = life.succeeds((life.days() == 1 ? onTheFirstDay : later) + life.habits.skill);
  std::shared_ptr<server::Duel> duel;
  life.game.change([&] {
    const std::string deck = life.game.player(life.id).deck().serialize();
    const Record side = {{"name", ""}, {"rating", 0}, {"deck", deck}, {"hand", Record::array()}};
    const Record battle = {{"session_uuid", "duel"},
                           {"players", {life.id, "ai"}},
                           {"first_turn_player_index", 0},
                           {life.id, side},
                           {"ai", side}};
    duel = std::make_shared<server::Duel>(life.game, server::Duel::Setup{runtime::share(battle), "", true, 0},
                                          [](const std::string&) {});
  });
  duel->cards[0] = {"c_red_musketer"};
  life.pass(minutes);
  life.change(won ? "duels won" : "duels lost",
              [&](Player&) { server::payForDuel(life.game, *duel, won ? "P1_VICTORY" : "P2_VICTORY", 0); });
  note(life, "duels", won);
}

bool raid(Life& life) {
  constexpr std::size_t place = 2;  // the victim in this slot pays most, even if the player is weak
  constexpr double minutes = 1.2, victories = 0.6;
  const Record found = life.ask("raid: search_candidates", {}, "raids");
  const Record begun = life.ask("raid: choose_opponent",
                                {{"index", place}, {"qvuid", found["candidates"][place]["qvuid"]}}, "raids");
  if (begun.is_null()) return false;
  life.pass(minutes);
  const bool won = life.succeeds(victories + life.habits.skill);
  life.ask("raid: finish",
           {{"victory", won}, {"signature", core::calcSignature({won, false, begun["salt"]})}}, "raids");
  note(life, "raids", won);
  return true;
}

void takeTrials(Life& life) {
  constexpr double minutes = 2.5, victories = 0.6;
  constexpr int enemies = 12;  // enemies that the player beats in the last trial
  for (const int trial : {2, 1, 0}) {
    if (life.minutesLeft() < minutes) return;
    const bool won = life.succeeds(victories + life.habits.skill);
    const Record answer =
        life.ask("portal: challenge_result", {{"challenge_idx", trial}, {"victory", won}, {"extra", enemies}},
                 "portal");
    if (!answer.is_null()) life.pass(minutes);
  }
}

void joinEvent(Life& life) {
  const std::string type = life.look(
      [](const Player& player) { return toText(member(member(player.session(), "weeklyevent"), "type")); });
  const auto firstMissing = [&](const lobby::ItemIds& cards) {
    const auto card = std::ranges::find_if(cards, [&](const std::string& id) { return life.level(id) == 0; });
    return card == cards.end() ? "" : *card;
  };
  if (type == lobby::WeeklyEventType::GOBLINS) {
    constexpr double riddlesSolved = 0.6;
    const std::string card = firstMissing(life.rules.items.goblin_cards);
    if (card.empty() || life.ask("misc: start_weeklyevent_goblin_session", {{"nq", 60}}, "events").is_null())
      return;
    if (life.succeeds(riddlesSolved))
      life.ask("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", {card}}}, "events");
  } else if (type == lobby::WeeklyEventType::WARLOCK) {
    const std::string card = firstMissing(life.rules.items.warlock_cards);
    if (!card.empty())
      life.ask("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}}, "events");
  }
}

// Two of three runs reach a treasure, and one of three beats its boss.
bool enterDungeon(Life& life) {
  constexpr double minutes = 8, bosses = 0.35, treasures = 0.65;
  constexpr int enemies = 15;
  if (life.ask("misc: enter_dungeon", {}, "dungeon").is_null()) return false;
  life.pass(minutes);
  const bool won = life.succeeds(bosses + life.habits.skill);
  life.ask("misc: exit_dungeon",
           {{"mobs_defeated", enemies}, {"boss_defeated", won}, {"chest_received", life.succeeds(treasures)}},
           "dungeon");
  note(life, "dungeon", won);
  return true;
}

// The world map

namespace {

class Exploration {
 public:
  explicit Exploration(Life& life)
      : life_(life),
        chance_(static_cast<std::uint32_t>(life.random() | 1)),
        map_(life.gameClock, chance_, runtime::PRNG(static_cast<std::uint32_t>(life.random() | 1))) {
    std::vector<std::uint32_t> words = load();
    constexpr double nearlyAll = 0.97;
    if (lobby::WorldMap::CountKnownCells(words) >= nearlyAll * map_.size() * map_.size()) {
      life.ask("worldmap: reset", {}, "world map");
      words = load();
    }
    constexpr std::uint32_t land = 4711;
    map_.fillup(land, life.extraChances, words);
  }

  // Explores the nearest cells first. Then retries bosses that were too strong, and chests for which there
  // was no place.
  void exploreFor(double minutes) {
    const double end = life_.minutesLeft() - minutes;
    const lobby::ServerVariables& variables = life_.rules.variables;
    const lobby::RegeneratingPool::Rate rate{static_cast<std::uint32_t>(variables.EXPLORATION_POINTS_CAP),
                                             double(variables.EXPLORATION_POINTS_REGEN_SEC)};
    std::uint32_t points = life_.look([&](const Player& player) { return player.points("expts", rate); });
    for (; points > 0 && life_.minutesLeft() > end; --points) {
      const auto next = nearest([](const Cell& cell) { return cell.state == Cell::STATE_DISCOVERABLE; });
      if (!next) break;
      discover(*next);
    }
    for (int i = 0; i < map_.size() * map_.size() && life_.minutesLeft() > end; ++i) {
      const core::OffsetCoord place{i % map_.size(), i / map_.size()};
      if (isOpen(cellAt(place))) visit(place);
    }
  }

 private:
  std::vector<std::uint32_t> load() {
    const Record answer = life_.ask("worldmap: load", {}, "world map");
    const std::string storage = toText(member(answer, "storage"));
    return storage.empty() ? std::vector<std::uint32_t>() : CellWord::unpack(storage);
  }
  Cell cellAt(core::OffsetCoord place) const { return Cell::Decode(map_.storageCell(place.col, place.row)); }
  static bool isOpen(const Cell& cell) {
    return cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
  }

  template <class Fits>
  std::optional<core::OffsetCoord> nearest(Fits fits) const {
    std::optional<core::OffsetCoord> found;
    for (int row = 0; row < map_.size(); ++row) {
      for (int col = 0; col < map_.size(); ++col) {
        const core::OffsetCoord place{col, row};
        if (!fits(cellAt(place))) continue;
        if (!found ||
            lobby::distanceFromCenterWorldspace(place) < lobby::distanceFromCenterWorldspace(*found))
          found = place;
      }
    }
    return found;
  }

  void discover(core::OffsetCoord place) {
    constexpr double minutes = 0.12;
    map_.discoverTile(place.col, place.row);
    life_.extraChances = map_.extraChances();
    life_.pass(minutes);
    report();
    if (isOpen(cellAt(place))) visit(place);
  }

  void report() {
    if (map_.storageQueue().empty()) return;
    life_.ask("worldmap: commit_queue",
              {{"expts_used", map_.explorationPointsUsed()}, {"queue", map_.storageQueueText()}},
              "world map");
    map_.flushStorageQueue();
  }

  void visit(core::OffsetCoord place) {
    const Cell cell = cellAt(place);
    Record request;
    if (cell.encounter == Cell::ENCOUNTER_CHEST) {
      static constexpr const char* sizes[] = {"SMALL", "MEDIUM", "BIG"};
      request = {{"encounter_type", "chest"}, {"chest_type", sizes[cell.encounter_value]}};
    } else if (cell.encounter == Cell::ENCOUNTER_RESOURCE) {
      static constexpr const char* kinds[] = {"coins", "catalysts", "emeralds"};
      request = {{"encounter_type", "resource"}, {"resource_type", kinds[cell.encounter_value]}};
    } else if (const double power = lobby::bossPower(place); fightBoss(power)) {
      map_.unlockBossNeighbors(place.col, place.row);
      report();
      request = {{"encounter_type", "boss"}, {"reward", rewardOf(cell)}, {"boss_power", power}};
    } else {
      return;
    }
    const std::uint32_t taken = Cell::EncodeContent(cell.storageValue(), Cell::CONTENT_CONSUMED_ENCOUNTER);
    request["index"] = map_.findEncounterCellIndex(place.col, place.row);
    request["cell"] = CellWord::PackCellWithCoords(taken, place.col, place.row);
    const bool isBoss = cell.encounter == Cell::ENCOUNTER_BOSS;
    const Record answer = life_.ask("worldmap: consume_encounter", request, isBoss ? "bosses" : "world map");
    if (answer.is_null() || answer.contains("error")) return;
    if (member(answer, "trophy_chest").contains("error")) return;
    map_.putStorageCellUnsafe(place.col, place.row, taken);
  }

  // Avoids bosses that are much too strong.
  bool fightBoss(double power) {
    constexpr double minutes = 2, worthATry = 0.3;
    const double chance = std::clamp(0.85 + (life_.strength() - 1.2 * power) * 2, 0.05, 0.95);
    if (chance < worthATry) return false;
    life_.pass(minutes);
    const bool won = life_.succeeds(chance);
    note(life_, "bosses", won);
    return won;
  }
  std::string rewardOf(const Cell& cell) {
    static constexpr const char* rewards[] = {"runes", "chestkeys", "tomes"};
    if (cell.bossReward() < std::size(rewards)) return rewards[cell.bossReward()];
    const std::string card(map_.getPossibleBossCards(cell.setting_id)[0]);
    return life_.level(card) > 0 ? "chestkeys" : card;
  }

  Life& life_;
  runtime::PRNG chance_;
  lobby::WorldMap map_;
};

}  // namespace

void explore(Life& life, double minutes) { Exploration(life).exploreFor(minutes); }
