#include "server/running_duels.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "server/game.h"

using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;
using Table = server::Database::Table;

namespace server {

// Returns the function that the duel calls at its end.
Duel::EndCallback RunningDuels::endCallback(const Duel::Setup& setup) {
  const std::string uuid = toText((*setup.battle)["session_uuid"]);
  return [this, uuid](const std::string& code) {
    const RunningDuelPtr ended = duels_.at(uuid);  // keeps the duel alive until `onEnd_` returns
    onEnd_(ended, code);
  };
}

void RunningDuels::begin(const Duel::Setup& setup, const std::vector<Seeker>& seekers) {
  auto duel = std::make_unique<Duel>(game_, setup, endCallback(setup));
  if (setup.againstBot) saveSoon(duel->uuid);  // others are saved once both players have loaded the battle
  const auto running = std::make_shared<RunningDuel>(std::move(duel), seekers);
  addToMemory(running);
  game_.onRollback([this, running] { removeFromMemory(running); });
}

void RunningDuels::suspend(const std::string& uuid) {
  const RunningDuelPtr running = duels_.at(uuid);
  save(*running);
  removeFromMemory(running);
  game_.onRollback([this, running] { addToMemory(running); });
}

void RunningDuels::remove(const RunningDuelPtr& ended) {
  removeForGood(ended);
  game_.onRollback([this, ended] { addToMemory(ended); });
}

void RunningDuels::removeForGood(const RunningDuelPtr& ended) {
  removeFromMemory(ended);
  game_.database.remove(Table::runningDuels, ended->duel->players[0]);  // saved with this id
}

// Adds the duel to those that are found by their id and by their players.
void RunningDuels::addToMemory(const RunningDuelPtr& running) {
  const std::string& uuid = running->duel->uuid;
  duels_[uuid] = running;
  for (const Seeker& seeker : running->seekers) duelIds_[seeker.player] = uuid;
}

void RunningDuels::removeFromMemory(const RunningDuelPtr& running) {
  const std::string& uuid = running->duel->uuid;
  duels_.erase(uuid);
  for (const Seeker& seeker : running->seekers) {
    // The player may already be in another duel.
    const auto current = duelIds_.find(seeker.player);
    if (current != duelIds_.end() && current->second == uuid) duelIds_.erase(current);
  }
}

// Finding duels

RunningDuels::RunningDuelPtr RunningDuels::findOf(const std::string& player) {
  loadUnlessInMemory(player);
  const auto entry = duelIds_.find(player);
  if (entry == duelIds_.end()) return nullptr;
  const std::string& uuid = entry->second;
  return duels_.at(uuid);
}

RunningDuels::RunningDuelPtr RunningDuels::find(const std::string& uuid, const std::string& player) {
  loadUnlessInMemory(player);
  const auto entry = duels_.find(uuid);
  return entry == duels_.end() ? nullptr : entry->second;
}

bool RunningDuels::fightsIn(const std::string& player, const std::string& clientRun) {
  const RunningDuelPtr running = findOf(player);
  if (!running) return false;
  const auto seeker = std::ranges::find(running->seekers, player, &Seeker::player);
  return seeker->clientRun == clientRun;
}

// Suspended duels needn't be loaded for this, since they are against bots, which don't bet.
std::uint32_t RunningDuels::betOf(const std::string& player) const {
  const auto entry = duelIds_.find(player);
  if (entry == duelIds_.end()) return 0;
  const std::string& uuid = entry->second;
  return duels_.at(uuid)->seekers.front().bet;  // the same for both players
}

std::vector<std::string> RunningDuels::findAbsentPlayers() {
  static constexpr std::size_t atOnce = 2;
  static constexpr const char* timeOfSaving[] = {"saved"};
  std::vector<std::string> players = game_.database.idsAfter(Table::runningDuels, lastChecked_, atOnce);
  if (players.empty()) players = game_.database.idsAfter(Table::runningDuels, "", atOnce);  // the first ones
  if (players.empty()) return {};
  lastChecked_ = players.back();

  const auto isPresent = [&](const std::string& player) {
    // A running duel isn't abandoned, even if a change of the system clock makes it look old.
    const bool isRunning = duelIds_.contains(player);
    if (isRunning) return true;
    const Record values = game_.database.values(Table::runningDuels, player, timeOfSaving);
    const double savedAtMs = toNumber(values[0]);
    // A duel from the future was saved while the system clock was ahead. It would stay until that date.
    const double age = std::abs(game_.clock.unixTime() - savedAtMs);
    return age <= core::MS_IN_DAY;
  };
  std::erase_if(players, isPresent);
  return players;
}

// Saved duels, by the id of their first player

void RunningDuels::save(const RunningDuel& running) {
  const Duel& duel = *running.duel;
  Record clientRuns = Record::array();  // the client programs that `fightsIn` recognises after a restart
  for (const Seeker& seeker : running.seekers) clientRuns.push_back(seeker.clientRun);
  Record record = {{"battle", *duel.setup.battle},
                   {"salt", duel.setup.salt},
                   {"version", duel.setup.version},
                   {"bet", running.seekers.front().bet},
                   {"runs", clientRuns},
                   {"saved", game_.clock.unixTime()},
                   {"state", duel.state()}};
  record["checksum"] = duel.setup.checksum;  // older records have none
  // Only duels with a rival are loaded by `resumeAfterRestart`.
  if (!duel.setup.againstBot) record["rival"] = duel.players[1];
  game_.database.save(Table::runningDuels, duel.players[0], record);
}

// Loads the player's duel into memory if the database contains one.
void RunningDuels::load(const std::string& player) {
  const std::optional<Record> saved = game_.database.find(Table::runningDuels, player);
  if (!saved) return;
  try {
    addToMemory(duelFromRecord(*saved));
  } catch (const std::exception& error) {
    game_.log.once("The duel of " + player + " can't go on: " + error.what());
  }
}

void RunningDuels::loadUnlessInMemory(const std::string& player) {
  if (!duelIds_.contains(player)) load(player);
}

// Returns the players of a saved duel, with the values that are needed while it is running. A bot isn't one
// of them.
static std::vector<Seeker> playersOfSavedDuel(const Record& saved) {
  const Record& players = saved.at("battle").at("players");
  const Record& clientRuns = saved.at("runs");  // one for each player
  std::vector<Seeker> seekers;
  for (std::size_t side = 0; side < clientRuns.size(); ++side) {
    seekers.push_back({.player = toText(players.at(side)),
                       .version = toInteger(saved.at("version")),
                       .checksum = toInteger(member(saved, "checksum")),
                       .maps = {},
                       .bet = toUnsigned(saved.at("bet")),
                       .clientRun = toText(clientRuns.at(side))});
  }
  return seekers;
}

// Throws an exception if the record is damaged.
RunningDuels::RunningDuelPtr RunningDuels::duelFromRecord(const Record& saved) {
  const std::vector<Seeker> seekers = playersOfSavedDuel(saved);
  const Duel::Setup setup{.battle = runtime::share(saved.at("battle")),
                          .salt = toText(saved.at("salt")),
                          .againstBot = seekers.size() == 1,
                          .version = toInteger(saved.at("version")),
                          .checksum = toInteger(member(saved, "checksum"))};

  // Players who fight for less than `shortestBattle` earn nothing. The battle may have continued while the
  // server was down, so that time counts, too; more than `shortestBattle` makes no difference.
  const double secondsSinceSaving = (game_.clock.unixTime() - toNumber(saved.at("saved"))) / 1000;
  Record state = saved.at("state");
  Record& duration = state.at("seconds");
  duration = toNumber(duration) + std::clamp(secondsSinceSaving, 0., shortestBattle);

  auto duel = std::make_unique<Duel>(game_, setup, endCallback(setup), state);
  return std::make_shared<RunningDuel>(std::move(duel), seekers);
}

void RunningDuels::resumeAfterRestart() {
  // Only duels between players have a rival. Those against bots are loaded when they are needed.
  for (const std::string& player : game_.database.idsWithValue(Table::runningDuels, "rival")) {
    load(player);
  }
}

// Saves the duels in a transaction of their own, so that they continue even if this fails.
void RunningDuels::saveChanged() {
  if (changedDuels_.empty()) return;
  const auto saveAll = [this] {
    for (const std::string& uuid : changedDuels_) {
      const auto entry = duels_.find(uuid);
      const bool isRunning = entry != duels_.end();
      if (isRunning) save(*entry->second);
    }
  };
  try {
    game_.database.runTransaction(saveAll);
    changedDuels_.clear();
  } catch (const std::exception& error) {
    game_.log.once(std::string("Duels can't be saved: ") + error.what());
  }
}

}  // namespace server
