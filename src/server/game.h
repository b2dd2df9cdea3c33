// The game behind the server. All its parts get a reference to it: they load and change players and clans in
// its transactions, and find each other by it.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/timer.h"
#include "server/arena.h"
#include "server/calendar.h"
#include "server/chat.h"
#include "server/clan.h"
#include "server/clan_wars.h"
#include "server/database.h"
#include "server/duels.h"
#include "server/pictures.h"
#include "server/player.h"
#include "server/ranking.h"
#include "server/replays.h"
#include "server/rules.h"
#include "server/running_duels.h"

namespace server {

class Game {
 public:
  // The players' clients. By default, none is connected.
  struct Clients {
    // Sends to one player, or to all subscribers of a channel
    using Send = std::function<void(const std::string& receiver, runtime::Record data)>;
    Send push = [](const auto&, const auto&) {};
    Send publish = [](const auto&, const auto&) {};
    // Ends the subscription of a player who doesn't belong to the channel any more.
    std::function<void(const std::string& player, const std::string& channel)> unsubscribe =
        [](const auto&, const auto&) {};
    std::function<bool(const std::string& player)> online = [](const auto&) { return false; };
    // Whether the player is offline, or has probably lost the connection
    std::function<bool(const std::string& player)> isSilent = [](const auto&) { return true; };
    // Returns the id of the client's run that has logged in last, since players may have several devices.
    std::function<std::string(const std::string& player)> clientRunOf = [](const auto&) { return ""; };
  };
  struct Logs {
    runtime::Log& limited;  // drops lines if a client causes too many
    runtime::Log& full;
  };
  Game(const Rules& rules, Database& database, const runtime::Clock& clock, runtime::Timers& timers,
       Logs logs, Clients clients);

  // A transaction. Players are saved after the changes, then the answer is sent, and then the pushes. If
  // `changes` or the saving throws, nothing has changed.
  void runTransaction(
      const std::function<void()>& changes, const std::function<void()>& answer = [] {});
  // Makes the changes in a transaction after this time. If they can't be saved, it retries.
  [[nodiscard]] runtime::DelayedCall after(double milliseconds, std::function<void()> changes);

  // Call these functions only within `runTransaction`, which saves the players and clans that they return.
  Player& player(const std::string& id);  // throws a Refusal if there is no such player
  Clan* clan(const std::string& tag);     // null if there is no such clan
  Clan& addClan(runtime::Record clan);    // saves a new clan, whose tag is in its record
  void push(const std::string& player, runtime::Record data);
  void publish(const std::string& channel, runtime::Record data);
  // The function is called if the transaction fails, to restore values outside of the database.
  void onRollback(std::function<void()> call);

  // A random number from 0 to `end` - 1, which nobody can predict from earlier ones
  std::uint32_t randomBelow(std::size_t end);

  const Rules& rules;
  Database& database;
  const runtime::Clock& clock;
  runtime::Log& log;      // for lines that clients cause: drops them if there are too many
  runtime::Log& fullLog;  // for lines that mustn't be lost
  const Clients clients;

  Duels duels{*this};
  RunningDuels runningDuels{*this, std::bind_front(&Duels::finish, &duels)};
  Arena arena{*this};
  const Calendar calendar{rules, clock};
  Chat chat{*this};
  Ranking ranking{*this};
  ClanWars wars{*this};
  Replays replays{*this};
  Pictures pictures{rules, log};

 private:
  void changeDatabase(const std::function<void()>& changes);
  void savePlayersAndClans();
  void unsubscribeFromFormerClans();
  void sendMessages();
  Clan* clanOf(const Player& player);
  void fetchRandomNumbers();

  runtime::Timers& timers_;
  std::vector<std::uint32_t> randomNumbers_;  // not used yet

  // Of the current transaction
  std::map<std::string, Player> players_;
  std::map<std::string, Clan> clans_;
  std::vector<std::function<void()>> onRollback_;
  struct Message {
    const Clients::Send& send;  // `clients.push` or `clients.publish`
    std::string receiver;
    runtime::Record data;
  };
  std::vector<Message> outbox_;  // sent after the transaction
};

}  // namespace server
