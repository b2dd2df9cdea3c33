#include "server/mail.h"

#include <algorithm>

#include "core/durations.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/game.h"
#include "server/model_players.h"
#include "server/secret.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;
using Table = server::Database::Table;

namespace server {

// Mail is saved in one list for each player, newest first; broadcasts are saved once for all players.

static constexpr std::size_t mostMails = 200;
static constexpr char broadcasts[] = "broadcasts";

static Record mailboxOf(Game& game, const std::string& player) {
  return game.database.find(Table::mailboxes, player).value_or(Record::array());
}

static Record allBroadcasts(Game& game) {
  return game.database.find(Table::state, broadcasts).value_or(Record::array());
}

static Record newMailRecord(const Game& game, const Mail& mail) {
  return {{"id", randomSecret()},
          {"time", game.clock.unixTime()},
          {"kind", mail.kind},  // such as "CLAN_JOIN_REQUEST"
          {"sender", {mail.sender.id, mail.sender.name, mail.sender.picture}},
          {"attachment", mail.attachment},
          {"resource", mail.resource},
          {"clan", toText(member(mail.attachment, "clan"))}};  // older mail has it only here
}

Mail::Sender senderIn(const Record& mail) {
  const Record& sender = mail["sender"];
  return {.id = toText(sender[0]), .name = toText(sender[1]), .picture = toText(sender[2])};
}

Mail::Sender senderOf(const Player& player) {
  const Record& publicProfile = member(player.session(), UserKey::PERSONAL_DATA);
  const std::string picture = toText(member(publicProfile, "avatar_url"));
  return {.id = player.id, .name = player.name(), .picture = picture};
}

Mail::Sender senderOf(const Clan& clan) {
  return {.id = "", .name = clan.tag(), .picture = std::to_string(clan.insignia())};
}

// Writing

// Mail with gifts is never removed, even if the mailbox then exceeds its limit.
static void removeOldestWithoutGift(Record& mails) {
  for (std::size_t end = mails.size(); end > 0; --end) {  // the oldest is the last one
    const std::size_t oldest = end - 1;
    const bool hasGift = !mails[oldest]["resource"].is_null();
    if (hasGift) continue;
    mails.erase(oldest);
    return;
  }
}

void writeMail(Game& game, const std::string& to, const Mail& mail) {
  game.player(to).session()[LoginKey::HAS_MAIL_TO_FETCH] = true;
  Record mails = mailboxOf(game, to);
  mails.insert(mails.begin(), newMailRecord(game, mail));
  if (mails.size() > mostMails) removeOldestWithoutGift(mails);
  game.database.save(Table::mailboxes, to, mails);
  game.push(to, {{"__cmd", "mail.received"}});  // notifies the player's client
}

void deleteClanMail(Game& game, const std::string& player, const std::string& kind, const std::string& tag) {
  Record remaining = Record::array();
  for (const Record& mail : mailboxOf(game, player)) {
    const bool isDeleted = mail["kind"] == kind && member(mail, "clan") == tag;
    if (!isDeleted) remaining.push_back(mail);
  }
  game.database.save(Table::mailboxes, player, remaining);
}

void broadcast(Game& game, const std::string& language, const Mail& mail, double until) {
  Record newest = newMailRecord(game, mail);
  newest["language"] = language;
  newest["until"] = until;
  Record kept = Record::array();
  kept.push_back(std::move(newest));

  // Broadcasts are deleted a day after they have expired, since clients may still show them until then.
  const double oneDayAgo = game.clock.unixTime() - core::MS_IN_DAY;  // Unix time in milliseconds
  for (const Record& older : allBroadcasts(game)) {
    const bool mayStillBeShown = older["until"] > oneDayAgo;
    if (mayStillBeShown) kept.push_back(older);
  }
  game.database.save(Table::state, broadcasts, kept);
}

// Keeps only one language of a text such as {"en": "Hello", "ru": "Привет"}.
static void chooseText(Record& attachment, const std::string& language) {
  Record& text = attachment["text"];
  if (text.is_object()) text = text[language == "ru" ? "ru" : "en"];
  if (text.is_null()) attachment.erase("text");
}

void fillMailbox(Game& game, const std::string& player, Record letters) {
  const std::string language = toText(member(game.player(player).record, "language"));
  replaceRelativeDates(letters, game.clock.unixTime());  // such as {"days_ago": 30}
  for (Record& mail : letters) {
    mail.emplace("attachment", nullptr);  // only if the mail has none
    mail.emplace("resource", nullptr);
    mail["id"] = randomSecret();
    if (!mail["attachment"].is_null()) chooseText(mail["attachment"], language);
  }
  game.database.save(Table::mailboxes, player, letters);
  game.player(player).session()[LoginKey::HAS_MAIL_TO_FETCH] = !letters.empty();
}

// Reading

// Whether the broadcast is in the player's mailbox at that time
static bool reaches(const Player& player, const Record& broadcast, double time) {
  const bool isCurrent = broadcast["time"] <= time && broadcast["until"] > time;
  const bool isNewerThanPlayer = broadcast["time"] > player.registrationTime();
  const bool hasPlayersLanguage = broadcast["language"] == member(player.record, "language");
  const std::string id = toText(broadcast["id"]);
  const bool isDone = member(player.record, "broadcasts_done").contains(id);  // was accepted or deleted
  return isCurrent && isNewerThanPlayer && hasPlayersLanguage && !isDone;
}

// Returns the broadcasts that are in the player's mailbox at that time.
static Record broadcastsTo(Game& game, const Player& player, double time) {
  Record found = Record::array();
  for (const Record& broadcast : allBroadcasts(game)) {
    if (reaches(player, broadcast, time)) found.push_back(broadcast);
  }
  return found;
}

// As of the last time when the mail was fetched. The player can accept these until it is fetched again.
static Record broadcastsInMailbox(Game& game, const Player& player) {
  const double lastFetched = toNumber(member(player.record, "mail_fetched"));
  return broadcastsTo(game, player, lastFetched);
}

bool hasNewMail(Game& game, const Player& player) {
  if (member(player.session(), LoginKey::HAS_MAIL_TO_FETCH) == true) return true;

  // This value doesn't include broadcasts, since they are saved once for all players.
  const double lastFetched = toNumber(member(player.record, "mail_fetched"));
  for (const Record& broadcast : broadcastsTo(game, player, game.clock.unixTime())) {
    const bool isNew = broadcast["time"] > lastFetched;
    if (isNew) return true;
  }
  return false;
}

void openMailbox(Game& game, Player& player) {
  player.session()[LoginKey::HAS_MAIL_TO_FETCH] = false;
  player.record["mail_fetched"] = game.clock.unixTime();
}

Record mailOf(Game& game, const Player& player) {
  Record mails = mailboxOf(game, player.id);
  for (const Record& broadcast : broadcastsInMailbox(game, player)) mails.push_back(broadcast);
  const auto isNewer = [](const Record& one, const Record& other) {
    return toNumber(one["time"]) > toNumber(other["time"]);
  };
  std::stable_sort(mails.begin(), mails.end(), isNewer);
  return mails;
}

// Removes a message that was sent only to this player, and returns it; null if there is none.
static Record takeFromMailbox(Game& game, const Player& player, const Record& id) {
  Record mails = mailboxOf(game, player.id);
  const auto found = std::ranges::find_if(mails, [&](const Record& mail) { return mail["id"] == id; });
  if (found == mails.end()) return nullptr;
  Record mail = *found;
  mails.erase(found);
  game.database.save(Table::mailboxes, player.id, mails);
  return mail;
}

// Broadcasts are saved once for all players. So taking one only adds it to a list in the player's record.
static Record takeBroadcast(Game& game, Player& player, const Record& id) {
  const Record shown = broadcastsInMailbox(game, player);
  const auto taken = std::ranges::find_if(shown, [&](const Record& mail) { return mail["id"] == id; });
  if (taken == shown.end()) return nullptr;

  // The player's list also keeps earlier broadcasts, but only as long as they exist.
  const Record& formerlyDone = member(player.record, "broadcasts_done");
  Record done = Record::object();
  for (const Record& broadcast : allBroadcasts(game)) {
    const std::string broadcastId = toText(broadcast["id"]);
    const bool isDone = broadcast["id"] == id || formerlyDone.contains(broadcastId);
    if (isDone) done[broadcastId] = true;
  }
  player.record["broadcasts_done"] = std::move(done);
  return *taken;
}

Record takeMail(Game& game, Player& player, const Record& id) {
  const Record mail = takeFromMailbox(game, player, id);
  if (!mail.is_null()) return mail;
  return takeBroadcast(game, player, id);
}

}  // namespace server
