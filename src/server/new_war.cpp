#include "server/new_war.h"

#include <functional>
#include <nlohmann/json.hpp>

#include "server/clan_description.h"
#include "server/game.h"

using runtime::Record;

namespace server {

// Adds a clan and its fighters to the snapshot of a new war.
static void addTeam(Game& game, Record& snapshot, std::size_t team, const WarSide& side,
                    const DrawnField& field) {
  const Clan& clan = side.clan;
  const std::string prefix = "clan" + std::to_string(team + 1);
  snapshot[prefix + "_tag"] = clan.tag();
  snapshot[prefix + "_insignia"] = clan.insignia();
  snapshot[prefix + "_score"] = clan.score();

  Record& infos = snapshot["players_info"];
  Record& states = snapshot["players_state"];
  for (const auto& [player, powers] : side.team) {
    const PublicProfile profile = profileOf(game, player);
    const auto [x, y] = field.starts[infos.size()];  // the next free one
    infos.push_back({{"team", team},
                     {"qvuid", player},
                     {"name", profile.name},
                     {"avatar", profile.avatar},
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
  for (std::size_t team = 0; team < sides.size(); ++team) addTeam(game, snapshot, team, sides[team], field);

  const std::string id = uniqueId(game.database, sides, field, now);
  const Record record = {{"id", id}, {"snapshot", snapshot}};
  return {rules, record};
}

}  // namespace server
