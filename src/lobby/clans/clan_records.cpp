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
  std::erase_if(session.cached_users, [&](const auto& known) {
    const auto& [qvuid, player] = known;
    return (player->clanTag == clan->tag) != (clan->findMember(qvuid) != nullptr);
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
    clan ? on_fetched(*clan) : on_failed();
  };
  client.requests.modalCommand("clan", "fetch", {{"tag", tag}, {"full", true}}, std::move(on_answer));
}

void getFullClan(Client& client, const std::string& tag, std::function<void(Clan&)> on_fetched,
                 std::function<void()> on_failed) {
  Clan* known = client.session->cachedClan(tag);
  known && known->hasFullData() ? on_fetched(*known)
                                : fetchFullClan(client, tag, std::move(on_fetched), std::move(on_failed));
}

void modalFetchFullClanWar(Client& client, const std::string& war_id,
                           std::function<void(std::shared_ptr<ClanWar>)> on_fetched,
                           std::function<void()> on_failed) {
  client.requests.modalCommand(
      "clanwar", "fetch", {{"id", war_id}, {"full", true}},
      [&client, on_fetched = std::move(on_fetched),
       on_failed = std::move(on_failed)](const RecordPtr& answer) {
        std::shared_ptr<ClanWar> clanwar;
        const std::string error = answer ? runtime::toText(member(*answer, "error")) : "";
        if (!error.empty()) {
          client.application.log.write("unknown clan war: " + error);
        } else if (answer) {
          client.application.errors.guard([&] {
            clanwar = std::make_shared<ClanWar>(runtime::parse(runtime::toText(member(*answer, "clanwar"))));
          });
        }
        if (clanwar) return on_fetched(std::move(clanwar));
        on_failed();
        if (error != "no_war") return showClanWarLoadingError(client);
        showClanError(client, client.language.tr("Повтор этой войны уже не хранится.",
                                                 "The replay of this war is no longer kept."));
      });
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
