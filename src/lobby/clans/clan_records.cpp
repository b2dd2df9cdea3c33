#include "lobby/clans/clan_records.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/clan_war.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// Removes cached players who have joined or left the clan since they were fetched.
static void removeOutdatedPlayers(GameSession& session, Clan& clan) {
  std::erase_if(session.cached_users, [&clan](const auto& cached_user) {
    const auto& [qvuid, player] = cached_user;
    const bool was_member = player->clanTag == clan.tag;
    const bool is_member = clan.findMember(qvuid) != nullptr;
    return was_member != is_member;
  });
}

Clan* readClan(Client& client, const Record& answer) {
  GameSession& session = *client.session;
  Clan* clan = nullptr;
  client.application.errors.guard([&] {  // logs exceptions; `clan` then stays null
    const std::string json = toText(member(answer, "clan"));
    clan = &session.parseAndCacheClan(json);
  });
  if (!clan) {
    showClanError(client, client.language.tr("Не удалось прочесть данные клана. Попробуйте позже.",
                                             "The clan's record can't be read. Please try again later."));
    return nullptr;
  }
  if (clan->hasFullData()) removeOutdatedPlayers(session, *clan);
  return clan;
}

void fetchClan(Client& client, const std::string& tag, std::function<void(Clan&)> on_fetched,
               std::function<void()> on_failed) {
  const auto on_answer = [&client, on_fetched, on_failed](const RecordPtr& answer) {
    Clan* clan = nullptr;
    if (answer && answer->contains("clan")) {
      clan = readClan(client, *answer);
    } else {
      client.gui.sounds.Play("gui_cancel");
    }
    if (!clan) return on_failed();
    on_fetched(*clan);
  };
  client.requests.modalCommand("clan", "fetch", {{"tag", tag}, {"full", true}}, on_answer);
}

void fetchClanUnlessCached(Client& client, const std::string& tag, std::function<void(Clan&)> on_fetched,
                           std::function<void()> on_failed) {
  Clan* cached_clan = client.session->cachedClan(tag);
  const bool has_members = cached_clan && cached_clan->hasFullData();
  if (has_members) return on_fetched(*cached_clan);
  fetchClan(client, tag, on_fetched, on_failed);
}

// Returns null if the answer contains no war, or a broken record.
static std::shared_ptr<ClanWar> readClanWar(Client& client, const Record& answer) {
  const Record& error = member(answer, "error");
  if (!error.is_null()) {
    client.application.log.write("unknown clan war: " + toText(error));
    return nullptr;
  }
  std::shared_ptr<ClanWar> clanwar;
  client.application.errors.guard([&] {  // logs exceptions; `clanwar` then stays null
    const std::string json = toText(member(answer, "clanwar"));
    clanwar = std::make_shared<ClanWar>(runtime::parse(json));
  });
  return clanwar;
}

void modalFetchFullClanWar(Client& client, const std::string& war_id,
                           std::function<void(std::shared_ptr<ClanWar>)> on_fetched,
                           std::function<void()> on_failed) {
  const auto on_answer = [&client, on_fetched, on_failed](const RecordPtr& answer) {
    const std::shared_ptr<ClanWar> clanwar = answer ? readClanWar(client, *answer) : nullptr;
    if (clanwar) return on_fetched(clanwar);

    on_failed();
    const bool is_deleted = answer && toText(member(*answer, "error")) == "no_war";
    if (is_deleted) {
      showClanError(client, client.language.tr("Повтор этой войны уже не хранится.",
                                               "The replay of this war is no longer kept."));
    } else {
      showClanWarLoadingError(client);
    }
  };
  client.requests.modalCommand("clanwar", "fetch", {{"id", war_id}, {"full", true}}, on_answer);
}

void showClanWarLoadingError(Client& client) {
  showClanError(client,
                client.language.tr("К сожалению, не удалось загрузить сражение, попробуйте чуть позже.",
                                   "The clan war could not be loaded. Please try again later."));
}

std::uint32_t discountedPrice(std::uint32_t full_price, std::uint32_t discount_percents) {
  const std::uint32_t percents_to_pay = 100 - std::min(discount_percents, 100u);
  return full_price * percents_to_pay / 100;
}

void showClanError(Client& client, std::string_view text, std::function<void()> on_close) {
  client.messages.showNoticeBox(client.language.tr(captions::error), text, std::move(on_close));
}

}  // namespace lobby
