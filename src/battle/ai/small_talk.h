// The emotes of a bot: greetings, comments and answers to the player. They are sent after a pause, like those
// of a human.
#pragma once

#include <functional>

#include "battle/hud/emotes.h"
#include "runtime/timer.h"

namespace battle {

class Game;

class SmallTalk {
 public:
  // May schedule a greeting. Calls `onEmoteShown` after each emote.
  SmallTalk(Game& game, std::function<void()> onEmoteShown);

  void MaybeCommentOnHealth();
  void AnswerToEmote(int emote);  // answers a greeting with a greeting, anything else with any emote
  // Whether the bot should wait with its move until its next emote. It doesn't wait for a second one,
  // otherwise a player who keeps sending emotes would hold up the game.
  bool delaysMove() const { return delaysMove_; }

 private:
  struct Delay {
    double soonest, latest;  // milliseconds
  };
  static constexpr Delay commentDelay{2000, 4000}, answerDelay{4000, 10000};
  void Schedule(runtime::DelayedCall& call, Delay delay, const std::function<void()>& showEmote);
  void Greet();
  void AnswerOrComment();
  void Show(int emote);

  Game& game_;
  const std::function<void()> onEmoteShown_;
  const bool isTalkative_;  // in this battle, the bot also sends emotes that aren't answers
  int commentsLeft_;
  bool delaysMove_ = false;  // from scheduling an emote until the next one is shown
  // The kind of the player's latest emote, until it is answered. Earlier ones no longer get a matching
  // answer.
  enum class Unanswered { none, greeting, otherEmote };
  Unanswered unanswered_ = Unanswered::none;
  int commentOnHealth_ = HELLO;  // the emote that MaybeCommentOnHealth has chosen
  runtime::DelayedCall greeting_, answerOrComment_;
};

}  // namespace battle
