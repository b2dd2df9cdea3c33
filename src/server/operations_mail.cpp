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
  Record texts = Record::array();
  if (request["compares"] != true) markMailFetched(request.game, request.player());
  for (const Record& mail : mailOf(request.game, request.player())) {
    const auto fact = [&](const char* name) { return mail[name].is_null() ? "-" : mail[name].dump(); };
    const Record& sender = mail["sender"];
    // If the sender is a clan, `id` is "", and `picture` is the number of its insignia.
    const std::string id = toText(sender[0]), picture = toText(sender[2]);
    texts.push_back(runtime::join(
        {toText(mail["id"]), mail["time"].dump(), "1", toText(mail["kind"]), id, toText(sender[1]),
         id.empty() ? picture : request.game.pictures.shown(picture), fact("attachment"), fact("resource")},
        "\n"));
  }
  return {{"mailbox", runtime::toBase64(runtime::deflate(texts.dump()))}};
}

static Record act(const Request& request) {
  Player& player = request.player();
  const bool accepts = request["accept"] == true;
  const Record mail = takeMail(request.game, player, request["id"]);
  // The mail may be missing because the client repeats the request after a lost answer.
  if (mail.is_null()) {
    Record answer = {{"error", "missing"}};
    for (const lobby::Resource& good : lobby::resources) answer[good.total_key] = player.total(good.name);
    return answer;
  }
  lobby::ReceivedMail read;
  read.type = toText(mail["kind"]);
  demand(read.flags() & (accepts ? Mailbox::FLAG_ACCEPT_ALLOWED : Mailbox::FLAG_DECLINE_ALLOWED),
         "this mail can't be accepted or declined");
  Record answer = Record::object();
  const lobby::Resource* good = lobby::findResource(toText(member(mail["resource"], "type")));
  if (accepts && good)
    answer[good->total_key] = player.gain(good->name, toUnsigned(mail["resource"]["amount"]));
  if (read.type == "CLAN_JOIN_REQUEST") {
    const Clan* clan = request.game.clan(toText(mail["clan"]));
    expect(clan && clan->leader() == player.id, "not_leader");
    writeMail(request.game, toText(mail["sender"][0]),
              {.kind = accepts ? "CLAN_JOIN_ALLOWED" : "CLAN_JOIN_FORBIDDEN",
               .sender = senderOf(player),
               .clan = toText(mail["clan"])});
  }
  if (read.type == "CLAN_JOIN_ALLOWED" && accepts) {
    Clan* clan = request.game.clan(toText(mail["clan"]));
    expect(!player.clan(), "already_in_clan");
    expect(clan && clan->freePlaces() > 0, "cannot_join");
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
