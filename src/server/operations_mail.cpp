// Reading mail, and answering messages that ask something
#include <nlohmann/json.hpp>

#include "lobby/rules/mailbox.h"
#include "lobby/rules/resources.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "runtime/text.h"
#include "server/clan_description.h"
#include "server/clan_membership.h"
#include "server/mail.h"
#include "server/operations.h"

using lobby::Mailbox, runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static std::string jsonOrDash(const Record& value) {
  if (value.is_null()) return "-";
  return value.dump();
}

// Returns a mail as clients read it: as a text with a line for each value.
static std::string linesOf(const Record& mail, const Pictures& pictures) {
  static constexpr char formatVersion[] = "1";
  const Mail::Sender sender = senderIn(mail);
  const bool isFromClan = sender.id.empty();
  std::string picture = sender.picture;  // of a clan, the number of its insignia
  if (!isFromClan) picture = pictures.allowedOrDefault(sender.picture);
  const std::vector<std::string> lines = {toText(mail["id"]),
                                          mail["time"].dump(),
                                          formatVersion,
                                          toText(mail["kind"]),
                                          sender.id,
                                          sender.name,
                                          picture,
                                          jsonOrDash(mail["attachment"]),
                                          jsonOrDash(mail["resource"])};
  return runtime::join(lines, "\n");
}

// Returns the player's mail, and marks it as read. If the client sets "compares", it only checks which
// messages still exist. The mail then isn't marked as read, so that the client is still notified of new
// messages.
static Record fetchMail(const Request& request) {
  const bool onlyCompares = request["compares"] == true;
  if (!onlyCompares) openMailbox(request.game, request.player());
  Record texts = Record::array();
  for (const Record& mail : mailOf(request.game, request.player())) {
    texts.push_back(linesOf(mail, request.game.pictures));
  }
  const std::string compressed = runtime::deflate(texts.dump());
  return {{"mailbox", runtime::toBase64(compressed)}};
}

// The mail may be missing because the client repeats the request after a lost answer. The totals then include
// what the player has already got.
static Record answerWithoutMail(const Player& player) {
  Record answer = {{"error", "missing"}};
  for (const lobby::Resource& resource : lobby::resources) {
    answer[resource.total_key] = player.total(resource.name);
  }
  return answer;
}

// Sends the leader's decision to the player who wants to join. Accepting the mail "CLAN_JOIN_ALLOWED" then
// adds the player to the clan.
static void decideJoinRequest(const Request& request, const Record& mail, bool accepts) {
  const Player& player = request.player();
  const std::string tag = toText(mail["clan"]);
  const Clan* clan = request.game.clan(tag);
  const bool isLeader = clan && clan->leader() == player.id;  // the clan may have a new leader since
  answerErrorUnless(isLeader, "not_leader");
  if (accepts) answerErrorUnless(clan->freePlaces() > 0, "cannot_join");

  const std::string applicant = senderIn(mail).id;
  const char* decision = accepts ? "CLAN_JOIN_ALLOWED" : "CLAN_JOIN_FORBIDDEN";
  writeMail(request.game, applicant,
            {.kind = decision, .sender = senderOf(player), .attachment = {{"clan", tag}}});
}

// Called when the player accepts the mail "CLAN_JOIN_ALLOWED". Adds the clan to the answer.
static void joinFromMail(const Request& request, const Record& mail, Record& answer) {
  Player& player = request.player();
  Clan* clan = request.game.clan(toText(mail["clan"]));
  answerErrorUnless(!player.clan(), "already_in_clan");
  answerErrorUnless(clan && clan->freePlaces() > 0, "cannot_join");
  joinClan(request.game, player, *clan);
  answer["clan"] = describeClan(request.game, *clan, ClanDetail::withMembers).dump();
}

// Gives the player the resource that the mail contains, if any, and adds the new total to the answer.
static void giveMailsGift(Player& player, const Record& mail, Record& answer) {
  const Record& gift = mail["resource"];
  const lobby::Resource* resource = lobby::findResource(toText(member(gift, "type")));
  if (!resource) return;
  answer[resource->total_key] = player.gain(resource->name, toUnsigned(gift["amount"]));
}

// Accepts or declines a mail, which removes it. If this throws, the mail stays, like everything else.
static Record actOnMail(const Request& request) {
  Player& player = request.player();
  const bool accepts = request["accept"] == true;
  const Record mail = takeMail(request.game, player, request["id"]);
  if (mail.is_null()) return answerWithoutMail(player);

  lobby::ReceivedMail received;  // knows which actions its type allows
  received.type = toText(mail["kind"]);
  const auto neededFlag = accepts ? Mailbox::FLAG_ACCEPT_ALLOWED : Mailbox::FLAG_DECLINE_ALLOWED;
  const bool isAllowed = received.flags() & neededFlag;
  rejectUnless(isAllowed, "this mail can't be accepted or declined");

  Record answer = Record::object();
  if (accepts) giveMailsGift(player, mail, answer);
  if (received.type == "CLAN_JOIN_REQUEST") decideJoinRequest(request, mail, accepts);
  if (received.type == "CLAN_JOIN_ALLOWED" && accepts) joinFromMail(request, mail, answer);
  return answer;
}

// Deletes a mail without accepting or declining it.
static Record removeMail(const Request& request) {
  const Record mail = takeMail(request.game, request.player(), request["id"]);
  if (mail.is_null()) return {{"error", "missing"}};
  return Record::object();
}

static constexpr OperationRow mailRows[] = {
    {"mail: fetch", fetchMail, OnRepeat::runAgain},
    {"mail: action", actOnMail},
    {"mail: delete", removeMail},
};
const std::span<const OperationRow> mailOperations = mailRows;

}  // namespace server
