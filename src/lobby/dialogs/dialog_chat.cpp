#include "lobby/dialogs/dialog_chat.h"

#include <algorithm>

#include "gui/gui.h"
#include "gui/panel.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace lobby {

static constexpr std::size_t mostBlocks = 15;  // in each tab, not counting the newest one
static constexpr int mostMerged = 6;
static constexpr double gap = 4, padding = 18;

Dialog_Chat::Dialog_Chat(Gui& gui) : Symbol(gui, "asset_dlg_chatbox") {
  const runtime::Rectangle area = wg_pad_.getBounds(this);
  const auto ground = std::make_shared<runtime::Shape>();  // makes the gaps between messages touchable, too
  ground->rectangle({0, 0, area.width, area.height}, 0, 0);
  lists_->addChild(ground);
  addChildUnder(lists_, "lists", wg_exclamations_, area.x, area.y);
  const std::array<DisplayObject*, 4> marks = symbol("wg_exclamations").children("wg_exclamation");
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
  if (tab == active_) return;
  if (active_) {
    Channel& last = *channels_[*active_];
    last.scroll_ctrl.removeScrollControll();
    lists_->removeChild(*last.wg_list);
  }
  active_ = tab;
  Channel& channel = *channels_.at(tab);
  lists_->addChild(channel.wg_list);
  channel.scroll_ctrl.addScrollControl(*channel.wg_list, *lists_);
  bringUpToDate(channel);
  showReply();
  if (channel.wg_exclamation->alpha == 1) {
    gui.loop.task.process(
        [mark = channel.wg_exclamation->shared_from_this()](double progress) { mark->alpha = 1 - progress; },
        0.5);
  }
  // Tabs overlap, so those closer to the active tab are drawn above the others.
  std::vector<std::size_t> order;  // from bottom to top
  for (std::size_t i = 0; i < tab; ++i) order.push_back(i);
  for (std::size_t i = btn_tabs.size(); i-- > tab;) order.push_back(i);
  for (const std::size_t i : order) {
    setChildIndex(*btn_tabs[i], childIndex(wg_exclamations_) - 1);
    SetDisplayObjectSelectionState(*btn_tabs[i], i == tab);
  }
}

void Dialog_Chat::bringUpToDate(Channel& channel, bool animated) {
  const bool isBanlist = &channel == channels_.back().get();
  lbl_empty_.visible = !isBanlist && channel.blocks.empty();
  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  if (scroll.contentHeightFitsViewport()) return scroll.scrollToTop();
  if (!scroll.held()) scroll.scrollToBottom(animated);  // continues a running scroll animation to the new end
}

void Dialog_Chat::enableInput(bool on) {
  for (DisplayObject* part :
       {static_cast<DisplayObject*>(&btn_post), static_cast<DisplayObject*>(&lbl_text), &wg_input_}) {
    part->visible = on;
  }
}

// Replies

std::optional<std::string> Dialog_Chat::replyingTo() const {
  return active_ ? channels_[*active_]->replying_to : std::nullopt;
}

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
  if (chan_idx == active_) bringUpToDate(channel);
}

void Dialog_Chat::onNewMessage(std::size_t chan_idx, const ChatMessage& message) {
  Channel& channel = *channels_.at(chan_idx);
  insert(channel, message);
  if (chan_idx == active_) {
    bringUpToDate(channel, /*animated=*/true);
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
  showReply();
}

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
  static constexpr core::Text texts[] = {
      {"%1 %2 получает карту «%3» ур. %4", "%1 %2 now has card '%3' at level %4"},
      {"%1 %2 собирает из осколков карту «%3»", "%1 %2 collects card '%3' from the shards"},
      {"%1 %2 выигрывает в лотерею карту «%3»", "%1 %2 wins card '%3' in the lottery"}};
  static_assert(runtime::goesUpTo(texts, ChatMessage::TYPE_LOTTERYBIGWIN - ChatMessage::TYPE_CARDUPGRADE));
  return language.tr(
      texts[message.type - ChatMessage::TYPE_CARDUPGRADE],
      {runtime::capitalized(language.tr(MilitaryRankType::names[message.military_rank])), message.name,
       runtime::toUpper(items_->find(message.card_id)->name), message.card_level + 1});
}

