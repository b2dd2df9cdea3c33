/*
 * Passes chat lines on to the dialog once there is one, and otherwise keeps up to 15 per tab.
 * `moveToDialog` hands these over and marks the tabs in which `add` has set `has_new`; a history
 * that comes through `replace` alone doesn't mark its tab. `clear` drops the pointer to the
 * dialog, so lines are stored again until the next `moveToDialog`.
 */
#include "lobby/people/chat_lines.h"

#include "lobby/client.h"

namespace lobby {

void ChatLines::add(Tab tab, const ChatMessage& line) {
  if (dialog_) return dialog_->onNewMessage(tab, line);
  History lines = std::move(stored_[tab].lines);
  lines.push_back(line);
  replace(tab, std::move(lines));
  stored_[tab].has_new = true;
}

void ChatLines::replace(Tab tab, History lines) {
  if (dialog_) return dialog_->fillupHistory(tab, lines);
  constexpr std::size_t most_stored = 15;
  if (lines.size() > most_stored) {
    // With 16 lines, `end() - 15` is the second one, so only the first is erased.
    const auto first_stored = lines.end() - most_stored;
    lines.erase(lines.begin(), first_stored);  // the oldest ones
  }
  stored_[tab].lines = std::move(lines);
}

void ChatLines::clearClan() {
  if (dialog_) dialog_->clear(Dialog_Chat::CHAT_CLAN);
  stored_[Dialog_Chat::CHAT_CLAN] = {};
}

void ChatLines::clear() {
  if (dialog_) {
    for (const Tab tab : {Dialog_Chat::CHAT_GLOBAL, Dialog_Chat::CHAT_CLAN, Dialog_Chat::CHAT_EVENTS,
                          Dialog_Chat::CHAT_BANLIST}) {
      dialog_->clear(tab);
    }
  }
  dialog_ = nullptr;
  stored_ = {};
}

void ChatLines::moveToDialog() {
  if (dialog_) return;
  dialog_ = &client_.dialogs.get<Dialog_Chat>();
  for (const Tab tab : {Dialog_Chat::CHAT_GLOBAL, Dialog_Chat::CHAT_CLAN, Dialog_Chat::CHAT_EVENTS}) {
    dialog_->fillupHistory(tab, stored_[tab].lines);
    if (stored_[tab].has_new) dialog_->markAsNew(tab);
  }
  stored_ = {};
}

bool ChatLines::areVisible() const { return dialog_ && client_.frame.isOpen(*dialog_); }

}  // namespace lobby
