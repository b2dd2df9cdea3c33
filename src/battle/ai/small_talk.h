// The emotes of an opponent that poses as a human. While one is on its way, it doesn't move.
#pragma once

#include <functional>

#include "runtime/timer.h"

namespace battle {

class Game;

class SmallTalk {
 public:
  SmallTalk(Game& game, std::function<void()> shown);  // may greet the player

  void MaybeCommentOnHealth();    // now and then
  void AnswerToEmote(int emote);  // a greeting with a greeting, everything else with anything
  bool isEmoting() const { return isEmoting_; }

 private:
  void Schedule(runtime::DelayedCall& call, double latest, double soonest, void (SmallTalk::*say)());
  void SayHello();
  void SayEmote();
  void Show(int emote);

  Game& game_;
  const std::function<void()> shown_;
  const bool isTalkative_;  // in this battle
  int commentsLeft_;
  bool isEmoting_ = false;
  bool onlyHello_ = false, anyEmote_ = false;  // what an answer makes of the emote that is on its way
  int comment_ = 0;
  runtime::DelayedCall hello_, emote_;
};

}  // namespace battle
