#include "lobby/people/mail.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_mail.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

Mail::Mail(Client& client)
    : client_(client), renewals_(client.session_renewed.add([this] { syncDeleted(); })) {
  client.navigator.showMailbox = [this] { showMailbox(); };
}

// The list

void Mail::showMailbox() {
  client_.track.CustomEvent(Metric::VISIT_MAILBOX);
  Mailbox& mailbox = client_.session->mailbox;
  if (!mailbox.has_unfetched_mail && mailbox.had_initial_fetch()) {
    mailbox.removeDeleted();
    return showEntries();
  }
  client_.requests.modalCommand("mail", "fetch", Record::object(), [this](const RecordPtr& answer) {
    const core::Language& language = client_.language;
    if (!answer) {
      return client_.requests.showNoticeBox(
          language.tr(captions::error),
          language.tr("Не удалось загрузить почту, попробуйте еще раз.",
                      "Your mail could not be loaded. Please try again later."));
    }
    Mailbox& mailbox = client_.session->mailbox;
    try {
      mailbox.init(toText(member(*answer, "mailbox")), client_.application.log);
      mailbox.has_unfetched_mail = false;
    } catch (const std::exception& error) {
      client_.application.log.write("invalid mail: " + std::string(error.what()));
      if (!mailbox.entries) mailbox.entries.emplace();
    }
    showEntries();
  });
}

void Mail::showEntries() {
  Dialog_Mailbox& dialog = client_.dialogs.get<Dialog_Mailbox>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  std::vector<ReceivedMail>& entries = *client_.session->mailbox.entries;
  dialog.fillup(entries, client_.session->serverTime(), [this, &entries](std::size_t index, bool open) {
    const ReceivedMail& email = entries.at(index);
    open ? showEMail(email) : emailDelete(email.id, [](bool) {});
  });
  client_.frame.showModalDialog(dialog,
                                {.fill = [this, &dialog] { dialog.setTime(client_.session->serverTime()); }});
}

// After a lost answer, some messages may no longer exist on the server. Their rows turn grey, and if one of
// them is open, it is closed. Nothing else changes; new messages appear at the next opening.
void Mail::syncDeleted() {
  if (!client_.session->mailbox.entries || !client_.frame.isOpen(client_.dialogs.get<Dialog_Mailbox>()))
    return;
  client_.server.Command("mail", "fetch", {{"compares", true}}, [this](const RecordPtr& answer) {
    if (!answer || !client_.session->mailbox.entries) return;
    Mailbox there;
    there.init(toText(member(*answer, "mailbox")), client_.application.log);
    for (const ReceivedMail& email : *client_.session->mailbox.entries) {
      const bool is_there =
          std::ranges::find(*there.entries, email.id, &ReceivedMail::id) != there.entries->end();
      if (!is_there && !email.deleted) markDeleted(email.id);
    }
    client_.frame.refill();
  });
}

ReceivedMail* Mail::find(const std::string& id) const {
  auto& entries = client_.session->mailbox.entries;
  if (!entries) return nullptr;
  const auto email = std::ranges::find(*entries, id, &ReceivedMail::id);
  return email == entries->end() ? nullptr : &*email;
}

void Mail::markDeleted(const std::string& id) {
  if (ReceivedMail* email = find(id)) client_.dialogs.get<Dialog_Mailbox>().deleteEmail(*email);
}

void Mail::emailDelete(const std::string& id, std::function<void(bool)> callback) {
  if (ReceivedMail* entry = find(id)) entry->accepted = false;
  client_.requests.modalCommand(
      "mail", "delete", {{"id", id}}, [this, id, callback = std::move(callback)](const RecordPtr& answer) {
        const bool is_gone = answer && (!answer->contains("error") || (*answer)["error"] == "missing");
        if (!is_gone) return callback(false);
        markDeleted(id);
        client_.track.CustomEvent(Metric::EMAIL_DELETED);
        callback(true);
      });
}

