#include "server/game.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "server/mail.h"
#include "server/secret.h"

using lobby::UserKey;

namespace server {

using runtime::Record;

static constexpr double untilNextTry = 1000;  // milliseconds

Game::Game(const Rules& rules, Database& database, const runtime::Clock& clock, runtime::Timers& timers,
           runtime::Log& log, Say push, Say publish)
    : rules(rules),
      database(database),
      clock(clock),
      log(log),
      timers_(timers),
      push_(std::move(push)),
      publish_(std::move(publish)) {}

void Game::change(const std::function<void()>& changes, const std::function<void()>& answer) {
  ranking.endSeasons();
  players_.clear();
  clans_.clear();
  outbox_.clear();
  onRollback_.clear();
  try {
    database.change([&] {
      changes();
      save();
    });
  } catch (...) {
    for (const auto& call : std::exchange(onRollback_, {})) call();
    throw;
  }
  onRollback_.clear();
  duels.saveChanged();
  for (const auto& [id, player] : players_) {
    const Record& clan = runtime::member(player.user(), UserKey::CLAN_TAG);
    if (!player.formerClan.empty() && clan != player.formerClan) {
      unsubscribe(id, std::string(Chat::channels) + player.formerClan);
    }
  }
  answer();
  for (Said& said : std::exchange(outbox_, {})) (*said.say)(said.to, std::move(said.data));
}

void Game::save() {
  for (const auto& [id, player] : players_) {
    database.save(Database::Table::players, id, player.record);
    ranking.update(player);
  }
  for (auto& [key, clan] : clans_) {
    if (!clan.changed()) continue;
    clan.change()["room"] = clan.freePlaces();
    ranking.update(clan);
    database.save(Database::Table::clans, key, clan.record());
  }
}

Player& Game::player(const std::string& id) {
  if (const auto known = players_.find(id); known != players_.end()) return known->second;
  std::optional<runtime::Record> record = database.find(Database::Table::players, id);
  demand(record.has_value(), "no such player");
  Player& player = players_.try_emplace(id, rules, id, std::move(*record), clock.unixTime()).first->second;
  player.pledged = std::max(arena.betOf(id), duels.betOf(id));
  player.clan = [this, &player]() -> Clan* {
    const std::string tag = runtime::toText(runtime::member(player.user(), UserKey::CLAN_TAG));
    Clan* clan = tag.empty() ? nullptr : this->clan(tag);
    return clan && clan->has(player.id) ? clan : nullptr;
  };
  if (Record gains = player.beginDayIfDue(); !gains.is_null()) {
    writeMail(*this, id, {.kind = "DAILY_QUESTS", .attachment = std::move(gains)});
  }
  return player;
}

Clan* Game::clan(const std::string& tag) {
  const std::string key = Clan::keyOf(tag);
  if (const auto known = clans_.find(key); known != clans_.end()) return &known->second;
  std::optional<runtime::Record> record = database.find(Database::Table::clans, key);
  return record ? &clans_.try_emplace(key, rules.variables, std::move(*record)).first->second : nullptr;
}

Clan& Game::addClan(runtime::Record record) {
  const std::string key = Clan::keyOf(runtime::toText(record["tag"]));
  Clan& clan = clans_.try_emplace(key, rules.variables, std::move(record)).first->second;
  clan.change();
  return clan;
}

void Game::push(const std::string& player, runtime::Record data) {
  outbox_.push_back({&push_, player, std::move(data)});
}

void Game::publish(const std::string& channel, runtime::Record data) {
  outbox_.push_back({&publish_, channel, std::move(data)});
}

void Game::onRollback(std::function<void()> call) { onRollback_.push_back(std::move(call)); }

runtime::DelayedCall Game::after(double milliseconds, std::function<void()> changes) {
  const auto call = [this, changes = std::move(changes), again = std::make_shared<runtime::DelayedCall>()] {
    try {
      change(changes);
    } catch (...) {
      *again = after(untilNextTry, changes);
      throw;
    }
  };
  return {timers_, milliseconds, call};
}

std::uint32_t Game::pick(std::size_t choices) {
  static constexpr std::size_t fetched = 4096;  // numbers per system call, since these calls are slow
  if (lots_.empty()) {
    std::vector<std::uint32_t> lots(fetched);
    fillWithSecrets({reinterpret_cast<std::uint8_t*>(lots.data()), lots.size() * sizeof lots[0]});
    lots_ = std::move(lots);
  }
  const std::uint64_t lot = lots_.back();
  lots_.pop_back();
  return static_cast<std::uint32_t>(lot * choices >> 32);
}

}  // namespace server
