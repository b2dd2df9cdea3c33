#include "lobby/people/mail.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_mail.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

Mail::Mail(Client& client)
    : client_(client), renewals_(client.session_renewed.add([this] { markMissingAsDeleted(); })) {
  client.navigator.showMailbox = [this] { showMailbox(); };
}

// The list

void Mail::showMailbox() {
  client_.track.CustomEvent(Metric::VISIT_MAILBOX);
  Mailbox& mailbox = client_.session->mailbox;
  if (mailbox.isUpToDate()) {
    mailbox.removeDeleted();
    showEntries();
  } else {
    fetchMail();
  }
}

// Shows the mail once it has arrived.
void Mail::fetchMail() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) {
      onMailFetched(*answer);
      showEntries();
    } else {
      client_.messages.showNoticeBox(
          client_.language.tr(captions::error),
          client_.language.tr("Не удалось загрузить почту, попробуйте еще раз.",
                              "Your mail could not be loaded. Please try again later."));
    }
  };
  client_.requests.modalCommand("mail", "fetch", Record::object(), on_answer);
}

// Replaces the messages by those in the answer.
void Mail::onMailFetched(const Record& answer) {
  Mailbox& mailbox = client_.session->mailbox;
  readMail(answer, mailbox);
  if (!mailbox.entries) mailbox.entries.emplace();  // shows an empty list if the first answer is broken
}

// Returns false, and leaves the mailbox as it was, if the answer is broken.
bool Mail::readMail(const Record& answer, Mailbox& mailbox) const {
  try {
    const std::string packed_mail = toText(member(answer, "mailbox"));
    mailbox.init(packed_mail, client_.application.log);
    return true;
  } catch (const std::exception& error) {
    client_.application.log.write("invalid mail: " + std::string(error.what()));
    return false;
  }
}

void Mail::showEntries() {
  Dialog_Mailbox& dialog = client_.dialogs.get<Dialog_Mailbox>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  std::vector<ReceivedMail>& entries = *client_.session->mailbox.entries;
  const auto on_read = [this](const ReceivedMail& email) { showEMail(email); };
  const auto on_delete = [this](const ReceivedMail& email) { emailDelete(email.id, /*on_end=*/[] {}); };
  dialog.fillup(entries, client_.session->serverTime(), on_read, on_delete);

  const auto update_ages = [this, &dialog] { dialog.setTime(client_.session->serverTime()); };
  client_.frame.showModalDialog(dialog, {.fill = update_ages});
}

// Called when the session has been updated, for instance after a lost answer. Some messages may no longer
// exist on the server then. Their rows turn grey, and if one of them is open, it is closed. Nothing else
// changes; new messages appear at the next opening.
void Mail::markMissingAsDeleted() {
  const bool has_mail = client_.session->mailbox.entries.has_value();
  if (!has_mail || !client_.frame.isOpen(client_.dialogs.get<Dialog_Mailbox>())) return;
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) compareWith(*answer);
  };
  // "compares" keeps the server from marking the mail as read.
  client_.server.Command("mail", "fetch", {{"compares", true}}, on_answer);
}

// `answer` contains the messages that still exist on the server.
void Mail::compareWith(const Record& answer) {
  const std::optional<std::vector<ReceivedMail>>& entries = client_.session->mailbox.entries;
  if (!entries) return;  // there has been a new login since the request
  Mailbox server_mailbox;
  if (!readMail(answer, server_mailbox)) return;
  const std::vector<ReceivedMail>& remaining = *server_mailbox.entries;
  for (const ReceivedMail& email : *entries) {
    const auto found = std::ranges::find(remaining, email.id, &ReceivedMail::id);
    const bool is_missing = found == remaining.end();
    if (is_missing && !email.deleted) markDeleted(email.id);  // the message stays in `entries`
  }
  client_.frame.refill();  // closes the open message if it was deleted
}

ReceivedMail* Mail::find(const std::string& id) const {
  std::optional<std::vector<ReceivedMail>>& entries = client_.session->mailbox.entries;
  if (!entries) return nullptr;
  for (ReceivedMail& email : *entries) {
    if (email.id == id) return &email;
  }
  return nullptr;
}

// Marks the message as deleted. Its row turns grey.
void Mail::markDeleted(const std::string& id) {
  ReceivedMail* email = find(id);
  if (email) client_.dialogs.get<Dialog_Mailbox>().deleteEmail(*email);
}

// To be called before the request: even if its answer gets lost, the row of a message that no longer exists
// then says whether it was accepted or deleted.
void Mail::rememberChoice(const std::string& id, bool accepted) {
  ReceivedMail* email = find(id);
  if (email) email->accepted = accepted;
}

// `on_end` is called even if the message couldn't be deleted.
void Mail::emailDelete(const std::string& id, std::function<void()> on_end) {
  rememberChoice(id, /*accepted=*/false);
  const auto on_answer = [this, id, on_end](const RecordPtr& answer) {
    const bool was_deleted_before = answer && toText(member(*answer, "error")) == "missing";
    const bool is_deleted = answer && (!answer->contains("error") || was_deleted_before);
    if (is_deleted) {
      markDeleted(id);
      client_.track.CustomEvent(Metric::EMAIL_DELETED);
    }
    on_end();
  };
  client_.requests.modalCommand("mail", "delete", {{"id", id}}, on_answer);
}

