#include "lobby/dialogs/chat_block.h"

#include <algorithm>
#include <cmath>

#include "gui/gui.h"
#include "gui/panel.h"
#include "lobby/dialogs/rank_icon.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"
#include "runtime/text.h"

namespace lobby {

// Such as "Knight Ben wins card 'EXECUTOR' in the lottery"
static std::string textAboutCard(const core::Language& language, const ChatMessage& message,
                                 const AllItemsDatabase& items) {
  core::Text text;
  if (message.type == ChatMessage::TYPE_CARDUPGRADE) {
    text = {"%1 %2 получает карту «%3» ур. %4", "%1 %2 now has card '%3' at level %4"};
  } else if (message.type == ChatMessage::TYPE_SHARDCARD) {
    text = {"%1 %2 собирает из осколков карту «%3»", "%1 %2 collects card '%3' from the shards"};
  } else {
    text = {"%1 %2 выигрывает в лотерею карту «%3»", "%1 %2 wins card '%3' in the lottery"};
  }

  const std::string rank = runtime::capitalized(language.tr(MilitaryRankType::names[message.military_rank]));
  const std::string card = runtime::toUpper(items.find(message.card_id)->name);
  const std::uint32_t shown_level = message.card_level + 1;  // texts count levels from 1
  return language.tr(text, {rank, message.name, card, shown_level});
}

// Returns what the chat shows below the sender's name.
static std::string chatTextOf(const core::Language& language, const ChatMessage& message,
                              const AllItemsDatabase& items) {
  if (message.type == ChatMessage::TYPE_TALK) {
    if (!message.replied_to) return message.text;
    return language.tr("Ответ для %1: %2", "Reply to %1: %2", {*message.replied_to, message.text});
  }
  if (message.type == ChatMessage::TYPE_ARENAVICTORY) {
    return language.tr("%1 побеждает на арене %2!", "%1 beats %2 in the arena!",
                       {message.name, message.opponent_name});
  }
  return textAboutCard(language, message, items);
}

ChatBlock::ChatBlock(Gui& gui, const ChatMessage& message, const AllItemsDatabase& items, bool is_own)
    : message_(message), header_(make<Symbol>(gui, "asset_mc_chat_header_element")), items_(items) {
  fillHeader(is_own);
  const bool has_text = message.type != ChatMessage::TYPE_BANLIST;
  if (has_text) addContent();
}

// Shows the sender, and the buttons with which the player can react.
void ChatBlock::fillHeader(bool is_own) {
  height_ = header_.bounds().height;
  const bool is_talk = message_.type == ChatMessage::TYPE_TALK;
  const bool is_banned_player = message_.type == ChatMessage::TYPE_BANLIST;
  header_.textField("lbl_name").setText(message_.name);
  header_.displayObject("wg_rank").visible = !is_banned_player;
  header_.displayObject("lbl_date").visible = !is_banned_player;
  if (!is_banned_player) {
    fillupRankIcon(header_.symbol("wg_rank"), message_.military_rank);
    header_.textField("lbl_date").setText(message_.date);
  }

  btn_mute.visible = !is_own && is_talk;
  btn_info.visible = !is_own && !is_banned_player;
  btn_reply.visible = !is_own && (is_talk || is_banned_player);
  btn_reply.displayObject("wg_unban").visible = is_banned_player;
  btn_reply.displayObject("wg_reply").visible = !is_banned_player;
}

// Adds the text below the header.
void ChatBlock::addContent() {
  content_ = &make<Symbol>(header_.gui, "asset_mc_chat_content_element");
  content_->y = height_;  // below the header

  const bool is_about_duel = message_.type == ChatMessage::TYPE_ARENAVICTORY;
  // Only duels of this version of the game can be played back.
  const bool is_same_version = message_.arena_gameplay_version == platform::StaticConfig::GAMEPLAY_VERSION;
  const bool has_replay = is_about_duel && is_same_version;
  btn_watch = &content_->button("btn_watch");
  btn_watch->visible = has_replay;

  TextField& lbl_text = content_->textField("lbl_text");
  double width = lbl_text.style().boxWidth;
  constexpr double gap = 4, as_high_as_text = 0;
  if (has_replay) width = btn_watch->x - lbl_text.x - gap;  // the text ends before the button
  lbl_text.resize(width, as_high_as_text);
  setTextAndFitHeight(chatTextOf(header_.gui.language, message_, items_));
}

// Makes the box behind the text as high as needed, and gives it the colour of the message's type.
void ChatBlock::setTextAndFitHeight(const std::string& text) {
  static constexpr runtime::Rgb colors[] = {/*talk*/ 0x666666,    /*ban list*/ 0x666666,
                                            /*upgrade*/ 0x59B12F, /*shards*/ 0xB12F2F,
                                            /*lottery*/ 0x9933FF, /*arena*/ 0xFF6666};
  static_assert(std::size(colors) == ChatMessage::NUM_TYPES);
  TextField& lbl_text = content_->child("lbl_text");
  lbl_text.setText(text);
  constexpr double text_margins = 8, button_margins = 6;
  double height = std::ceil(lbl_text.textSize().y) + text_margins;
  if (btn_watch->visible) height = std::max(height, btn_watch->bounds().height + button_margins);

  // The layout contains a box for talk and one for news. Only one of them is shown.
  const bool is_talk = message_.type == ChatMessage::TYPE_TALK;
  const char* used_box = is_talk ? "wg_talk" : "wg_ground";
  const char* other_box = is_talk ? "wg_ground" : "wg_talk";
  content_->displayObject(other_box).visible = false;
  gui::Panel& box = content_->child(used_box);
  box.resize({box.size().x, height});
  box.color = runtime::Color(colors[message_.type]);

  content_->growTo(height);
  height_ = header_.bounds().height + height;
}

bool ChatBlock::canTake(const ChatMessage& next_message) const {
  constexpr int most_added = 6;
  const bool are_both_talk =
      message_.type == ChatMessage::TYPE_TALK && next_message.type == ChatMessage::TYPE_TALK;
  const bool is_same_player = message_.qvuid == next_message.qvuid;
  const bool is_full = num_added_ >= most_added;
  return are_both_talk && is_same_player && !is_full && !is_banned_;
}

void ChatBlock::add(const ChatMessage& next_message) {
  ++num_added_;
  const std::string former_text = content_->textField("lbl_text").text();
  setTextAndFitHeight(former_text + "\n" + chatTextOf(header_.gui.language, next_message, items_));
}

void ChatBlock::showAsBanned() {
  is_banned_ = true;
  TextField& lbl_name = header_.textField("lbl_name");
  lbl_name.setOverflow(TextField::Overflow::smaller);
  lbl_name.setText(header_.gui.language.tr("%1 [забанен]", "%1 [banned]", {message_.name}));
  btn_reply.visible = false;
  btn_info.visible = false;
  btn_mute.visible = false;
  setTextAndFitHeight("...");  // instead of the message
}

void ChatBlock::onTap(Button& button, std::function<void()> handler) {
  const auto play_sound_and_handle = [&gui = header_.gui,
                                      handler = std::move(handler)](runtime::DisplayObject& tapped) {
    gui.ClickHandlerShim(&tapped, handler);
  };
  taps_.push_back(std::make_unique<gui::TapHandler>(button, play_sound_and_handle));
}

}  // namespace lobby
