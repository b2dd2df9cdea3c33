#include "lobby/clans/clan_records.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr;

Clan* takeClan(Client& client, const Record& answer) {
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

void fetchFullClan(Client& client, const std::string& tag, std::function<void(Clan&)> then,
                   std::function<void()> otherwise) {
  client.requests.modalCommand(
      "clan", "fetch", {{"tag", tag}, {"full", true}},
      [&client, then = std::move(then), otherwise = std::move(otherwise)](const RecordPtr& answer) {
        Clan* clan = nullptr;
        if (answer && answer->contains("clan")) {
          clan = takeClan(client, *answer);
        } else {
          client.gui.sounds.Play("gui_cancel");
        }
        clan ? then(*clan) : otherwise();
      });
}

void needFullClan(Client& client, const std::string& tag, std::function<void(Clan&)> then,
                  std::function<void()> otherwise) {
  Clan* known = client.session->cachedClan(tag);
  known && known->hasFullData() ? then(*known)
                                : fetchFullClan(client, tag, std::move(then), std::move(otherwise));
}

void showClanError(Client& client, std::string_view text, std::function<void()> on_close) {
  client.requests.showNoticeBox(client.language.tr("ОШИБКА", "ERROR"), text, std::move(on_close));
}

}  // namespace lobby
