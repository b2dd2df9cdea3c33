// The server's records of clans, as the whole area takes them over.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "runtime/record.h"

namespace lobby {

class Clan;
class ClanWar;
class Client;

// Takes the "clan" of an answer over into the session. Null: it can't be read; the player is told so, and
// what was known of the clan stays. Players whom somebody looked up earlier are asked for again if they have
// joined or left the clan since.
Clan* takeClan(Client& client, const runtime::Record& answer);

// Asks the server for the clan with its members, and calls `then`, or `otherwise` if it can't be had.
void fetchFullClan(
    Client& client, const std::string& tag, std::function<void(Clan& clan)> then,
    std::function<void()> otherwise = [] {});
// The same, but asks only if the members aren't known yet.
void needFullClan(
    Client& client, const std::string& tag, std::function<void(Clan& clan)> then,
    std::function<void()> otherwise = [] {});

// Asks for a war with its map, players and history. If it can't be had, the player is told so.
void modalFetchFullClanWar(
    Client& client, const std::string& war_id, std::function<void(std::shared_ptr<ClanWar> clanwar)> then,
    std::function<void()> otherwise = [] {});
void showClanWarLoadingError(Client& client);

// A notice that something went wrong
void showClanError(Client& client, std::string_view text, std::function<void()> on_close = {});

}  // namespace lobby
