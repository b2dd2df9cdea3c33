// What every client needs, whatever its player does: the data with which it starts, the time, and reports to
// the support.
#include <nlohmann/json.hpp>

#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"
#include "server/clan_description.h"
#include "server/clean_text.h"
#include "server/login_record.h"
#include "server/operations.h"
#include "server/store.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

// For requests that need nothing but an answer, which always contains the time
static Record nothing(const Request&) { return Record::object(); }

// The player's record, with the values that clients read in its "session", but the server saves elsewhere
static Record recordForClient(Game& game, const Player& player) {
  Record record = player.record;
  if (const Clan* clan = player.clan()) {
    record["session"]["clan"] = describeClan(game, *clan, ClanDetail::withMembers);
  } else {
    record["user"].erase(UserKey::CLAN_TAG);  // could still name a clan that doesn't list the player
  }
  record["session"][LoginKey::SEASONS] = game.ranking.seasons();
  record["session"]["lottery_slots"] = member(player.record, "lottery_slots");
  return record;
}

// Returns the player's login record. Clients request it when they have started and, with the list "given_up",
// whenever their data may be outdated, such as after a lost answer.
static Record fetchOwnData(const Request& request) {
  Game& game = request.game;
  const bool hasJustStarted = request["given_up"].is_null();
  // A client that was restarted has forgotten its duel, so the player leaves it.
  if (hasJustStarted) game.duels.leaveAfterRestart(request.sender, request["duel_reports"]);
  Player& player = request.player();
  // Updated after lost answers, too, since players may keep the game open for weeks.
  player.user()[UserKey::LAST_LOGIN_MS] = player.now;
  game.calendar.updateEvents(player);  // a new week may have begun since the login

  const Record record = recordForClient(game, player);
  Record answer =
      packedLoginRecord(*game.rules.file, record, player.id, game.clock.unixTime(), game.rules.packedConfig);
  answer["first_session"] = member(player.record, "logins") == 1;
  Record purchase = nextGoods(game, player);
  if (!purchase.is_null()) answer["inapp_txn"] = std::move(purchase);
  // The answer contains the friends who have sent keys. Clients only show them once they have started.
  if (hasJustStarted) player.session().erase(LoginKey::CHESTKEY_SENDERS);
  return answer;
}

// Reports, which are written to the log

// Takes a message to the support.
static Record takeTicket(const Request& request) {
  static constexpr std::size_t longest = 2000;
  static constexpr double pause = 20 * 3600e3;  // milliseconds, as in lobbies
  Player& player = request.player();
  Record& lastTicket = player.user()[LoginKey::LAST_TICKET_SENT_MS];
  const bool isFirst = !lastTicket.is_number();
  const double nextAllowed = toNumber(lastTicket) + pause;
  rejectUnless(isFirst || player.now + clockTolerance >= nextAllowed, "too early for another one");
  lastTicket = player.now;
  request.game.fullLog.write(player.id + " asks for support: " + quote(request["text"], longest));
  return Record::object();
}

// Logs an error that the client has noticed.
static Record reportError(const Request& request) {
  static constexpr std::size_t longest = 4000;
  request.game.log.write(request.sender + " reports an error: " + quote(request.data, longest));
  return Record::object();
}

static constexpr OperationRow clientRows[] = {
    {"users.fetch_own_data", fetchOwnData, OnRepeat::runAgain},
    {"time.sync", nothing, OnRepeat::runAgain},
    {"push_id.store", nothing, OnRepeat::runAgain},
    {"misc: support_ticket", takeTicket},
    {"misc: client.uncaught_error", reportError},
};
const std::span<const OperationRow> clientOperations = clientRows;

}  // namespace server
