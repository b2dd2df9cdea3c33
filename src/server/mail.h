// Letters to players. Only the server writes them: clans' requests and answers, reports of wars, broadcasts.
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
    std::string picture;  // of a clan: the code of its sign, as a number
  };

  std::string kind;  // as the lobby's Mailbox knows them: "CLAN_JOIN_REQUEST"
  Sender sender = {};
  runtime::Record attachment = nullptr;  // the facts that its text tells
  runtime::Record resource = nullptr;    // goods for who accepts it: {{"type", "coins"}, {"amount", 50}}
  std::string clan = "";  // in place of other facts: his request to join, its answer, his exclusion
};
Mail::Sender senderOf(const Player& player);
Mail::Sender senderOf(const Clan& clan);

// Within a change of the game. Whoever plays is told at once that there is mail.
//   writeMail(game, clan.leader(), {.kind = "CLAN_JOIN_REQUEST", .sender = senderOf(player), .clan = tag});
void writeMail(Game& game, const std::string& to, const Mail& mail);

// One letter for everybody who plays in this language and has registered by now, until a date
void broadcast(Game& game, const std::string& language, const Mail& mail, double until);

// What a new player finds in his box: letters as they are stored, texts in both languages
void fillMailbox(Game& game, const std::string& player, runtime::Record letters);

// All that he can read, newest first
runtime::Record mailOf(Game& game, const Player& player);
void markMailRead(Game& game, Player& player);  // he has seen all of it
// Takes a letter out of his box; null: there is none.
runtime::Record takeMail(Game& game, Player& player, const runtime::Record& id);

bool hasNewMail(Game& game, const Player& player);

}  // namespace server
