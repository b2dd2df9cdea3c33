#include "lobby/people/player_lookup.h"

#include <nlohmann/json.hpp>

#include "core/packed_records.h"
#include "lobby/client.h"
#include "lobby/data/records.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::Done, runtime::member, runtime::Record, runtime::toText;

PlayerLookup::PlayerLookup(Client& client) : client_(client) {
  client.navigator.fetchAndShowPlayerLookup = [this](const std::string& qvuid, const Done& on_close) {
    fetchAndShowPlayerLookup(qvuid, on_close);
  };
}

void PlayerLookup::fetchAndShowPlayerLookup(const std::string& qvuid, Done on_close) {
  User* cached_player = cachedPlayer(qvuid);
  if (cached_player) return show(*cached_player, on_close);

  const auto on_answer = [this, qvuid, on_close](const runtime::RecordPtr& answer) {
    User* player = nullptr;
    const bool exists = answer && !answer->contains("error");
    if (exists) {
      // Logs an error if the record is broken. `player` stays null then.
      client_.application.errors.guard([&] { player = &readAndCache(qvuid, *answer); });
    }
    if (player) {
      show(*player, on_close);
    } else {
      on_close();
    }
  };
  client_.requests.modalServerRequest("users.fetch", {{"qvuid", qvuid}, {"fetch_clan", true}}, on_answer);
}

// Returns null if the player or the player's clan has to be fetched.
User* PlayerLookup::cachedPlayer(const std::string& qvuid) const {
  GameSession& session = *client_.session;
  // Players see their own record, because they can collect rewards there.
  if (qvuid == session.user.qvuid()) return &session.user;

  const auto found = session.cached_users.find(qvuid);
  if (found == session.cached_users.end()) return nullptr;
  constexpr double longest_age = 30;  // seconds
  const bool is_outdated = client_.loop.clock.exceeded(fetch_times_.at(qvuid), longest_age);
  if (is_outdated) return nullptr;

  User& player = *found->second;
  const bool is_clan_missing = player.clanTag && !session.cachedClan(*player.clanTag);
  if (is_clan_missing) return nullptr;
  return &player;
}

// Replaces an older record of this player (whose id is `qvuid`). The dialog that showed it has closed.
User& PlayerLookup::readAndCache(const std::string& qvuid, const Record& answer) {
  GameSession& session = *client_.session;
  auto player = std::make_unique<User>(session);
  Faults faults;
  const Record record = core::DecompressJSON(toText(member(answer, "user")));
  player->init(qvuid, record, faults);
  faults.throwIfAny();
  player->initPersonalData(runtime::parse(toText(member(answer, "pdata"))));
  player->adjustVipStatus(secondsFromMs(answer, "vip_ends_ms"));
  const Record& clan = member(answer, "clan");  // null if the player is in no clan
  if (!clan.is_null()) session.parseAndCacheClan(toText(clan));

  std::unique_ptr<User>& cached_user = session.cached_users[qvuid];
  cached_user = std::move(player);
  fetch_times_[qvuid] = client_.loop.clock.now();
  return *cached_user;
}

void PlayerLookup::show(User& player, const Done& on_close) {
  Dialog_PlayerLookup& dialog = client_.dialogs.get<Dialog_PlayerLookup>();
  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog, on_close);
  frame.onClick(dialog.btn_achievements, [this, &player] { client_.navigator.showAchievements(player); });
  frame.closeOnClick(dialog.btn_clan_kick, dialog,
                     [this, qvuid = player.qvuid(), on_close] { kick(qvuid, on_close); });
  frame.onClick(dialog.btn_admin_goto, [this, url = player.personalData().profile_url] {
    // These addresses come from other players' clients, so only web pages are opened.
    const bool is_web_page = url.starts_with("https://") || url.starts_with("http://");
    if (is_web_page) client_.device.openURL(url);
  });

  const GameSession& session = *client_.session;
  const Clan* clan = nullptr;
  if (player.clanTag) clan = session.cachedClan(*player.clanTag);
  dialog.fillup(player, clan, session);
  frame.showModalDialog(dialog);
}

// Banishes the player from the clan, if the leader confirms it.
void PlayerLookup::kick(const std::string& qvuid, const Done& on_close) {
  const auto on_result = [this, qvuid, on_close](bool yes) {
    if (yes) {
      client_.navigator.kickClanMember(qvuid, on_close);
    } else {
      on_close();
    }
  };
  const std::string_view question =
      client_.language.tr("Вы действительно хотите выгнать этого игрока из клана?",
                          "Do you really want to banish this player from the clan?");
  client_.messages.showConfirmationBox(client_.language.tr(captions::confirm), question, on_result);
}

}  // namespace lobby
