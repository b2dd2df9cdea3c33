#include "lobby/clans/clan_records.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/clan_war.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr;

Clan* readClan(Client& client, const Record& answer) {
  GameSession& session = *client.session;
  Clan* clan = nullptr;
  client.application.errors.guard(
      [&] { clan = &session.parseAndCacheClan(runtime::toText(member(answer, "clan"))); });
  if (!clan) {
    showClanError(client, client.language.tr("Не удалось прочесть данные клана. Попробуйте позже.",
                                             "The clan's record can't be read. Please try again later."));
    return nullptr;
  }
  if (!clan->hasFullData()) return clan;
  std::erase_if(session.cached_users, [&](const auto& cached_user) {
    const auto& [qvuid, player] = cached_user;
    const bool wasMember = player->clanTag == clan->tag;
    const bool isMember = clan->findMember(qvuid) != nullptr;
    return wasMember != isMember;
  });
  return clan;
}

void fetchFullClan(Client& client, const std::string& tag, std::function<void(Clan&)> on_fetched,
                   std::function<void()> on_failed) {
  auto on_answer = [&client, on_fetched = std::move(on_fetched),
                    on_failed = std::move(on_failed)](const RecordPtr& answer) {
    Clan* clan = nullptr;
    if (answer && answer->contains("clan")) {
      clan = readClan(client, *answer);
    } else {
      client.gui.sounds.Play("gui_cancel");
    }
    if (!clan) return on_failed();
    on_fetched(*clan);
  };
  client.requests.modalCommand("clan", "fetch", {{"tag", tag}, {"full", true}}, std::move(on_answer));
}

void getFullClan(Client& client, const std::string& tag, std::function<void(Clan&)> on_fetched,
                 std::function<void()> on_failed) {
  Clan* cached_clan = client.session->cachedClan(tag);
  if (cached_clan && cached_clan->hasFullData()) return on_fetched(*cached_clan);
  fetchFullClan(client, tag, std::move(on_fetched), std::move(on_failed));
}

// Returns null if the record is broken.
static std::shared_ptr<ClanWar> readClanWar(Client& client, const Record& answer) {
  std::shared_ptr<ClanWar> clanwar;
  client.application.errors.guard([&] {
    clanwar = std::make_shared<ClanWar>(runtime::parse(runtime::toText(member(answer, "clanwar"))));
  });
  return clanwar;
}

void modalFetchFullClanWar(Client& client, const std::string& war_id,
                           std::function<void(std::shared_ptr<ClanWar>)> on_fetched,
                           std::function<void()> on_failed) {
  auto on_answer = [&client, on_fetched = std::move(on_fetched),
                    on_failed = std::move(on_failed)](const RecordPtr& answer) {
    const std::string error = answer ? runtime::toText(member(*answer, "error")) : "";
    if (!error.empty()) client.application.log.write("unknown clan war: " + error);
    const bool hasWar = answer && error.empty();
    std::shared_ptr<ClanWar> clanwar = hasWar ? readClanWar(client, *answer) : nullptr;
    if (clanwar) return on_fetched(std::move(clanwar));

    on_failed();
    if (error != "no_war") return showClanWarLoadingError(client);
    showClanError(client, client.language.tr("Повтор этой войны уже не хранится.",
                                             "The replay of this war is no longer kept."));
  };
  client.requests.modalCommand("clanwar", "fetch", {{"id", war_id}, {"full", true}}, std::move(on_answer));
}

void showClanWarLoadingError(Client& client) {
  showClanError(client,
                client.language.tr("К сожалению, не удалось загрузить сражение, попробуйте чуть позже.",
                                   "The clan war could not be loaded. Please try again later."));
}

void showClanError(Client& client, std::string_view text, std::function<void()> on_close) {
  client.requests.showNoticeBox(client.language.tr(captions::error), text, std::move(on_close));
}

}  // namespace lobby