void Dialog_Chat::insert(Channel& channel, const ChatMessage& message) {
  if (!channel.blocks.empty()) {
    Block& last = channel.blocks.back();
    if (message.type == ChatMessage::TYPE_TALK && last.message.type == ChatMessage::TYPE_TALK &&
        last.message.qvuid == message.qvuid && last.merged < mostMerged && !last.banned) {
      ++last.merged;
      return write(last, last.content->textField("lbl_text").text() + "\n" + textOf(message));
    }
  }
  const bool wonCard =
      message.type >= ChatMessage::TYPE_CARDUPGRADE && message.type <= ChatMessage::TYPE_LOTTERYBIGWIN;
  if (wonCard && !items_->find(message.card_id)) return;
  const bool listed = message.type == ChatMessage::TYPE_BANLIST;
  while (!listed && channel.blocks.size() > mostBlocks) dropOldest(channel);

  const double top =
      channel.blocks.empty() ? 0 : channel.blocks.back().place->y + channel.blocks.back().height + gap;
  Block& block =
      channel.blocks.emplace_back(Block{message, std::make_shared<runtime::Container>(), nullptr, nullptr});
  block.header = &block.place->make<Symbol>(gui, "asset_mc_chat_header_element");
  block.height = block.header->bounds().height;
  block.place->y = top;
  Symbol& header = *block.header;
  header.textField("lbl_name").setText(message.name);
  header.displayObject("wg_rank").visible = header.displayObject("lbl_date").visible = !listed;
  if (!listed) {
    fillupRankIcon(header.symbol("wg_rank"), message.military_rank);
    header.textField("lbl_date").setText(message.date);
    block.content = &block.place->make<Symbol>(gui, "asset_mc_chat_content_element");
    block.content->y = block.height;
    const bool replays = message.type == ChatMessage::TYPE_ARENAVICTORY &&
                         message.arena_gameplay_version == platform::StaticConfig::GAMEPLAY_VERSION;
    Button& btn_watch = block.content->button("btn_watch");
    btn_watch.visible = replays;
    onTap(block, btn_watch, [this, message] { handlers_.on_action_fn(message); });
    TextField& lbl_text = block.content->textField("lbl_text");
    lbl_text.resize(replays ? btn_watch.x - lbl_text.x - gap : lbl_text.style().boxWidth, 0);
    write(block, textOf(message));
  }
  wire(channel, block);
  channel.wg_list->addChild(block.place);
}

void Dialog_Chat::write(Block& block, const std::string& text) {
  static constexpr runtime::Rgb colors[] = {0x666666, 0x666666, 0x59B12F, 0xB12F2F, 0x9933FF, 0xFF6666};
  static_assert(std::size(colors) == ChatMessage::NUM_TYPES);
  Symbol& content = *block.content;
  TextField& lbl_text = content.child("lbl_text");
  lbl_text.setText(text);
  const Button& btn_watch = content.button("btn_watch");
  const double height =
      std::max(std::ceil(lbl_text.textSize().y) + 8, btn_watch.visible ? btn_watch.bounds().height + 6 : 0);
  const bool isNews = block.message.type != ChatMessage::TYPE_TALK;
  content.displayObject(isNews ? "wg_talk" : "wg_ground").visible = false;
  gui::Panel& wg_ground = content.child(isNews ? "wg_ground" : "wg_talk");
  wg_ground.resize({wg_ground.size().x, height});
  wg_ground.color = runtime::Color(colors[block.message.type]);
  content.growTo(height);
  block.height = block.header->bounds().height + height;
}

// Sets up the buttons with which the player can react to the sender of a message.
void Dialog_Chat::wire(Channel& channel, Block& block) {
  const ChatMessage& message = block.message;
  const bool talks = message.type == ChatMessage::TYPE_TALK,
             listed = message.type == ChatMessage::TYPE_BANLIST;
  const bool others = message.qvuid != own_qvuid_;
  Button &btn_reply = block.header->button("btn_reply"), &btn_info = block.header->button("btn_info"),
         &btn_mute = block.header->button("btn_mute");
  btn_reply.visible = others && (talks || listed);
  btn_reply.displayObject("wg_unban").visible = listed;
  btn_reply.displayObject("wg_reply").visible = !listed;
  btn_mute.visible = others && talks;
  btn_info.visible = others && !listed;
  onTap(block, btn_mute, [this, message] { handlers_.on_ban_player_click_fn(message); });
  onTap(block, btn_info, [this, qvuid = message.qvuid] { handlers_.on_user_click_fn(qvuid); });
  onTap(block, btn_reply, [this, &channel, listed, message] {
    if (listed) return handlers_.on_unban_player_click_fn(message.qvuid);
    channel.replying_to = channel.replying_to == message.name ? std::nullopt : std::optional(message.name);
    showReply();
  });
}

void Dialog_Chat::onTap(Block& block, Button& button, std::function<void()> handler) {
  block.taps.push_back(std::make_unique<gui::TapHandler>(
      button,
      [this, handler = std::move(handler)](DisplayObject& met) { gui.ClickHandlerShim(&met, handler); }));
}

// Removes the oldest block and moves the others up. The list scrolls by the same distance, so that the
// visible messages stay in place.
void Dialog_Chat::dropOldest(Channel& channel) {
  const Block oldest = std::move(channel.blocks.front());
  channel.blocks.pop_front();
  channel.wg_list->removeChild(*oldest.place);
  const double room = oldest.height + gap;
  for (Block& block : channel.blocks) block.place->y -= room;
  ScrollController& scroll = channel.scroll_ctrl;
  scroll.contentHasChanged();
  if (active_ && channels_[*active_].get() == &channel) {
    scroll.scrollTo({0, std::max(0., scroll.scrollPosition().y - room)});
  }
}

void Dialog_Chat::affectBannedUserMessage(std::size_t chan_idx, const std::string& qvuid) {
  Channel& channel = *channels_.at(chan_idx);
  double top = 0;
  for (Block& block : channel.blocks) {
    if (block.message.qvuid == qvuid && !block.banned) {
      block.banned = true;
      TextField& lbl_name = block.header->textField("lbl_name");
      lbl_name.setOverflow(TextField::Overflow::smaller);
      lbl_name.setText(gui.language.tr("%1 [забанен]", "%1 [banned]", {block.message.name}));
      for (const char* name : {"btn_reply", "btn_info", "btn_mute"})
        block.header->button(name).visible = false;
      write(block, "...");
    }
    block.place->y = top;
    top += block.height + gap;
  }
  if (chan_idx == active_) bringUpToDate(channel);
}

}  // namespace lobby
