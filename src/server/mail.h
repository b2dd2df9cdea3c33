// Mail to players, written by the server: requests to join clans, their answers, reports of wars, broadcasts
#pragma once

#include <nlohmann/json.hpp>
#include <string>

#include "runtime/record.h"

namespace server {

class Clan;
class Game;
class Player;

struct Mail {
  struct Sender {
    std::string id, name;
    std::string picture;  // URL of a player's picture, or number of a clan's insignia
  };

  std::string kind;  // a type that the lobby's Mailbox knows: "CLAN_JOIN_REQUEST"
  Sender sender = {};
  runtime::Record attachment = nullptr;  // values for its text, such as {{"clan", tag}}
  runtime::Record resource = nullptr;    // given when it is accepted: {{"type", "coins"}, {"amount", 50}}
};
Mail::Sender senderOf(const Player& player);
Mail::Sender senderOf(const Clan& clan);
Mail::Sender senderIn(const runtime::Record& mail);  // of saved mail, as returned by `mailOf` and `takeMail`

// Call it within Game::runTransaction. Players who are online are notified at once.
//   writeMail(game, clan.leader(),
//             {.kind = "CLAN_JOIN_REQUEST", .sender = senderOf(player), .attachment = {{"clan", tag}}});
void writeMail(Game& game, const std::string& to, const Mail& mail);

// Deletes all mail of this kind that the player got about the clan.
void deleteClanMail(Game& game, const std::string& player, const std::string& kind, const std::string& tag);

// Sends a message to all who have registered by now with this language. `until` is in Unix milliseconds.
void broadcast(Game& game, const std::string& language, const Mail& mail, double until);

// Saves the first mail of a new player: records as in the database, but with texts in both languages.
void fillMailbox(Game& game, const std::string& player, runtime::Record letters);

// Whether there is mail that the player's client hasn't fetched yet
bool hasNewMail(Game& game, const Player& player);
// Call it when the client fetches the mail, before `mailOf`: broadcasts until now get into the mailbox, and
// nothing counts as new any more.
void openMailbox(Game& game, Player& player);

// All mail in the mailbox, newest first
runtime::Record mailOf(Game& game, const Player& player);
// Removes a message from the mailbox and returns it; null if there is none.
runtime::Record takeMail(Game& game, Player& player, const runtime::Record& id);

}  // namespace server
