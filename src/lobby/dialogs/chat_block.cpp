#include "lobby/dialogs/chat_block.h"

#include <algorithm>
#include <cmath>

#include "bridge/battle_checksum.h"
#include "core/dates.h"
#include "core/durations.h"
#include "gui/gui.h"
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

ChatBlock::ChatBlock(Gui& gui, const ChatMessage& message, const AllItemsDatabase& items, bool is_own,
                     Handlers handlers)
    : message_(message), items_(items), header_(make<Symbol>(gui, "asset_mc_chat_header_element")) {
  fillHeader(is_own);
  const bool has_text = message.type != ChatMessage::TYPE_BANLIST;
  if (has_text) addContent();

  if (content_) onTap(content_->btn_watch, std::move(handlers.btn_watch));
  onTap(btn_mute_, std::move(handlers.btn_mute));
  onTap(btn_info_, std::move(handlers.btn_info));
  onTap(btn_reply_, std::move(handlers.btn_reply));
}

void ChatBlock::onTap(Button& button, std::function<void()> handler) {
  const auto play_sound_and_handle = [&gui = header_.gui,
                                      handler = std::move(handler)](runtime::DisplayObject& tapped) {
    gui.ClickHandlerShim(&tapped, handler);
  };
  taps_.push_back(std::make_unique<gui::TapHandler>(button, play_sound_and_handle));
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
    showDate(header_.gui.application.clock->unixTime());
  }

  btn_mute_.visible = !is_own && is_talk;
  btn_info_.visible = !is_own && !is_banned_player;
  btn_reply_.visible = !is_own && (is_talk || is_banned_player);
  btn_reply_.displayObject("wg_unban").visible = is_banned_player;
  btn_reply_.displayObject("wg_reply").visible = !is_banned_player;
}

// Adds the text below the header, in a box that has the colour of the message's type.
void ChatBlock::addContent() {
  static constexpr runtime::Rgb colors[] = {/*talk*/ 0x666666,    /*ban list*/ 0x666666,
                                            /*upgrade*/ 0x59B12F, /*shards*/ 0xB12F2F,
                                            /*lottery*/ 0x9933FF, /*arena*/ 0xFF6666};
  static_assert(std::size(colors) == ChatMessage::NUM_TYPES);
  Symbol& symbol = make<Symbol>(header_.gui, "asset_mc_chat_content_element");
  symbol.y = height_;  // below the header

  // The layout contains a box for talk and one for news. Only one of them is shown.
  const bool is_talk = message_.type == ChatMessage::TYPE_TALK;
  const char* used_box = is_talk ? "wg_talk" : "wg_ground";
  const char* other_box = is_talk ? "wg_ground" : "wg_talk";
  symbol.displayObject(other_box).visible = false;
  content_.emplace(Content{.symbol = symbol, .box = symbol.child(used_box)});
  content_->box.color = runtime::Color(colors[message_.type]);

  const bool is_about_duel = message_.type == ChatMessage::TYPE_ARENAVICTORY;
  // Only duels of this version of the game can be played back, and only with the same cards.
  const bool is_same_version = message_.arena_gameplay_version == platform::StaticConfig::GAMEPLAY_VERSION;
  const bool may_have_same_cards =
      message_.arena_checksum == 0 || message_.arena_checksum == bridge::battleChecksum();
  const bool has_replay = is_about_duel && is_same_version && may_have_same_cards;
  content_->btn_watch.visible = has_replay;

  TextField& lbl_text = content_->lbl_text;
  double width = lbl_text.style().boxWidth;
  constexpr double gap = 4, as_high_as_text = 0;
  if (has_replay) width = content_->btn_watch.x - lbl_text.x - gap;  // the text ends before the button
  lbl_text.resize(width, as_high_as_text);
  showText(chatTextOf(header_.gui.language, message_, items_));
}

// Replaces the text, and makes its box as high as needed. Does nothing in the list of banned players.
void ChatBlock::showText(const std::string& text) {
  if (!content_) return;
  text_ = text;
  content_->lbl_text.setText(text);
  constexpr double text_margins = 8, button_margins = 6;
  double height = std::ceil(content_->lbl_text.textSize().y) + text_margins;
  const Button& btn_watch = content_->btn_watch;
  if (btn_watch.visible) height = std::max(height, btn_watch.bounds().height + button_margins);

  content_->box.resize({content_->box.size().x, height});
  content_->symbol.growTo(height);
  height_ = header_.bounds().height + height;
}

// Shows the time of the first message. Messages from other days also show their date.
void ChatBlock::showDate(double now) {
  const core::Language& language = header_.gui.language;
  const std::string date = core::FormatShortDate(language, message_.unix_ms);
  const bool is_from_today = date == core::FormatShortDate(language, now);
  const std::string time = message_.date;
  header_.textField("lbl_date").setText(is_from_today ? time : date + "\n" + time);
}

// The block shows the time of its first message. Returns whether that is also right for this one.
bool ChatBlock::isFromSameTime(const ChatMessage& next_message) const {
  constexpr double longest_delay = 10 * core::MS_IN_MINUTE;
  const bool is_soon_after = next_message.unix_ms - message_.unix_ms <= longest_delay;
  const core::Language& language = header_.gui.language;
  const std::string date = core::FormatShortDate(language, message_.unix_ms);
  const std::string next_date = core::FormatShortDate(language, next_message.unix_ms);
  return is_soon_after && next_date == date;
}

bool ChatBlock::tryToAdd(const ChatMessage& next_message) {
  constexpr int most_added = 6;
  const bool are_both_talk =
      message_.type == ChatMessage::TYPE_TALK && next_message.type == ChatMessage::TYPE_TALK;
  const bool is_same_player = message_.qvuid == next_message.qvuid;
  const bool is_full = num_added_ >= most_added;
  const bool has_room = are_both_talk && is_same_player && !is_full && !is_banned_;
  if (!has_room || !isFromSameTime(next_message)) return false;

  ++num_added_;
  showText(text_ + "\n" + chatTextOf(header_.gui.language, next_message, items_));
  return true;
}

void ChatBlock::showAsBanned() {
  is_banned_ = true;
  TextField& lbl_name = header_.textField("lbl_name");
  lbl_name.setOverflow(TextField::Overflow::smaller);
  lbl_name.setText(header_.gui.language.tr("%1 [забанен]", "%1 [banned]", {message_.name}));
  btn_reply_.visible = false;
  btn_info_.visible = false;
  btn_mute_.visible = false;
  showText("...");  // instead of the message
}

}  // namespace lobby
