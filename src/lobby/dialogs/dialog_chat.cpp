#include "lobby/dialogs/dialog_chat.h"

#include <algorithm>

#include "gui/gui.h"
#include "gui/panel.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace lobby {

static constexpr double gap = 4;       // between messages
static constexpr double padding = 18;  // to the left of messages

Dialog_Chat::Dialog_Chat(Gui& gui) : Symbol(gui, "asset_dlg_chatbox") {
  // An invisible rectangle lets the player also scroll by dragging the gaps between messages.
  const runtime::Rectangle area = wg_pad_.getBounds(this);
  const auto ground = std::make_shared<runtime::Shape>();
  ground->rectangle({0, 0, area.width, area.height}, /*color=*/0, /*alpha=*/0);
  lists_->addChild(ground);

  // The messages fill the area of `wg_pad_`, and are drawn below the marks of the tabs.
  addChildUnder(lists_, "lists", marks_of_tabs_, area.x, area.y);

  // Each tab has a channel, and an exclamation mark that is shown while the channel has new messages.
  const std::array<DisplayObject*, 4> marks = marks_of_tabs_.children("wg_exclamation");
  for (DisplayObject* mark : marks) {
    Channel& channel = *channels_.emplace_back(std::make_unique<Channel>(gui));
    channel.wg_list->x = padding;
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

void Dialog_Chat::setActiveTab(std::size_t tab) {
  if (tab == active_tab_) return;
  if (active_tab_) {
    Channel& previous = *channels_[*active_tab_];
    previous.scroll_ctrl.removeScrollControll();
    lists_->removeChild(*previous.wg_list);
  }

  active_tab_ = tab;
  Channel& channel = *channels_.at(tab);
  lists_->addChild(channel.wg_list);
  channel.scroll_ctrl.addScrollControl(*channel.wg_list, *lists_);
  showLatest(channel);
  showReply();
  const bool had_new_messages = channel.wg_exclamation->alpha == 1;
  if (had_new_messages) fadeOutMark(*channel.wg_exclamation);
  orderTabs();
}

void Dialog_Chat::fadeOutMark(DisplayObject& exclamation) {
  constexpr double seconds = 0.5;
  const auto fade_out = [mark = exclamation.shared_from_this()](double progress) {
    mark->alpha = 1 - progress;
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
void Dialog_Chat::showLatest(Channel& channel, bool animated) {
  const bool is_banlist = &channel == channels_.back().get();
  lbl_empty_.visible = !is_banlist && channel.blocks.empty();

  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  if (scroll.contentHeightFitsViewport()) {
    scroll.scrollToTop();
  } else if (!scroll.followsFinger()) {  // doesn't interrupt a player who is dragging the list
    scroll.scrollToBottom(animated);     // continues a running scroll animation to the new end
  }
}

void Dialog_Chat::enableInput(bool on) {
  btn_post.visible = on;
  lbl_text.visible = on;
  wg_input_.visible = on;
}

// Replies

std::optional<std::string> Dialog_Chat::replyingTo() const {
  if (!active_tab_) return {};
  return channels_[*active_tab_]->replying_to;
}

// Shows above the input field to whom the player is replying, if anybody.
void Dialog_Chat::showReply() {
  const std::optional<std::string> name = replyingTo();
  lbl_reply_to_.visible = name.has_value();
  if (name) lbl_reply_to_.setText(gui.language.tr("[ответ для %1]", "[reply to %1]", {*name}));
}

// Messages

void Dialog_Chat::fillupHistory(std::size_t chan_idx, const History& history) {
  Channel& channel = *channels_.at(chan_idx);
  channel.blocks.clear();
  channel.wg_list->removeChildren();
  for (const ChatMessage& message : history) insert(channel, message);
  if (chan_idx == active_tab_) showLatest(channel);
}

// Shows the message. If another tab is open, marks the message's tab instead.
void Dialog_Chat::onNewMessage(std::size_t chan_idx, const ChatMessage& message) {
  Channel& channel = *channels_.at(chan_idx);
  insert(channel, message);
  if (chan_idx == active_tab_) {
    showLatest(channel, /*animated=*/true);
  } else {
    channel.wg_exclamation->alpha = 1;
  }
}

void Dialog_Chat::clear() {
  for (std::size_t i = 0; i < channels_.size(); ++i) {
    fillupHistory(i, {});
    channels_[i]->replying_to.reset();
    channels_[i]->wg_exclamation->alpha = 0;
  }
  lbl_text.setText("");
  showReply();  // hides the line, since there is nobody to reply to
}

// Returns what the chat shows below the sender's name.
std::string Dialog_Chat::textOf(const ChatMessage& message) const {
  const core::Language& language = gui.language;
  if (message.type == ChatMessage::TYPE_TALK) {
    if (!message.replied_to) return message.text;
    return language.tr("Ответ для %1: %2", "Reply to %1: %2", {*message.replied_to, message.text});
  }
  if (message.type == ChatMessage::TYPE_ARENAVICTORY) {
    return language.tr("%1 побеждает на арене %2!", "%1 beats %2 in the arena!",
                       {message.name, message.opponent_name});
  }
  return textAboutCard(message);
}

// Such as "Knight Ben wins card 'EXECUTOR' in the lottery"
std::string Dialog_Chat::textAboutCard(const ChatMessage& message) const {
  core::Text text;
  if (message.type == ChatMessage::TYPE_CARDUPGRADE) {
    text = {"%1 %2 получает карту «%3» ур. %4", "%1 %2 now has card '%3' at level %4"};
  } else if (message.type == ChatMessage::TYPE_SHARDCARD) {
    text = {"%1 %2 собирает из осколков карту «%3»", "%1 %2 collects card '%3' from the shards"};
  } else {
    text = {"%1 %2 выигрывает в лотерею карту «%3»", "%1 %2 wins card '%3' in the lottery"};
  }

  const core::Language& language = gui.language;
  const std::string rank = runtime::capitalized(language.tr(MilitaryRankType::names[message.military_rank]));
  const std::string card = runtime::toUpper(items_->find(message.card_id)->name);
  const std::uint32_t shown_level = message.card_level + 1;  // texts count levels from 1
  return language.tr(text, {rank, message.name, card, shown_level});
}

// Whether a new message can be shown below the others of a block, without a header of its own.
bool Dialog_Chat::canBeMergedInto(const Block& block, const ChatMessage& message) {
  constexpr int most_merged_messages = 6;
  const ChatMessage& first = block.message;
  const bool are_both_talk = first.type == ChatMessage::TYPE_TALK && message.type == ChatMessage::TYPE_TALK;
  const bool is_same_player = first.qvuid == message.qvuid;
  const bool is_full = block.merged_messages >= most_merged_messages;
  return are_both_talk && is_same_player && !is_full && !block.banned;
}

// Adds a message at the end of the channel.
void Dialog_Chat::insert(Channel& channel, const ChatMessage& message) {
  // Adds the text to the previous message if they can share a header.
  if (!channel.blocks.empty()) {
    Block& last = channel.blocks.back();
    if (canBeMergedInto(last, message)) {
      ++last.merged_messages;
      const std::string former_text = last.content->textField("lbl_text").text();
      setTextAndFitHeight(last, former_text + "\n" + textOf(message));
      return;
    }
  }

  const bool is_about_unknown_card = message.isAboutCard() && !items_->find(message.card_id);
  if (is_about_unknown_card) return;

  // The list of banned players stays complete, since it is where they can be unbanned.
  const bool is_banned_player = message.type == ChatMessage::TYPE_BANLIST;
  constexpr std::size_t most_older_blocks = 15;  // above the new one
  while (!is_banned_player && channel.blocks.size() > most_older_blocks) dropOldest(channel);

  double top = 0;
  if (!channel.blocks.empty()) top = channel.blocks.back().bottom() + gap;
  Block& block = channel.blocks.emplace_back(Block{message, std::make_shared<runtime::Container>()});
  block.container->y = top;
  addHeader(block);
  if (!is_banned_player) addContent(block);
  setUpButtons(channel, block);
  channel.wg_list->addChild(block.container);
}

// Adds the line with the sender's name and the buttons.
void Dialog_Chat::addHeader(Block& block) {
  const ChatMessage& message = block.message;
  Symbol& header = block.container->make<Symbol>(gui, "asset_mc_chat_header_element");
  block.header = &header;
  block.height = header.bounds().height;
  header.textField("lbl_name").setText(message.name);
  const bool has_rank_and_date = message.type != ChatMessage::TYPE_BANLIST;
  header.displayObject("wg_rank").visible = has_rank_and_date;
  header.displayObject("lbl_date").visible = has_rank_and_date;
  if (!has_rank_and_date) return;
  fillupRankIcon(header.symbol("wg_rank"), message.military_rank);
  header.textField("lbl_date").setText(message.date);
}

// Adds the text below the header.
void Dialog_Chat::addContent(Block& block) {
  const ChatMessage& message = block.message;
  Symbol& content = block.container->make<Symbol>(gui, "asset_mc_chat_content_element");
  block.content = &content;
  content.y = block.height;  // below the header

  const bool is_about_duel = message.type == ChatMessage::TYPE_ARENAVICTORY;
  // Only duels of this version of the game can be played back.
  const bool is_same_version = message.arena_gameplay_version == platform::StaticConfig::GAMEPLAY_VERSION;
  const bool has_replay = is_about_duel && is_same_version;
  Button& btn_watch = content.button("btn_watch");
  btn_watch.visible = has_replay;
  onTap(block, btn_watch, [this, message] { handlers_.on_action_fn(message); });

  TextField& lbl_text = content.textField("lbl_text");
  double width = lbl_text.style().boxWidth;
  if (has_replay) width = btn_watch.x - lbl_text.x - gap;  // the text ends before the button
  constexpr double as_high_as_text = 0;
  lbl_text.resize(width, as_high_as_text);
  setTextAndFitHeight(block, textOf(message));
}

// Makes the box behind the text as high as needed, and gives it the colour of the message's type.
void Dialog_Chat::setTextAndFitHeight(Block& block, const std::string& text) {
  static constexpr runtime::Rgb colors[] = {/*talk*/ 0x666666,    /*ban list*/ 0x666666,
                                            /*upgrade*/ 0x59B12F, /*shards*/ 0xB12F2F,
                                            /*lottery*/ 0x9933FF, /*arena*/ 0xFF6666};
  static_assert(std::size(colors) == ChatMessage::NUM_TYPES);
  Symbol& content = *block.content;
  TextField& lbl_text = content.child("lbl_text");
  lbl_text.setText(text);
  constexpr double text_margins = 8, button_margins = 6;
  double height = std::ceil(lbl_text.textSize().y) + text_margins;
  const Button& btn_watch = content.button("btn_watch");
  if (btn_watch.visible) height = std::max(height, btn_watch.bounds().height + button_margins);

  // The layout contains a box for talk and one for news. Only one of them is shown.
  const bool is_talk = block.message.type == ChatMessage::TYPE_TALK;
  const char* used_box = is_talk ? "wg_talk" : "wg_ground";
  const char* other_box = is_talk ? "wg_ground" : "wg_talk";
  content.displayObject(other_box).visible = false;
  gui::Panel& box = content.child(used_box);
  box.resize({box.size().x, height});
  box.color = runtime::Color(colors[block.message.type]);

  content.growTo(height);
  block.height = block.header->bounds().height + height;
}

// Sets up the buttons with which the player can react to the sender of a message.
void Dialog_Chat::setUpButtons(Channel& channel, Block& block) {
  const ChatMessage& message = block.message;
  const bool is_talk = message.type == ChatMessage::TYPE_TALK;
  const bool is_banned_player = message.type == ChatMessage::TYPE_BANLIST;
  const bool is_from_others = message.qvuid != own_qvuid_;

  Button& btn_mute = block.header->button("btn_mute");
  btn_mute.visible = is_from_others && is_talk;
  onTap(block, btn_mute, [this, message] { handlers_.on_ban_player_click_fn(message); });

  Button& btn_info = block.header->button("btn_info");
  btn_info.visible = is_from_others && !is_banned_player;
  onTap(block, btn_info, [this, qvuid = message.qvuid] { handlers_.on_user_click_fn(qvuid); });

  Button& btn_reply = block.header->button("btn_reply");
  // In the list of banned players, this button ends the ban.
  btn_reply.visible = is_from_others && (is_talk || is_banned_player);
  btn_reply.displayObject("wg_unban").visible = is_banned_player;
  btn_reply.displayObject("wg_reply").visible = !is_banned_player;
  if (is_banned_player) {
    onTap(block, btn_reply, [this, qvuid = message.qvuid] { handlers_.on_unban_player_click_fn(qvuid); });
  } else {
    onTap(block, btn_reply, [this, &channel, name = message.name] { toggleReply(channel, name); });
  }
}

// Called when the player taps the button for replying. The next message replies to this player; a second tap
// cancels that.
void Dialog_Chat::toggleReply(Channel& channel, const std::string& name) {
  const bool is_already_replying = channel.replying_to == name;
  if (is_already_replying) {
    channel.replying_to.reset();
  } else {
    channel.replying_to = name;
  }
  showReply();
}

// Calls the handler when the player taps the button, but not when the list is dragged there.
void Dialog_Chat::onTap(Block& block, Button& button, std::function<void()> handler) {
  const auto play_sound_and_handle = [this, handler = std::move(handler)](DisplayObject& tapped) {
    gui.ClickHandlerShim(&tapped, handler);
  };
  block.taps.push_back(std::make_unique<gui::TapHandler>(button, play_sound_and_handle));
}

// Removes the oldest block and moves the others up. The list scrolls by the same distance, so that the
// visible messages stay in place.
void Dialog_Chat::dropOldest(Channel& channel) {
  const Block oldest = std::move(channel.blocks.front());
  channel.blocks.pop_front();
  channel.wg_list->removeChild(*oldest.container);
  const double distance = oldest.height + gap;
  for (Block& block : channel.blocks) block.container->y -= distance;

  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  const bool is_shown = active_tab_ && channels_[*active_tab_].get() == &channel;
  if (!is_shown) return;
  const double new_position = scroll.scrollPosition().y - distance;
  scroll.scrollTo({0, std::max(0., new_position)});
}

void Dialog_Chat::affectBannedUserMessage(std::size_t chan_idx, const std::string& qvuid) {
  Channel& channel = *channels_.at(chan_idx);
  double top = 0;
  for (Block& block : channel.blocks) {
    if (block.message.qvuid == qvuid && !block.banned) showAsBanned(block);
    // The blocks above may have become lower.
    block.container->y = top;
    top += block.height + gap;
  }
  if (chan_idx == active_tab_) showLatest(channel);
}

// Called for a message whose sender has been banned.
void Dialog_Chat::showAsBanned(Block& block) {
  block.banned = true;
  TextField& lbl_name = block.header->textField("lbl_name");
  lbl_name.setOverflow(TextField::Overflow::smaller);
  lbl_name.setText(gui.language.tr("%1 [забанен]", "%1 [banned]", {block.message.name}));
  block.header->button("btn_reply").visible = false;
  block.header->button("btn_info").visible = false;
  block.header->button("btn_mute").visible = false;
  setTextAndFitHeight(block, "...");  // instead of the message
}

}  // namespace lobby
