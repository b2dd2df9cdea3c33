#include "lobby/news.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/records.h"
#include "lobby/rules/resources.h"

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

}  // namespace lobby
