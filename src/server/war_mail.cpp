/*
 * Composes the mail that a clan war causes at its start, after a death and at its end. The
 * functions gather the war's numbers in a Record and pass it to `writeMail` as attachment, with
 * the receiver's own clan as sender. Team numbers are 0 or 1 and serve as indexes of the clan
 * tags. Mail about deaths and results skips bots here, whereas `mailWarStart` leaves the choice of
 * receivers to its caller.
 */
#include "server/war_mail.h"

#include <nlohmann/json.hpp>

#include "server/bots.h"
#include "server/game.h"
#include "server/mail.h"

using runtime::Record, runtime::toUnsigned;

namespace server {

void mailWarStart(Game& game, const ClanWar& war, std::uint32_t team, const Recruit& recruit) {
  // `clan1` and `clan2` keep the war's order for both teams, so `team_index` tells which one is
  // the receiver's: with 1 it is `clan2`.
  const Record attachment = {{"clan1", war.tag(0)},
                             {"clan2", war.tag(1)},
                             {"team_index", team},
                             {"army", recruit.powers[Recruit::ARMY]},
                             {"spells", recruit.powers[Recruit::SPELLS]},
                             {"weapons", recruit.powers[Recruit::WEAPONS]}};
  const Clan& ownClan = *game.clan(war.tag(team));
  writeMail(game, recruit.id,
            {.kind = "CLANWAR_STARTED", .sender = senderOf(ownClan), .attachment = attachment});
}

// Sends mail about a death to one of the two players, unless that is a bot. `opponentsName` is a field with
// the name of the other one.
static void mailFight(Game& game, const char* kind, const ClanWar& war, const ClanWar::Fighter& receiver,
                      const Record& opponentsName, std::uint32_t turn) {
  if (isBot(receiver.id)) return;
  Record attachment = {{"counter_clan_tag", war.tag(1 - receiver.team)}};
  attachment.update(opponentsName);
  attachment["turn"] = turn;
  const Clan& ownClan = *game.clan(war.tag(receiver.team));
  writeMail(game, receiver.id, {.kind = kind, .sender = senderOf(ownClan), .attachment = attachment});
}

// The victim and the killer are indexes into `war.fighters()`. Bots are skipped for each mail
// separately, so a player killed by a bot still learns its name.
void mailDeath(Game& game, const ClanWar& war, const ClanWar::Fall& fall, std::uint32_t turn) {
  const ClanWar::Fighter& victim = war.fighters()[fall.victim];
  // Tests whether there is a killer, not its index, so the fighter with index 0 counts too.
  if (!fall.killer) {
    mailFight(game, "CLANWAR_DEAD", war, victim, {{"murderer_name", ""}}, turn);
    return;
  }
  const ClanWar::Fighter& killer = war.fighters()[*fall.killer];
  mailFight(game, "CLANWAR_DEAD", war, victim, {{"murderer_name", killer.name}}, turn);
  mailFight(game, "CLANWAR_KILL", war, killer, {{"victim_name", victim.name}}, turn);
}

void mailWarResults(Game& game, const ClanWar& war) {
  const Record results = war.results();
  const std::uint32_t winner = toUnsigned(results["winner"]);
  const std::uint32_t turns = toUnsigned(results["turns"]);
  const std::uint32_t msPerTurn = toUnsigned(war.snapshot()["turn_duration_ms"]);
  const Record& reward = game.rules.value("rules.clanwar.reward");
  for (const ClanWar::Fighter& fighter : war.fighters()) {
    if (isBot(fighter.id)) continue;
    // `duration_sec` multiplies before it divides, so only the result is rounded down: 7 turns of
    // 2500 ms give 17 seconds. The product is in milliseconds and must fit into 32 bits, which is
    // enough for 49 days.
    const Record attachment = {{"clan1", war.tag(0)},
                               {"clan2", war.tag(1)},
                               {"id", war.id()},
                               {"winner", winner},
                               {"team_index", fighter.team},
                               {"turns", turns},
                               {"duration_sec", turns * msPerTurn / 1000},
                               {"army", fighter.army},
                               {"spells", fighter.weakeningPower},
                               {"weapons", fighter.strengtheningPower},
                               {"damage_done", fighter.dmg},
                               {"hp", fighter.hp},
                               {"treasury_reward", toUnsigned(reward["treasury"])},
                               {"points_reward", toUnsigned(reward["points"])}};

    const bool hasWon = fighter.team == winner;
    const std::uint32_t coinsPerAction = toUnsigned(reward[hasWon ? "action_won" : "action_lost"]);
    const std::uint32_t coins = fighter.actions * coinsPerAction;
    Record gift = nullptr;  // stays null for players who have done nothing
    // A rate of 0 in the rules leaves the gift null as well. 3 actions at a rate of 5 give 15
    // coins.
    if (coins > 0) gift = {{"type", "coins"}, {"amount", coins}};

    const Clan& ownClan = *game.clan(war.tag(fighter.team));
    // Only the coins go into `resource`. The treasury and points rewards are just reported in the
    // attachment.
    writeMail(game, fighter.id,
              {.kind = "CLANWAR_FINISHED",
               .sender = senderOf(ownClan),
               .attachment = attachment,
               .resource = gift});
  }
}

}  // namespace server
