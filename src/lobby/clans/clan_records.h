// What the clan features share: reading the server's records of clans and wars, prices, and errors.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "runtime/record.h"

namespace lobby {

class Clan;
class ClanWar;
class Client;

// Reads the "clan" of an answer into the session. Returns null if that fails; then the player is notified,
// and the clan's previous data stay. Removes cached players who have joined or left the clan since, so that
// they are fetched again.
Clan* readClan(Client& client, const runtime::Record& answer);

// Fetches the clan with its members and calls `on_fetched`, or `on_failed` if that fails.
void fetchClan(
    Client& client, const std::string& tag, std::function<void(Clan& clan)> on_fetched,
    std::function<void()> on_failed = [] {});
// For views that may be a little outdated: calls `on_fetched` at once if the members are cached.
void fetchClanUnlessCached(
    Client& client, const std::string& tag, std::function<void(Clan& clan)> on_fetched,
    std::function<void()> on_failed = [] {});

// Fetches a war with its map, players and history. If that fails, the player is notified.
void modalFetchFullClanWar(
    Client& client, const std::string& war_id,
    std::function<void(std::shared_ptr<ClanWar> clanwar)> on_fetched,
    std::function<void()> on_failed = [] {});
void showClanWarLoadingError(Client& client);

// A price of the clan's shop or altar after the discount that the building's level gives
std::uint32_t discountedPrice(std::uint32_t full_price, std::uint32_t discount_percents);

// A notice that something went wrong
void showClanError(Client& client, std::string_view text, std::function<void()> on_close = {});

}  // namespace lobby
