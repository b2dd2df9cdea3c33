#include "lobby/people/player_lookup.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/data/records.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/rules/enums.h"
#include "lobby/vip_gate.h"

namespace lobby {

using runtime::Done, runtime::member, runtime::Record, runtime::toText;

PlayerLookup::PlayerLookup(Client& client) : client_(client) {
  client.navigator.fetchAndShowPlayerLookup = [this](const std::string& qvuid, const Done& on_close) {
    fetchAndShowPlayerLookup(qvuid, on_close);
  };
}

void PlayerLookup::fetchAndShowPlayerLookup(const std::string& qvuid, Done on_close) {
  GameSession& session = *client_.session;
  // Players see their own record, because they can collect rewards there.
  if (qvuid == session.user.qvuid()) return show(session.user, on_close);
  const auto cached_user = session.cached_users.find(qvuid);
  if (cached_user != session.cached_users.end()) {
    User& player = *cached_user->second;
    const bool isClanMissing = player.clanTag && !session.cachedClan(*player.clanTag);
    if (!isClanMissing) return show(player, on_close);
  }
  const auto on_answer = [this, qvuid, on_close](const runtime::RecordPtr& answer) {
    User* player = nullptr;
    client_.application.errors.guard([&] {
      if (answer && !answer->contains("error")) player = &readAndCache(qvuid, *answer);
    });
    if (!player) return on_close();
    show(*player, on_close);
  };
  client_.requests.modalServerRequest("users.fetch", {{"qvuid", qvuid}, {"fetch_clan", true}}, on_answer);
}

// Replaces an older record of this player (whose id is `qvuid`). The dialog that showed it has closed.
User& PlayerLookup::readAndCache(const std::string& qvuid, const Record& answer) {
  GameSession& session = *client_.session;
  auto player = std::make_unique<User>(session);
  Faults faults;
  player->init(qvuid, core::DecompressJSON(toText(member(answer, "user"))), faults);
  faults.throwIfAny();
  player->initPersonalData(runtime::parse(toText(member(answer, "pdata"))));
  player->adjustVipStatus(secondsFromMs(answer, "vip_ends_ms"));
  const Record& clan = member(answer, "clan");
  if (!clan.is_null()) session.parseAndCacheClan(toText(clan));

  std::unique_ptr<User>& cached_user = session.cached_users[qvuid];
  cached_user = std::move(player);
  return *cached_user;
}

void PlayerLookup::show(User& player, const Done& on_close) {
  Dialog_PlayerLookup& dialog = client_.dialogs.get<Dialog_PlayerLookup>();
  const GameSession& session = *client_.session;
  client_.frame.closeOnClick(dialog.btn_close, dialog, on_close);
  client_.frame.onClick(dialog.btn_achievements,
                        [this, &player] { client_.navigator.showAchievements(player); });
  client_.frame.closeOnClick(dialog.btn_clan_kick, dialog,
                             [this, qvuid = player.qvuid(), on_close] { kick(qvuid, on_close); });
  client_.frame.onClick(dialog.btn_admin_goto, [this, url = player.personalData().profile_url] {
    // These addresses come from other players' clients, so only web pages are opened.
    if (url.starts_with("https://") || url.starts_with("http://")) client_.device.openURL(url);
  });
  dialog.fillup(player, player.clanTag ? session.cachedClan(*player.clanTag) : nullptr, session);
  client_.frame.showModalDialog(dialog);
}

void PlayerLookup::kick(const std::string& qvuid, const Done& on_close) {
  const auto askAndKick = [this, qvuid, on_close] {
    client_.requests.showConfirmationBox(
        client_.language.tr(captions::confirm),
        client_.language.tr("Вы действительно хотите выгнать этого игрока из клана?",
                            "Do you really want to banish this player from the clan?"),
        [this, qvuid, on_close](bool yes) {
          if (!yes) return on_close();
          client_.navigator.kickClanMember(qvuid, on_close);
        });
  };
  checkVipStatusForClanManagement(client_, askAndKick, /*on_refused=*/on_close);
}

}  // namespace lobby
