// Reading mail, and answering messages that ask something
#include <nlohmann/json.hpp>

#include "lobby/rules/mailbox.h"
#include "lobby/rules/resources.h"
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/mail.h"
#include "server/operations.h"

using lobby::Mailbox, runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Returns the player's mail, and marks it as read. If the client sets "compares", it only checks which
// messages still exist. The mail then isn't marked as read, so that the client is still notified of new
// messages.
static Record fetchMail(const Request& request) {
  static constexpr char formatVersion[] = "1";
  const bool onlyCompares = request["compares"] == true;
  if (!onlyCompares) markMailFetched(request.game, request.player());
  Record texts = Record::array();
  for (const Record& mail : mailOf(request.game, request.player())) {
    const auto jsonOrDash = [&](const char* name) { return mail[name].is_null() ? "-" : mail[name].dump(); };
    const Mail::Sender sender = senderIn(mail);
    const bool isFromClan = sender.id.empty();  // then the picture is the number of its insignia
    const std::string picture =
        isFromClan ? sender.picture : request.game.pictures.allowedOrDefault(sender.picture);
    texts.push_back(
        runtime::join({toText(mail["id"]), mail["time"].dump(), formatVersion, toText(mail["kind"]),
                       sender.id, sender.name, picture, jsonOrDash("attachment"), jsonOrDash("resource")},
                      "\n"));
  }
  return {{"mailbox", runtime::toBase64(runtime::deflate(texts.dump()))}};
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
  answerErrorUnless(clan && clan->leader() == player.id, "not_leader");
  writeMail(request.game, senderIn(mail).id,
            {.kind = accepts ? "CLAN_JOIN_ALLOWED" : "CLAN_JOIN_FORBIDDEN",
             .sender = senderOf(player),
             .clan = tag});
}

// Accepts or declines a mail, which removes it. If this throws, the mail stays, like everything else.
static Record act(const Request& request) {
  Player& player = request.player();
  const bool accepts = request["accept"] == true;
  const Record mail = takeMail(request.game, player, request["id"]);
  if (mail.is_null()) return answerWithoutMail(player);

  lobby::ReceivedMail received;  // knows which actions its type allows
  received.type = toText(mail["kind"]);
  const auto neededFlag = accepts ? Mailbox::FLAG_ACCEPT_ALLOWED : Mailbox::FLAG_DECLINE_ALLOWED;
  rejectUnless(received.flags() & neededFlag, "this mail can't be accepted or declined");

  Record answer = Record::object();
  const lobby::Resource* gift = lobby::findResource(toText(member(mail["resource"], "type")));
  if (accepts && gift) {
    answer[gift->total_key] = player.gain(gift->name, toUnsigned(mail["resource"]["amount"]));
  }
  if (received.type == "CLAN_JOIN_REQUEST") decideJoinRequest(request, mail, accepts);
  if (received.type == "CLAN_JOIN_ALLOWED" && accepts) {
    Clan* clan = request.game.clan(toText(mail["clan"]));
    answerErrorUnless(!player.clan(), "already_in_clan");
    answerErrorUnless(clan && clan->freePlaces() > 0, "cannot_join");
    joinClan(request.game, player, *clan);
    answer["clan"] = clan->describe(request.game, ClanDetail::withMembers).dump();
  }
  return answer;
}

static Record remove(const Request& request) {
  if (takeMail(request.game, request.player(), request["id"]).is_null()) return {{"error", "missing"}};
  return Record::object();
}

static constexpr OperationRow mailRows[] = {
    {"mail: fetch", fetchMail, OnRepeat::runAgain},
    {"mail: action", act},
    {"mail: delete", remove},
};
const std::span<const OperationRow> mailOperations = mailRows;

}  // namespace server
