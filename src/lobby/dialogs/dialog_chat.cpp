#include "lobby/dialogs/dialog_chat.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "gui/gui.h"
#include "lobby/rules/all_items_database.h"
#include "runtime/shape.h"

namespace lobby {

static constexpr double gap_between_blocks = 4;

Dialog_Chat::Dialog_Chat(Gui& gui) : Symbol(gui, "asset_dlg_chatbox") {
  // An invisible rectangle lets the player also scroll by dragging the gaps between messages.
  const runtime::Rectangle area = wg_pad_.getBounds(this);
  const auto ground = std::make_shared<runtime::Shape>();
  ground->rectangle({0, 0, area.width, area.height}, /*color=*/0, /*alpha=*/0);
  lists_->addChild(ground);

  // The messages fill the area of `wg_pad_`, and are drawn below the marks of the tabs.
  addChildUnder(lists_, "lists", marks_of_tabs_, area.x, area.y);

  // Each tab has a channel, and an exclamation mark that is shown while the channel has new messages.
  constexpr double left_margin = 18;
  const std::array<DisplayObject*, 4> marks = marks_of_tabs_.children("wg_exclamation");
  for (DisplayObject* mark : marks) {
    Channel& channel = *channels_.emplace_back(std::make_unique<Channel>(gui));
    channel.wg_list->x = left_margin;
    channel.scroll_ctrl.displayVerticalScrollbar = true;
    channel.wg_exclamation = mark;
    mark->alpha = 0;
  }

  lbl_text.keyPressed = [this](int code) {
    if (handlers_.on_keydown_fn) handlers_.on_keydown_fn(code);
  };
  lbl_reply_to_.visible = false;
}

void Dialog_Chat::fillup(const std::string& own_qvuid, const AllItemsDatabase& items, Handlers handlers) {
  own_qvuid_ = own_qvuid;
  items_ = &items;
  handlers_ = std::move(handlers);
}

// Tabs

void Dialog_Chat::setActiveTab(Tab tab) {
  if (tab == active_tab_) return;
  if (active_tab_) {
    Channel& previous = *channels_[*active_tab_];
    previous.scroll_ctrl.removeScrollControll();
    lists_->removeChild(*previous.wg_list);
    previous.typed_text = lbl_text.text();  // so that a line for the clan can't reach everybody
  }

  active_tab_ = tab;
  Channel& channel = *channels_.at(tab);
  lists_->addChild(channel.wg_list);
  channel.scroll_ctrl.addScrollControl(*channel.wg_list, *lists_);
  showLatest();
  showReply();
  lbl_text.setText(channel.typed_text);
  markAsRead(channel);
  orderTabs();
}

void Dialog_Chat::markAsNew(Tab tab) {
  if (tab == active_tab_) return;
  Channel& channel = *channels_.at(tab);
  channel.has_new_messages = true;
  channel.wg_exclamation->alpha = 1;
}

// Fades out the exclamation mark, if the tab has one.
void Dialog_Chat::markAsRead(Channel& channel) {
  if (!channel.has_new_messages) return;
  channel.has_new_messages = false;
  constexpr double seconds = 0.5;
  const auto fade_out = [existing_dialog = weak_from_this(), &channel](double progress) {
    if (existing_dialog.expired()) return;
    if (channel.has_new_messages) return;  // newer ones have arrived meanwhile, so the mark stays
    channel.wg_exclamation->alpha = 1 - progress;
  };
  gui.loop.task.process(fade_out, seconds);
}

// Tabs overlap, so those closer to the active tab are drawn above the others.
void Dialog_Chat::orderTabs() {
  std::vector<std::size_t> from_bottom_to_top;  // such as 0, 3, 2, 1 if tab 1 is active
  const std::size_t last_tab = btn_tabs.size() - 1;
  for (std::size_t i = 0; i < *active_tab_; ++i) from_bottom_to_top.push_back(i);
  for (std::size_t i = last_tab; i > *active_tab_; --i) from_bottom_to_top.push_back(i);
  from_bottom_to_top.push_back(*active_tab_);

  // Moves one tab after the other to the top, where it covers those that were moved before. Only the
  // exclamation marks stay above the tabs.
  const int top_below_marks = childIndex(marks_of_tabs_) - 1;
  for (const std::size_t i : from_bottom_to_top) {
    setChildIndex(*btn_tabs[i], top_below_marks);
    SetDisplayObjectSelectionState(*btn_tabs[i], i == active_tab_);
  }
}

// Scrolls the active tab to its newest message.
void Dialog_Chat::showLatest(bool animated) {
  Channel& channel = *channels_[*active_tab_];
  lbl_empty_.visible = active_tab_ != CHAT_BANLIST && channel.blocks.empty();
  updateDates();

  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  if (scroll.contentHeightFitsViewport()) {
    scroll.scrollToTop();
  } else if (!scroll.followsFinger()) {  // doesn't interrupt a player who is dragging the list
    scroll.scrollToBottom(animated);     // continues a running scroll animation to the new end
  }
}

void Dialog_Chat::updateDates() {
  const double now = gui.application.clock->unixTime();
  for (const auto& block : channels_[*active_tab_]->blocks) block->showDate(now);
}

void Dialog_Chat::enableInput(bool on) {
  btn_post.visible = on;
  lbl_text.visible = on;
  wg_input_.visible = on;
}

void Dialog_Chat::returnText(Tab tab, const std::string& text) {
  if (tab == active_tab_) {
    if (lbl_text.text().empty()) lbl_text.setText(text);
  } else {
    std::string& typed_text = channels_.at(tab)->typed_text;
    if (typed_text.empty()) typed_text = text;
  }
}

// Replies

std::optional<std::string> Dialog_Chat::replyingTo() const {
  if (!active_tab_) return {};
  const std::optional<ChatMessage>& message = channels_[*active_tab_]->replying_to;
  if (!message) return {};
  return message->name;
}

// Shows above the input field to whom the player is replying, if anybody.
void Dialog_Chat::showReply() {
  const std::optional<std::string> name = replyingTo();
  lbl_reply_to_.visible = name.has_value();
  if (name) lbl_reply_to_.setText(gui.language.tr("[ответ для %1]", "[reply to %1]", {*name}));
}

// Messages

void Dialog_Chat::fillupHistory(Tab tab, const History& history) {
  Channel& channel = *channels_.at(tab);
  channel.blocks.clear();
  channel.wg_list->removeChildren();
  for (const ChatMessage& message : history) insert(channel, message);
  if (tab == active_tab_) showLatest();
}

// Shows each player like the sender of a message that has no text.
void Dialog_Chat::fillupBanlist(const std::vector<BannedPlayer>& players) {
  History entries;
  for (const auto& [qvuid, name] : players) {
    const auto entry = runtime::Record::array({ChatMessage::TYPE_BANLIST, qvuid, name});
    entries.emplace_back(entry, *gui.application.clock);
  }
  fillupHistory(CHAT_BANLIST, entries);
}

// Shows the message. If another tab is open, marks the message's tab instead.
void Dialog_Chat::onNewMessage(Tab tab, const ChatMessage& message) {
  Channel& channel = *channels_.at(tab);
  insert(channel, message);
  if (tab == active_tab_) {
    showLatest(/*animated=*/true);
  } else {
    markAsNew(tab);
  }
}

void Dialog_Chat::clear(Tab tab) {
  fillupHistory(tab, {});
  Channel& channel = *channels_.at(tab);
  channel.replying_to.reset();
  channel.typed_text.clear();
  channel.has_new_messages = false;
  channel.wg_exclamation->alpha = 0;
  if (tab != active_tab_) return;
  lbl_text.setText("");
  showReply();  // hides the line, since there is nobody to reply to
}

// Adds a message at the end of the channel. Only the newest messages are kept.
void Dialog_Chat::insert(Channel& channel, const ChatMessage& message) {
  const bool shares_last_block = !channel.blocks.empty() && channel.blocks.back()->tryToAdd(message);
  if (shares_last_block) return;
  const bool is_about_unknown_card = message.isAboutCard() && !items_->find(message.card_id);
  if (is_about_unknown_card) return;

  // The list of banned players stays complete, since it is where they can be unbanned.
  const bool is_banned_player = message.type == ChatMessage::TYPE_BANLIST;
  constexpr std::size_t most_older_blocks = 15;  // above the new one
  while (!is_banned_player && channel.blocks.size() > most_older_blocks) dropOldest(channel);
  addBlock(channel, message);
}

// Shows the message below the others.
void Dialog_Chat::addBlock(Channel& channel, const ChatMessage& message) {
  const bool is_own = message.qvuid == own_qvuid_;
  const auto block =
      std::make_shared<ChatBlock>(gui, message, *items_, is_own, handlersFor(channel, message));
  if (!channel.blocks.empty()) block->y = channel.blocks.back()->bottom() + gap_between_blocks;
  channel.blocks.push_back(block);
  channel.wg_list->addChild(block);
}

// Returns what the buttons beside a message do.
ChatBlock::Handlers Dialog_Chat::handlersFor(Channel& channel, const ChatMessage& message) {
  ChatBlock::Handlers handlers;
  handlers.btn_watch = [this, message] { handlers_.on_action_fn(message); };
  handlers.btn_mute = [this, message] { handlers_.on_ban_player_click_fn(message); };
  handlers.btn_info = [this, qvuid = message.qvuid] { handlers_.on_user_click_fn(qvuid); };

  const bool is_banned_player = message.type == ChatMessage::TYPE_BANLIST;
  if (is_banned_player) {
    handlers.btn_reply = [this, qvuid = message.qvuid] { handlers_.on_unban_player_click_fn(qvuid); };
  } else {
    handlers.btn_reply = [this, &channel, message] { toggleReply(channel, message); };
  }
  return handlers;
}

// Called when the player taps the button for replying. The next message replies to this player; a second tap
// cancels that.
void Dialog_Chat::toggleReply(Channel& channel, const ChatMessage& message) {
  const bool is_already_replying = channel.replying_to && channel.replying_to->qvuid == message.qvuid;
  if (is_already_replying) {
    channel.replying_to.reset();
  } else {
    channel.replying_to = message;
  }
  showReply();
}

// Removes the oldest block and moves the others up. The list scrolls by the same distance, so that the
// visible messages stay in place.
void Dialog_Chat::dropOldest(Channel& channel) {
  channel.wg_list->removeChild(*channel.blocks.front());
  channel.blocks.pop_front();
  const double distance = channel.blocks.front()->y;  // since the list begins at 0
  for (const auto& block : channel.blocks) block->y -= distance;

  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  const bool is_shown = active_tab_ && channels_[*active_tab_].get() == &channel;
  if (!is_shown) return;
  const double new_position = scroll.scrollPosition().y - distance;
  scroll.scrollTo({0, std::max(0., new_position)});
}

void Dialog_Chat::affectBannedUserMessage(Tab tab, const std::string& qvuid) {
  Channel& channel = *channels_.at(tab);
  const bool is_replying_to_player = channel.replying_to && channel.replying_to->qvuid == qvuid;
  if (is_replying_to_player) channel.replying_to.reset();
  showReply();

  double top = 0;
  for (const auto& block : channel.blocks) {
    const bool is_from_banned_player = block->message().qvuid == qvuid;
    if (is_from_banned_player && !block->isBanned()) block->showAsBanned();
    block->y = top;  // the blocks above may have become lower
    top = block->bottom() + gap_between_blocks;
  }
  if (tab == active_tab_) showLatest();
}

}  // namespace lobby
