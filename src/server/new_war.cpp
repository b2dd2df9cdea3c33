#include "server/new_war.h"

#include <functional>
#include <map>
#include <nlohmann/json.hpp>

#include "platform/static_config.h"
#include "runtime/lists.h"
#include "server/clan_description.h"
#include "server/game.h"

using runtime::Record;

namespace server {

// Name and picture of a fighter, as shown on the map and in mail
struct Appearance {
  std::string name, picture;
};
using Appearances = std::map<std::string, Appearance>;  // by the fighter's id

// Draws one of the choices that isn't used yet, and adds it to the used ones.
static std::string drawUnused(Game& game, const std::vector<std::string>& choices,
                              std::vector<std::string>& used) {
  std::vector<std::string> unused;
  for (const std::string& choice : choices) {
    if (!runtime::holds(used, choice)) unused.push_back(choice);
  }
  if (unused.empty()) unused = choices;  // possible if the rules demand teams of more than ten
  const std::string drawn = unused[game.randomBelow(unused.size())];
  used.push_back(drawn);
  return drawn;
}

// Returns the appearance of all fighters. Hired bots get a random name and picture that no other fighter has.
static Appearances appearancesOf(Game& game, const std::array<WarSide, 2>& sides) {
  Appearances appearances;
  std::vector<std::string> usedNames, usedPictures;
  std::vector<std::string> hiredBots;  // ids
  for (const WarSide& side : sides) {
    for (const Recruit& recruit : side.team) {
      if (recruit.isHired) {
        hiredBots.push_back(recruit.id);
        continue;
      }
      const PublicProfile profile = profileOf(game, recruit.id);
      appearances[recruit.id] = {.name = profile.name, .picture = profile.avatar};
      usedNames.push_back(profile.name);
      usedPictures.push_back(platform::StaticConfig::GetAvatarUrl(recruit.id, profile.avatar));
    }
  }

  const auto names = game.rules.value("rules.opponents").get<std::vector<std::string>>();
  const std::vector<std::string> pictures = platform::StaticConfig::AllDefaultAvatarUrls();
  for (const std::string& id : hiredBots) {
    const std::string name = drawUnused(game, names, usedNames);
    const std::string picture = drawUnused(game, pictures, usedPictures);
    appearances[id] = {.name = name, .picture = picture};
  }
  return appearances;
}

// Adds a clan and its fighters to the snapshot of a new war.
static void addTeam(Record& snapshot, std::size_t team, const WarSide& side, const Appearances& appearances,
                    const DrawnField& field) {
  const Clan& clan = side.clan;
  const std::string prefix = "clan" + std::to_string(team + 1);
  snapshot[prefix + "_tag"] = clan.tag();
  snapshot[prefix + "_insignia"] = clan.insignia();
  snapshot[prefix + "_score"] = clan.score();

  Record& infos = snapshot["players_info"];
  Record& states = snapshot["players_state"];
  for (const Recruit& recruit : side.team) {
    const auto& [name, picture] = appearances.at(recruit.id);
    const Recruit::Powers& powers = recruit.powers;
    const auto [x, y] = field.starts[infos.size()];  // the next free one
    infos.push_back({{"team", team},
                     {"qvuid", recruit.id},
                     {"name", name},
                     {"avatar", picture},
                     {"army", powers[Recruit::ARMY]},
                     {"spells", powers[Recruit::SPELLS]},
                     {"weapons", powers[Recruit::WEAPONS]}});
    // The fighter stays at the start (nx, ny) until somebody plans a move.
    states.push_back({{"hp", powers[Recruit::ARMY]}, {"x", x}, {"y", y}, {"nx", x}, {"ny", y}});
  }
}

// Returns an id in the format of lobby::ClanWarId, such as "Wolves@1200@3@Bears@1150@7@grass@9@1700000000".
static std::string uniqueId(Database& database, const std::array<WarSide, 2>& sides, const DrawnField& field,
                            double unixMs) {
  std::string id;
  for (const auto& [clan, team] : sides) {
    std::uint32_t army = 0;
    for (const Recruit& recruit : team) army += recruit.powers[Recruit::ARMY];
    id += clan.tag() + "@" + std::to_string(army) + "@" + std::to_string(clan.insignia()) + "@";
  }
  id += field.land + "@" + std::to_string(field.size) + "@";

  // If the same war has begun in this second, uses the next one.
  auto unixSeconds = static_cast<std::uint64_t>(unixMs / 1000);
  while (database.find(Database::Table::wars, id + std::to_string(unixSeconds))) ++unixSeconds;
  return id + std::to_string(unixSeconds);
}

ClanWar drawWar(Game& game, const std::array<WarSide, 2>& sides) {
  const Rules& rules = game.rules;
  const std::size_t teamSize = sides[0].team.size();
  const DrawnField field = drawField(teamSize, std::bind_front(&Game::randomBelow, &game));
  const double now = game.clock.unixTime();
  Record snapshot = {{"team_size", teamSize},
                     {"reg_date", now},
                     {"turn", 1},
                     {"total_turns", rules.number("rules.clanwar.turns")},
                     {"turn_duration_ms", rules.number("rules.clanwar.turn_seconds") * 1000},
                     {"setting", field.land},
                     {"map_file", field.packed}};
  const Appearances appearances = appearancesOf(game, sides);
  for (std::size_t team = 0; team < sides.size(); ++team) {
    addTeam(snapshot, team, sides[team], appearances, field);
  }

  const std::string id = uniqueId(game.database, sides, field, now);
  const Record record = {{"id", id}, {"snapshot", snapshot}};
  return {rules, record};
}

}  // namespace server
