// The chat: messages to all players, messages of the clan, events, and blocked players.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "gui/scroll_controller.h"
#include "lobby/dialogs/chat_block.h"
#include "lobby/dialogs/view.h"
#include "runtime/input_field.h"

namespace lobby {

class AllItemsDatabase;

class Dialog_Chat : public Symbol {
 public:
  explicit Dialog_Chat(Gui& gui);

  struct Handlers {
    std::function<void(const ChatMessage& message)> on_ban_player_click_fn;
    std::function<void(const std::string&qvuid)> on_user_click_fn, on_unban_player_click_fn;
    std::function<void(int code)> on_keydown_fn;  // called for keys pressed in the input field
    // Called when the player wants to watch the duel that the message reports.
    std::function<void(const ChatMessage& message)> on_action_fn;
  };
  void fillup(const std::string& own_qvuid, const AllItemsDatabase& items, Handlers handlers);

  // CHAT_GLOBAL is for everybody who plays in this language.
  enum Tab : std::size_t { CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS, CHAT_BANLIST };
  void setActiveTab(Tab tab);
  std::optional<Tab> activeTab() const { return active_tab_; }  // not set before the first one is opened

  using History = std::vector<ChatMessage>;             // the oldest first
  void fillupHistory(Tab tab, const History& history);  // replaces all messages of the tab
  struct BannedPlayer {
    std::string qvuid, name;
  };
  void fillupBanlist(const std::vector<BannedPlayer>& players);
  void onNewMessage(Tab tab, const ChatMessage& message);
  void markAsNew(Tab tab);  // shows an exclamation mark until the player opens the tab, unless it is open
  // Hides the messages of a player who has been banned, and ends a reply to this player.
  void affectBannedUserMessage(Tab tab, const std::string& qvuid);
  void clear(Tab tab);  // for another player or clan; also removes what was typed there

  void updateDates();  // messages show their date from the next day on

  void enableInput(bool on);
  // Puts a text that couldn't be sent back into the tab's input, unless it contains something else by now.
  void returnText(Tab tab, const std::string& text);
  std::optional<std::string> replyingTo() const;  // the player to whom the active tab replies

  Button& btn_close = child("btn_close");
  std::array<Button*, 4> btn_tabs{// by Tab
                                  &button("btn_global_channel"), &button("btn_clan_channel"),
                                  &button("btn_events_channel"), &button("btn_banlist")};
  Button& btn_post = child("btn_post");
  runtime::InputField& lbl_text = child("lbl_text");

 private:
  struct Channel {
    explicit Channel(Gui& gui) : scroll_ctrl(gui) {}
    ScrollController scroll_ctrl;
    std::shared_ptr<runtime::Container> wg_list = std::make_shared<runtime::Container>();
    std::deque<std::shared_ptr<ChatBlock>> blocks;  // from top to bottom, in `wg_list`
    std::optional<ChatMessage> replying_to;         // a message of the player who is being answered
    std::string typed_text;                         // is in the input field while the tab is open
    bool has_new_messages = false;                  // since the player has last opened the tab
    DisplayObject* wg_exclamation = nullptr;        // marks the tab while it has new messages
  };
  void markAsRead(Channel& channel);
  void insert(Channel& channel, const ChatMessage& message);
  void addBlock(Channel& channel, const ChatMessage& message);
  ChatBlock::Handlers handlersFor(Channel& channel, const ChatMessage& message);
  void toggleReply(Channel& channel, const ChatMessage& message);
  void dropOldest(Channel& channel);
  void orderTabs();
  void showLatest(bool animated = false);
  void showReply();

  TextField& lbl_empty_ = child("lbl_empty");
  DisplayObject &wg_pad_ = child("wg_pad"), &wg_input_ = child("wg_input");
  Symbol& marks_of_tabs_ = child("wg_exclamations");
  // Contains only the list of the active tab
  const std::shared_ptr<runtime::Container> lists_ = std::make_shared<runtime::Container>();
  TextField& lbl_reply_to_ = child("lbl_reply_to");
  std::vector<std::unique_ptr<Channel>> channels_;  // by Tab
  std::optional<Tab> active_tab_;
  std::string own_qvuid_;
  const AllItemsDatabase* items_ = nullptr;
  Handlers handlers_;
};

}  // namespace lobby