// A single message

void Mail::showEMail(const ReceivedMail& email) {
  client_.track.CustomEvent(Metric::VISIT_EMAIL);
  Dialog_EMail& dialog = client_.dialogs.get<Dialog_EMail>();
  Frame& frame = client_.frame;
  const auto close = [&frame, &dialog] { frame.closeModalDialog(dialog); };
  frame.onClick(dialog.btn_close, close);
  frame.onClick(dialog.btn_lookup_sender, [this, sender = email.sender_qvuid] {
    client_.navigator.fetchAndShowPlayerLookup(sender, client_.completion([] {}));
  });
  frame.onClick(dialog.btn_delete,
                [this, close, id = email.id] { emailDelete(id, [close](bool) { close(); }); });
  frame.onClick(dialog.btn_accept, [this, email] { emailAction(email, true); });
  frame.onClick(dialog.btn_decline, [this, email] { emailAction(email, false); });
  dialog.fillup(email);
  frame.showModalDialog(dialog, {.fill = [this, &dialog, id = email.id] {
                          const ReceivedMail* email = find(id);
                          if (!email || email->deleted) client_.frame.closeModalDialog(dialog);
                        }});
}

void Mail::emailAction(const ReceivedMail& email, bool accept) {
  if (ReceivedMail* entry = find(email.id)) entry->accepted = accept;  // set at once: the answer may get lost
  client_.requests.modalCommand(
      "mail", "action", {{"id", email.id}, {"accept", accept}},
      [this, email, accept](const RecordPtr& answer) {
        if (!answer) return;
        client_.requests.applyTotals(*answer);
        const std::string error = toText(member(*answer, "error"));
        if (error.empty() || error == "missing") markDeleted(email.id);
        client_.frame.closeModalDialog(
            client_.dialogs.get<Dialog_EMail>(), [this, email, accept, error, answer] {
              if (error == "missing") return;
              const core::Language& language = client_.language;
              if (!error.empty()) {
                const std::string_view reason =
                    error == "already_in_clan"
                        ? language.tr("вы уже состоите в клане", "you are already a clan member")
                    : error == "cannot_join" ? language.tr("в клане нет места", "the clan is full")
                    : error == "not_leader" ? language.tr("теперь этим кланом руководит другой игрок",
                                                          "somebody else leads this clan now")
                                            : language.tr("неизвестная ошибка", "unknown error");
                return client_.requests.showNoticeBox(
                    language.tr(captions::error),
                    language.tr("Это невозможно: %1", "This is not possible: %1", {reason}));
              }
              if (email.resource) client_.gui.sounds.Play("income");
              if (accept) accepted(email, *answer);
            });
      });
}

void Mail::accepted(const ReceivedMail& email, const Record& answer) {
  if (email.type == "CLAN_JOIN_ALLOWED") {
    const Clan& clan = client_.session->parseAndCacheClan(toText(member(answer, "clan")));
    client_.navigator.actuallyJoinClan(clan.tag);
    client_.track.CustomEvent(Metric::EMAIL_ACTION_CLANJOIN);
    client_.navigator.showClanManagement();
  } else if (email.type == "CLANWAR_FINISHED") {
    client_.requests.showConfirmationBox(
        client_.language.tr("ПОВТОР", "REPLAY"),
        client_.language.tr("Хотите посмотреть повтор клановой битвы?",
                            "Do you want to watch this clan war replay?"),
        [this, email](bool yes) {
          if (!yes) return;
          client_.frame.closeModalDialog(client_.dialogs.get<Dialog_Mailbox>(), [this, email] {
            client_.track.CustomEvent(Metric::EMAIL_ACTION_CLANWARVISIT);
            client_.navigator.fetchAndShowClanWarInfo(toText(member(*email.attachment, "id")),
                                                      EnterButton::shown);
          });
        });
  }
}

}  // namespace lobby
