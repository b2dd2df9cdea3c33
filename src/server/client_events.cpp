#include "server/client_events.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/answers.h"
#include "server/clean_text.h"
#include "server/mail.h"
#include "server/operations.h"
#include "server/restrictions.h"

using lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText;

namespace server {

ClientEvents::ClientEvents(Game& game, Sessions& sessions, const std::string& newPlayersModel)
    : game_(game), sessions_(sessions), accounts_(game, newPlayersModel) {}

// Logins

static bool hasPlayedForAWhile(const Player& player) {
  static constexpr std::uint32_t enoughDuels = 10;
  return player.countedForAchievements(StatisticKey::DUELS_PLAYED) >= enoughDuels;
}

bool ClientEvents::isRegular(const std::string& player) const {
  const auto found = knownPlayers_.find(player);
  return found != knownPlayers_.end() && found->second.isRegular;
}

Sessions::Login ClientEvents::onLogin(const Record& authentication, const HttpServer::Exchange& asker) {
  const auto onIdentified = [&](Player& player) { prepareSession(player, authentication); };
  return accounts_.login(authentication, asker, onIdentified);
}

// Updates the record that the player gets after the login.
void ClientEvents::prepareSession(Player& player, const Record& authentication) {
  static constexpr std::size_t longestLanguage = 10;
  player.record["logins"] = runtime::toUnsigned(player.record["logins"]) + 1;
  player.record["language"] = cleaned(toText(member(authentication, "lang")), longestLanguage);

  // Only records of new players contain mail, which is moved to the mailbox at their first login.
  const Record letters = member(player.record, "mail");
  if (!letters.is_null()) {
    player.record.erase("mail");
    fillMailbox(game_, player.id, letters);
  }

  player.session()[LoginKey::HAS_MAIL_TO_FETCH] = hasNewMail(game_, player);
  player.session()[LoginKey::SEASONS] = game_.ranking.seasons();
  player.session()[LoginKey::BAN] = banOf(player);
  player.user()[UserKey::LAST_LOGIN_MS] = player.now;
  game_.calendar.updateEvents(player);
  game_.wars.onLogin(player);

  const double gameClockStart = game_.clock.unixTime() - player.now;
  knownPlayers_[player.id] = {.gameClockStart = gameClockStart, .isRegular = hasPlayedForAWhile(player)};
}

void ClientEvents::onLeave(const std::string& player, bool hasLoggedOut) {
  game_.runTransaction([&] { game_.duels.suspendOrLeave(player, hasLoggedOut); });
}

// Requests

// The name of "misc.commands" includes its command: "misc: practice_reward".
static std::string operationNameOf(const Record& request) {
  static constexpr std::string_view suffix = ".commands";
  const std::string name = toText(member(request, "__cmd"));
  if (!name.ends_with(suffix)) return name;
  const std::string area = name.substr(0, name.size() - suffix.size());
  const std::string command = toText(member(request, "command"));
  return area + ": " + command;
}

// Clients only get the texts of refusals, since others may contain file names. After "busy", clients retry.
static std::string errorForClients(const std::exception& error) {
  if (dynamic_cast<const Refusal*>(&error)) return error.what();
  if (dynamic_cast<const Database::Busy*>(&error)) return "busy";
  return "failed";
}

// Adds what clients show all the time to each answer.
static void addStatus(Game& game, const Player& player, Record& answer) {
  answer["__a"] = runtime::toUnsigned(member(player.user(), UserKey::ACHIEVEMENTS));
  answer["__m"] = hasNewMail(game, player);
  const Clan* clan = player.clan();
  if (!clan) return;
  answer["__ct"] = clan->treasury();  // the clan's coins
  answer["__ph"] = runtime::toUnsigned(member(player.user(), UserKey::PENDING_HONOR_X100));
}

void ClientEvents::onRequest(const std::string& player, const Record& request) {
  const std::string name = operationNameOf(request);
  const OperationRow* operation = findOperation(name);
  if (!operation) {
    game_.log.write(player + " sent an unknown request: " + quote(name));
    return sendFailure(player, request, "unknown_request");
  }

  Record result;
  const auto runOperation = [&] {
    // Banned players can still fetch their data, which contains the ban.
    const bool isForbidden = name != "users.fetch_own_data" && !banOf(game_.player(player)).is_null();
    rejectUnless(!isForbidden, "banned");
    result = answerOnce(*operation, {game_, player, request});
    const Player& asker = game_.player(player);
    knownPlayers_[player].isRegular = hasPlayedForAWhile(asker);
    addStatus(game_, asker, result);
  };
  try {
    game_.runTransaction(runOperation, [&] { sendAnswer(player, request, std::move(result)); });
  } catch (const CodedRefusal& refusal) {
    // A normal answer, for which the client has a message
    sendAnswer(player, request, {{"error", refusal.what()}});
  } catch (const std::exception& error) {
    game_.log.write(player + ", " + quote(name) + ": " + messageForLog(error));
    sendFailure(player, request, errorForClients(error));
  }
}

// Sends the answer with the request's id, by which the client finds the function that waits for it.
void ClientEvents::sendAnswer(const std::string& player, const Record& request, Record answer) {
  const Record& requestId = member(request, "__cbid");
  const bool expectsAnswer = !requestId.is_null();
  if (!expectsAnswer) return;
  answer["__cbid"] = requestId;
  // The player's game clock
  answer["__g_time"] = game_.clock.unixTime() - knownPlayers_[player].gameClockStart;
  sessions_.answer(player, std::move(answer));
}

// For the client, "__error" means that the request has failed, and "__noncritical" keeps the session.
void ClientEvents::sendFailure(const std::string& player, const Record& request, const std::string& error) {
  sendAnswer(player, request, {{"__error", error}, {"__noncritical", true}});
}

// Channels

bool ClientEvents::mayRead(const std::string& player, const std::string& channel) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  if (!isChat) return true;  // such as "/arena/room"
  bool isAllowed = false;
  // Players can only be loaded in a transaction.
  game_.runTransaction([&] { isAllowed = game_.chat.mayRead(game_.player(player), channel); });
  return isAllowed;
}

void ClientEvents::onPublish(const std::string& player, const std::string& channel, const Record& data) {
  const bool isChat = channel.starts_with(Chat::channelPrefix);
  // The names of such operations begin with a slash, as in "/arena/command". Others can't be called in this
  // way.
  const OperationRow* operation = channel.starts_with("/") ? findOperation(channel) : nullptr;
  rejectUnless(isChat || operation, "unknown channel");

  Record result;
  const auto handle = [&] {
    Player& sender = game_.player(player);
    rejectUnless(banOf(sender).is_null(), "banned");
    if (isChat) {
      result = game_.chat.handleMessage(sender, channel, data);
    } else {
      result = operation->run({game_, player, data});
    }
  };
  game_.runTransaction(handle, [&] { sessions_.deliver(player, channel.c_str(), std::move(result)); });
}

}  // namespace server
