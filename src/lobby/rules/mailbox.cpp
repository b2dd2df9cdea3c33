#include "lobby/rules/mailbox.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/packed_records.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

namespace {

// Returns null for "-" (no value) and for anything that can't be read.
runtime::RecordPtr parseObject(const std::string& text) {
  Record record = runtime::parseOrNull(text);
  if (!record.is_object()) return nullptr;
  return runtime::share(std::move(record));
}

// A packed mail consists of lines in this order.
struct MailLine {
  enum : std::size_t {
    ID,
    TIME_SENT,
    FORMAT_VERSION,
    TYPE,
    SENDER_QVUID,
    SENDER_NAME,
    SENDER_AVATAR,
    ATTACHMENT,
    NUM_REQUIRED,
    RESOURCE = NUM_REQUIRED  // optional
  };
};

// Only the resource may be missing.
ReceivedMail readMail(const std::vector<std::string>& lines) {
  ReceivedMail mail;
  const std::string_view time_sent = lines[MailLine::TIME_SENT];
  mail.id = lines[MailLine::ID];
  mail.time_sent_ms = runtime::toNumber(time_sent);
  mail.type = lines[MailLine::TYPE];
  mail.sender_qvuid = lines[MailLine::SENDER_QVUID];
  mail.sender_name = lines[MailLine::SENDER_NAME];
  mail.sender_avatar_url = lines[MailLine::SENDER_AVATAR];
  mail.attachment = parseObject(lines[MailLine::ATTACHMENT]);

  const bool has_resource_line = lines.size() > MailLine::RESOURCE;
  if (!has_resource_line) return mail;
  const runtime::RecordPtr resource = parseObject(lines[MailLine::RESOURCE]);  // a reward, or null
  if (resource) {
    const std::string type = runtime::toText(member(*resource, "type"));
    const std::uint32_t amount = runtime::toUnsigned(member(*resource, "amount"));
    mail.resource = {type, amount};
  }
  return mail;
}

}  // namespace

void Mailbox::init(std::string_view packed, runtime::Log& log) {
  const Record list = runtime::parse(core::DecompressString(packed));
  if (!list.is_array()) throw std::runtime_error("mailbox: not a list");
  std::vector<ReceivedMail> received;
  for (const Record& packed_mail : list) {
    const std::string text = runtime::toText(packed_mail);
    const std::vector<std::string> lines = runtime::split(text, "\n");
    if (lines.size() < MailLine::NUM_REQUIRED) {
      log.once("Mailbox::init: a mail is cut off: " + lines[MailLine::ID]);
      continue;
    }
    if (lines[MailLine::FORMAT_VERSION] != "1") continue;  // `readMail` only knows the first format

    const std::string& type = lines[MailLine::TYPE];
    if (!ReceivedMail::isKnown(type)) {
      log.once("Mailbox::init: unknown subject found: " + type);
      continue;
    }
    received.push_back(readMail(lines));
  }
  entries = std::move(received);  // only now, since a broken list throws and changes nothing
  has_unfetched_mail = false;
  may_have_missed_mail = false;
}

void Mailbox::removeDeleted() {
  if (!entries) return;
  const auto is_deleted = [](const ReceivedMail& mail) { return mail.deleted; };
  std::erase_if(*entries, is_deleted);
}

}  // namespace lobby
