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
#include "gui/tap_handler.h"
#include "lobby/dialogs/view.h"
#include "lobby/rules/chat_message.h"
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

  using History = std::vector<ChatMessage>;  // the oldest first
  // Opens a tab: 0 for messages to all players, 1 for the clan, 2 for events, 3 for blocked players.
  void setActiveTab(std::size_t tab);
  // Not set before the first one is opened
  std::optional<std::size_t> activeTab() const { return active_tab_; }
  void fillupHistory(std::size_t chan_idx, const History& history);  // replaces all messages of the tab
  void onNewMessage(std::size_t chan_idx, const ChatMessage& message);
  // Hides the messages of a player who has been banned.
  void affectBannedUserMessage(std::size_t chan_idx, const std::string& qvuid);
  void clear();  // clears all tabs, for another player

  void enableInput(bool on);
  std::optional<std::string> replyingTo() const;  // the player to whom the active tab replies

  Button& btn_close = child("btn_close");
  std::array<Button*, 4> btn_tabs{&button("btn_global_channel"), &button("btn_clan_channel"),
                                  &button("btn_events_channel"), &button("btn_banlist")};
  Button& btn_post = child("btn_post");
  runtime::InputField& lbl_text = child("lbl_text");

 private:
  // Consecutive messages of one player are shown below a single header.
  struct Block {
    ChatMessage message;  // the first one
    std::shared_ptr<runtime::Container> container;
    Symbol *header = nullptr, *content = nullptr;  // `content` is null in the list of blocked players
    int merged_messages = 0;                       // not counting the first one
    bool banned = false;
    double height = 0;
    double bottom() const { return container->y + height; }
    std::vector<std::unique_ptr<gui::TapHandler>> taps = {};
  };
  struct Channel {
    explicit Channel(Gui& gui) : scroll_ctrl(gui) {}
    ScrollController scroll_ctrl;
    std::shared_ptr<runtime::Container> wg_list = std::make_shared<runtime::Container>();
    std::deque<Block> blocks;
    std::optional<std::string> replying_to;
    DisplayObject* wg_exclamation = nullptr;  // shown if there are new messages
  };
  void insert(Channel& channel, const ChatMessage& message);
  static bool canBeMergedInto(const Block& block, const ChatMessage& message);
  void addHeader(Block& block);
  void addContent(Block& block);
  std::string textOf(const ChatMessage& message) const;
  std::string textAboutCard(const ChatMessage& message) const;
  void setTextAndFitHeight(Block& block, const std::string& text);
  void setUpButtons(Channel& channel, Block& block);
  void toggleReply(Channel& channel, const std::string& name);
  void onTap(Block& block, Button& button, std::function<void()> handler);
  void dropOldest(Channel& channel);
  void showAsBanned(Block& block);
  void fadeOutMark(DisplayObject& exclamation);
  void orderTabs();
  void showLatest(Channel& channel, bool animated = false);
  void showReply();

  TextField& lbl_empty_ = child("lbl_empty");
  DisplayObject &wg_pad_ = child("wg_pad"), &wg_input_ = child("wg_input");
  Symbol& marks_of_tabs_ = child("wg_exclamations");
  // Contains only the list of the active tab
  const std::shared_ptr<runtime::Container> lists_ = std::make_shared<runtime::Container>();
  TextField& lbl_reply_to_ = child("lbl_reply_to");
  std::vector<std::unique_ptr<Channel>> channels_;
  std::optional<std::size_t> active_tab_;
  std::string own_qvuid_;
  const AllItemsDatabase* items_ = nullptr;
  Handlers handlers_;
};

}  // namespace lobby
