// Everything that the lobby knows about one account, from its login to the next one's.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string_view>

#include "lobby/data/clan.h"
#include "lobby/data/server_variables.h"
#include "runtime/log.h"

namespace core {
class GameClock;
class Language;
}  // namespace core

namespace lobby {

class AllItemsDatabase;
class PlayerNews;

class GameSession {
 public:
  GameSession(const core::GameClock& clock, const core::Language& language, AllItemsDatabase& items,
              PlayerNews& news, runtime::Log& log)
      : clock(clock), language(language), items(items), news(news), log(log) {}

  const core::GameClock& clock;
  const core::Language& language;
  AllItemsDatabase& items;
  PlayerNews& news;
  runtime::Log& log;
  ServerVariables server_vars;

  std::optional<double> next_firstvictoryreward_time;  // on the game clock

  const Clan* cachedClan(std::string_view tag) const {
    const auto clan = clans_.find(tag);
    return clan == clans_.end() ? nullptr : clan->second.get();
  }

 private:
  std::map<std::string, std::unique_ptr<Clan>, std::less<>> clans_;
};

}  // namespace lobby