// A single message

void Mail::showEMail(const ReceivedMail& email) {
  client_.track.CustomEvent(Metric::VISIT_EMAIL);
  Dialog_EMail& dialog = client_.dialogs.get<Dialog_EMail>();
  Frame& frame = client_.frame;
  const auto close = [&frame, &dialog] { frame.closeModalDialog(dialog); };
  frame.onClick(dialog.btn_close, close);
  frame.onClick(dialog.btn_lookup_sender, [this, sender = email.sender_qvuid] {
    client_.navigator.fetchAndShowPlayerLookup(sender, /*on_close=*/{});
  });
  frame.onClick(dialog.btn_delete, [this, close, id = email.id] { emailDelete(id, /*on_end=*/close); });
  frame.onClick(dialog.btn_accept, [this, email] { emailAction(email, /*accept=*/true); });
  frame.onClick(dialog.btn_decline, [this, email] { emailAction(email, /*accept=*/false); });

  dialog.fillup(email);
  // Also called after `markMissingAsDeleted`.
  const auto close_if_deleted = [this, close, id = email.id] {
    const ReceivedMail* email = find(id);
    if (!email || email->deleted) close();
  };
  frame.showModalDialog(dialog, {.fill = close_if_deleted});
}

// Accepts or declines what the message offers.
void Mail::emailAction(const ReceivedMail& email, bool accept) {
  rememberChoice(email.id, accept);
  const auto on_answer = [this, email, accept](const RecordPtr& answer) {
    if (answer) onActionAnswer(email, accept, *answer);
  };
  client_.requests.modalCommand("mail", "action", {{"id", email.id}, {"accept", accept}}, on_answer);
}

// Called when the server has answered that the player accepts or declines. Closes the message, and then shows
// the result.
void Mail::onActionAnswer(const ReceivedMail& email, bool accept, const Record& answer) {
  client_.requests.applyTotals(answer);  // the message may have contained coins, for example
  const std::string error = toText(member(answer, "error"));
  const bool is_missing = error == "missing";  // the server has deleted the message already
  if (error.empty() || is_missing) markDeleted(email.id);

  const auto show_result = [this, email, accept, answer, error, is_missing] {
    if (is_missing) return;
    if (!error.empty()) return showActionError(error);
    const bool has_reward = email.resource.has_value();  // such messages can only be accepted
    if (has_reward) client_.gui.sounds.Play("income");
    if (accept) onAccepted(email, answer);
  };
  client_.frame.closeModalDialog(client_.dialogs.get<Dialog_EMail>(), show_result);
}

void Mail::showActionError(const std::string& error) {
  core::Text reason{"неизвестная ошибка", "unknown error"};
  if (error == "already_in_clan") {
    reason = {"вы уже состоите в клане", "you are already a clan member"};
  } else if (error == "cannot_join") {
    reason = {"в клане нет места", "the clan is full"};
  } else if (error == "not_leader") {
    reason = {"теперь этим кланом руководит другой игрок", "somebody else leads this clan now"};
  }
  const core::Language& language = client_.language;
  const std::string message =
      language.tr("Это невозможно: %1", "This is not possible: %1", {language.tr(reason)});
  client_.messages.showNoticeBox(language.tr(captions::error), message);
}

void Mail::onAccepted(const ReceivedMail& email, const Record& answer) {
  if (email.type == "CLAN_JOIN_ALLOWED") {
    const Clan& clan = client_.session->parseAndCacheClan(toText(member(answer, "clan")));
    client_.navigator.actuallyJoinClan(clan.tag);  // sets the player's clan, and shows a notice
    client_.track.CustomEvent(Metric::EMAIL_ACTION_CLANJOIN);
    client_.navigator.showClanManagement();
  } else if (email.type == "CLANWAR_FINISHED" && email.attachment) {
    offerClanWarReplay(email);
  }
}

// Asks whether the player wants to watch the clan war that the message reports.
void Mail::offerClanWarReplay(const ReceivedMail& email) {
  const auto show_war = [this, email] {
    client_.track.CustomEvent(Metric::EMAIL_ACTION_CLANWARVISIT);
    const std::string war_id = toText(member(*email.attachment, "id"));
    client_.navigator.fetchAndShowClanWarInfo(war_id, EnterButton::shown);
  };
  const auto on_result = [this, show_war](bool yes) {
    if (yes) client_.frame.closeModalDialog(client_.dialogs.get<Dialog_Mailbox>(), show_war);
  };
  const std::string_view question = client_.language.tr("Хотите посмотреть повтор клановой битвы?",
                                                        "Do you want to watch this clan war replay?");
  client_.messages.showConfirmationBox(client_.language.tr("ПОВТОР", "REPLAY"), question, on_result);
}

}  // namespace lobby
