// Mail to players. Only the server writes it: requests to join clans and their answers, reports of wars,
// broadcasts.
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
  runtime::Record attachment = nullptr;  // values for its text
  runtime::Record resource = nullptr;    // given when it is accepted: {{"type", "coins"}, {"amount", 50}}
  // The clan's tag, if the mail is a request to join, its answer, or an exclusion. Such mail has no other
  // attachment.
  std::string clan = "";
};
Mail::Sender senderOf(const Player& player);
Mail::Sender senderOf(const Clan& clan);
Mail::Sender senderIn(const runtime::Record& mail);  // of saved mail, as returned by `mailOf` and `takeMail`

// Call it within Game::change. Players who are online are notified at once.
//   writeMail(game, clan.leader(), {.kind = "CLAN_JOIN_REQUEST", .sender = senderOf(player), .clan = tag});
void writeMail(Game& game, const std::string& to, const Mail& mail);

// Sends a message to all players with this language who have registered by now. It expires at `until`, in
// Unix time.
void broadcast(Game& game, const std::string& language, const Mail& mail, double until);

// Saves the first mail of a new player. `letters` are records as in the database, but with texts in both
// languages.
void fillMailbox(Game& game, const std::string& player, runtime::Record letters);

// All mail that the player can read, newest first
runtime::Record mailOf(Game& game, const Player& player);
void markMailFetched(Game& game, Player& player);
// Removes a message from the mailbox and returns it; null if there is none.
runtime::Record takeMail(Game& game, Player& player, const runtime::Record& id);

bool hasNewMail(Game& game, const Player& player);

}  // namespace server
