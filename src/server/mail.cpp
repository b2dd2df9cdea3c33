#include "server/mail.h"

#include <algorithm>

#include "core/formats.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/game.h"
#include "server/login_record.h"
#include "server/secret.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;
using Table = server::Database::Table;

namespace server {

// Mail is saved in one list for each player, newest first; broadcasts are saved once for all players.

static constexpr std::size_t mostMails = 200;
static constexpr char broadcasts[] = "broadcasts";

static Record lettersTo(Game& game, const std::string& player) {
  return game.database.find(Table::mailboxes, player).value_or(Record::array());
}

static Record letter(const Game& game, const Mail& mail) {
  return {{"id", secretText()},
          {"time", game.clock.unixTime()},
          {"kind", mail.kind},
          {"sender", {mail.sender.id, mail.sender.name, mail.sender.picture}},
          {"attachment", mail.clan.empty() ? mail.attachment : Record{{"clan", mail.clan}}},
          {"resource", mail.resource},
          {"clan", mail.clan}};
}

Mail::Sender senderOf(const Player& player) {
  return {player.id, player.name(),
          toText(member(member(player.session(), UserKey::PERSONAL_DATA), "avatar_url"))};
}

Mail::Sender senderOf(const Clan& clan) { return {"", clan.tag(), std::to_string(clan.insignia())}; }

// Writing

void writeMail(Game& game, const std::string& to, const Mail& mail) {
  game.player(to).session()[LoginKey::HAS_MAIL_TO_FETCH] = true;
  Record letters = lettersTo(game, to);
  letters.insert(letters.begin(), letter(game, mail));
  if (letters.size() > mostMails) {  // removes the oldest one without a gift
    const auto useless = std::find_if(letters.rbegin(), letters.rend(),
                                      [](const Record& old) { return old["resource"].is_null(); });
    if (useless != letters.rend()) letters.erase(std::next(useless).base());
  }
  game.database.save(Table::mailboxes, to, letters);
  game.push(to, {{"__cmd", "mail.received"}});
}

void broadcast(Game& game, const std::string& language, const Mail& mail, double until) {
  Record all = game.database.find(Table::state, broadcasts).value_or(Record::array()),
         standing = Record::array();
  // Broadcasts are deleted a day after they have expired, since clients may still show them until then.
  const double yesterday = game.clock.unixTime() - core::MS_IN_DAY;
  std::ranges::copy_if(all, std::back_inserter(standing),
                       [&](const Record& old) { return old["until"] > yesterday; });
  Record sent = letter(game, mail);
  sent["language"] = language;
  sent["until"] = until;
  standing.insert(standing.begin(), std::move(sent));
  game.database.save(Table::state, broadcasts, standing);
}

void fillMailbox(Game& game, const std::string& player, Record letters) {
  const std::string language = toText(member(game.player(player).record, "language"));
  setDates(letters, game.clock.unixTime());
  for (Record& mail : letters) {
    for (const char* none : {"attachment", "resource"}) mail.emplace(none, nullptr);
    mail["id"] = secretText();
    if (mail["attachment"].is_null()) continue;
    Record& text = mail["attachment"]["text"];
    if (text.is_object()) text = text[language == "ru" ? "ru" : "en"];
    if (text.is_null()) mail["attachment"].erase("text");
  }
  game.database.save(Table::mailboxes, player, letters);
  game.player(player).session()[LoginKey::HAS_MAIL_TO_FETCH] = !letters.empty();
}

// Reading

// Broadcasts that had reached the player at that time, without accepted and deleted ones
static Record broadcastsTo(Game& game, const Player& player, double time) {
  Record reaching = Record::array();
  const std::optional<Record> all = game.database.find(Table::state, broadcasts);
  for (const Record& sent : all.value_or(Record::array())) {
    if (sent["time"] <= time && sent["until"] > time && sent["time"] > player.registered() &&
        sent["language"] == member(player.record, "language") &&
        !member(player.record, "broadcasts_done").contains(toText(sent["id"]))) {
      reaching.push_back(sent);
    }
  }
  return reaching;
}

// Broadcasts that the player has seen can be accepted until the mail is fetched again.
static Record broadcastsSeenBy(Game& game, const Player& player) {
  return broadcastsTo(game, player, toNumber(member(player.record, "mail_fetched")));
}

bool hasNewMail(Game& game, const Player& player) {
  if (member(player.session(), LoginKey::HAS_MAIL_TO_FETCH) == true) return true;
  const double fetched = toNumber(member(player.record, "mail_fetched"));
  return std::ranges::any_of(broadcastsTo(game, player, game.clock.unixTime()),
                             [&](const Record& sent) { return sent["time"] > fetched; });
}

Record mailOf(Game& game, const Player& player) {
  Record letters = lettersTo(game, player.id);
  for (Record& sent : broadcastsSeenBy(game, player)) letters.push_back(std::move(sent));
  std::stable_sort(letters.begin(), letters.end(), [](const Record& one, const Record& other) {
    return toNumber(one["time"]) > toNumber(other["time"]);
  });
  return letters;
}

void markMailFetched(Game& game, Player& player) {
  player.session()[LoginKey::HAS_MAIL_TO_FETCH] = false;
  player.record["mail_fetched"] = game.clock.unixTime();
}

Record takeMail(Game& game, Player& player, const Record& id) {
  const auto isMeant = [&](const Record& mail) { return mail["id"] == id; };
  Record letters = lettersTo(game, player.id);
  if (const auto found = std::ranges::find_if(letters, isMeant); found != letters.end()) {
    Record mail = std::move(*found);
    letters.erase(found);
    game.database.save(Table::mailboxes, player.id, letters);
    return mail;
  }
  const Record reaching = broadcastsSeenBy(game, player);
  const auto found = std::ranges::find_if(reaching, isMeant);
  if (found == reaching.end()) return nullptr;
  // Ids of accepted and deleted broadcasts. Those of broadcasts that don't exist any more are dropped.
  Record done = Record::object();
  const std::optional<Record> all = game.database.find(Table::state, broadcasts);
  for (const Record& sent : *all) {
    const std::string sentId = toText(sent["id"]);
    if (isMeant(sent) || member(player.record, "broadcasts_done").contains(sentId)) done[sentId] = true;
  }
  player.record["broadcasts_done"] = std::move(done);
  return *found;
}

}  // namespace server
