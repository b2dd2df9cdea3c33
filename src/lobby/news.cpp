#include "lobby/news.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/records.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::member;
using runtime::Record;

News::News(Client& client)
    : client_(client),
      activate_listener_(client.application.stage.activated.add([this] { syncTime(); })),
      resume_listener_(client.loop.resumed.add([this] { recoverFromStandby(); })) {}

// Called after a pause such as standby, in which connections may have been closed without notice.
void News::recoverFromStandby() {
  client_.http.forgetConnections();
  if (client_.server.transport) client_.server.transport->recoverFromStandby();
  repeatTimeSync();
}

// Asks for the server's time when the game returns from the background. Several signals may report the same
// return, so it asks at most once a second.
void News::syncTime() {
  constexpr double min_interval = 1000;  // milliseconds
  const double now = client_.application.clock->unixTime();
  const bool was_just_asked = std::abs(now - time_asked_at_) < min_interval;
  if (!client_.session || was_just_asked) return;

  time_asked_at_ = now;
  // Every answer contains the time, but the server only answers requests that have a callback.
  const auto on_answer = [](const runtime::RecordPtr&) {};
  client_.server.Request("time.sync", Record::object(), on_answer);
}

// Asks in any case, because the last request may have got lost with the connection.
void News::repeatTimeSync() {
  time_asked_at_ = 0;
  syncTime();
}

void News::initServerCallbacks() {
  net::BayeuxServerBackend& connection = *client_.server.transport;
  // Pushes get lost while the connection is broken or the device is in standby.
  const auto catch_up = [this] {
    repeatTimeSync();  // at once, because a lesson or a battle may delay `renewSessionWhenFree`
    client_.requests.renewSessionWhenFree();
  };
  reconnections_ = connection.reconnections.add(catch_up);

  const auto handle_push = [this](const Record& push) {
    const std::string cmd = runtime::toText(member(push, "__cmd"));
    try {
      processServerNotification(cmd, push);
    } catch (const std::exception& error) {
      client_.application.log.write("the push " + cmd + " is invalid: " + error.what());
    }
  };
  notifications_ = connection.notifications.add(handle_push);
}

// Pushes

// Handles a push. `cmd` says what has happened. Other parts of the lobby handle those that aren't listed
// here.
void News::processServerNotification(const std::string& cmd, const Record& data) {
  if (cmd == "resource.add") {
    const std::uint32_t balance = data.at("amount").get<std::uint32_t>();  // the total, not the gain
    const Record& changed_resource = data.at("resource");
    for (const Resource& resource : resources) {
      if (!resource.notifies_client || changed_resource != resource.name) continue;
      client_.session->user.adjust(resource.name, balance);
    }
  } else if (cmd == "clanwar.started") {
    onNewClanWarNotification(data.at("id").get<std::string>());
  } else if (cmd == "clanwar.finished") {
    onActiveClanWarFinished(data.at("clan").get<std::string>());
  } else if (cmd == "mail.received") {
    client_.session->mailbox.has_unfetched_mail = true;
  }
}

// Called when a war of the player's clan has begun. `id` is the war's id.
void News::onNewClanWarNotification(const std::string& id) {
  User& user = client_.session->user;
  const bool is_known = user.activeClanWar == id;
  if (is_known) return;

  Clan* clan = client_.session->user_clan();
  if (clan) clan->onNewClanWar(id);
  user.activeClanWar = id;
  user.activeClanWarRegistration.reset();
  wars_change.dispatch(client_.application.errors);  // calls the listeners; their errors are logged
}

// Called when the clan's war has ended. The text contains the clan's data after the war.
void News::onActiveClanWarFinished(const std::string& raw_clan_json) {
  client_.session->parseAndCacheClan(raw_clan_json);
  client_.session->user.activeClanWar.reset();
  wars_change.dispatch(client_.application.errors);  // calls the listeners; their errors are logged
}

void News::onVipAccountStatusFetched(const Record& answer) {
  client_.session->user.adjustVipStatus(secondsFromMs(answer, "vip_ends_ms"));
}

// Friends

// Loads the player's friends from the social network and shows them.
void News::loadSocialUsermaps() {
  platform::ISocialNetworkAPI& network = *client_.launcher.currentAccount()->social_api;
  const std::weak_ptr<GameSession> session = client_.session;
  // First those who have authorized the game, then all. A list isn't set if the network doesn't answer.
  const auto request_all = [=, &network, this](const std::optional<Users>& authorized_friends) {
    const Users authorized = authorized_friends.value_or(Users());
    const auto show = [=, this](const std::optional<Users>& all_friends) {
      showFriendsAndFindPlayers(session, authorized, all_friends.value_or(Users()));
    };
    network.requestFriendList(show);
  };
  network.requestAppFriendList(request_all);
}

// Friends who have authorized the game may never have played it. So the game server is asked who has, and the
// friends are shown once more.
void News::showFriendsAndFindPlayers(const std::weak_ptr<GameSession>& session, const Users& authorized,
                                     const Users& all) {
  showFriends(session, authorized, all);
  const bool is_session_over = session.lock() != client_.session;
  if (is_session_over || authorized.empty()) return;

  const auto show_players = [=, this](const std::optional<Users>& players) {
    showFriends(session, players.value_or(authorized), all);
  };
  platform::findPlayers(*client_.server.transport, authorized, show_players);
}

// `players` are those friends who play the game. Does nothing if the player has switched to another account
// since the friends were requested in `session`.
void News::showFriends(const std::weak_ptr<GameSession>& session, const Users& players, const Users& all) {
  const std::shared_ptr<GameSession> current = session.lock();
  if (!current || current != client_.session) return;
  current->setFriends(players, all);
  client_.screens.get<Screen_Lobby>().reconstructAppfriendsRibbon(*current);
}

static void storeProfiles(GameSession& session, const std::vector<platform::SocialNetworkUser>& users) {
  for (const platform::SocialNetworkUser& user : users) {
    const bool has_name = !user.first_name.empty() || !user.last_name.empty();
    // A profile without a name mustn't replace one that was loaded in the meantime.
    if (has_name) session.socialuser_map[user.uid] = user;
  }
}

void News::requestSocialUserProfiles(const std::vector<std::string>& uids, std::function<void(bool)> on_end) {
  std::vector<std::string> unknown;
  for (const std::string& uid : uids) {
    const bool is_known = client_.session->socialuser_map.contains(uid);
    if (!is_known) runtime::addOnce(unknown, uid);
  }
  if (unknown.empty()) return on_end(true);

  const std::weak_ptr<GameSession> session = client_.session;
  const auto handle_profiles = [session, on_end = std::move(on_end)](const std::optional<Users>& users) {
    const std::shared_ptr<GameSession> requesting_session = session.lock();  // null after a new login
    if (requesting_session && users) storeProfiles(*requesting_session, *users);
    const bool has_answered = users.has_value();
    on_end(has_answered);
  };
  client_.launcher.currentAccount()->social_api->requestUsers(handle_profiles, unknown);
}

}  // namespace lobby
