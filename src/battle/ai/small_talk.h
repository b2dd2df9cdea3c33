// The emotes of a bot, which doesn't move while one is pending.
#pragma once

#include <functional>

#include "runtime/timer.h"

namespace battle {

class Game;

class SmallTalk {
 public:
  SmallTalk(Game& game, std::function<void()> shown);  // may schedule a greeting; calls `shown` after emotes

  void MaybeCommentOnHealth();
  void AnswerToEmote(int emote);  // answers a greeting with a greeting, anything else with any emote
  bool isEmoting() const { return isEmoting_; }

 private:
  void Schedule(runtime::DelayedCall& call, double latest, double soonest, void (SmallTalk::*say)());
  void SayHello();
  void SayEmote();
  void Show(int emote);

  Game& game_;
  const std::function<void()> shown_;
  const bool isTalkative_;  // in this battle, the bot also sends emotes that aren't answers
  int commentsLeft_;
  bool isEmoting_ = false;
  bool onlyHello_ = false, anyEmote_ = false;  // whether the pending answer must be a greeting, or is random
  int comment_ = 0;
  runtime::DelayedCall hello_, emote_;
};

}  // namespace battle
