// The emotes of a bot, which doesn't move while one is pending.
#pragma once

#include <functional>

#include "runtime/timer.h"

namespace battle {

class Game;

class SmallTalk {
 public:
  // May schedule a greeting. Calls `onEmoteShown` after each emote.
  SmallTalk(Game& game, std::function<void()> onEmoteShown);

  void MaybeCommentOnHealth();
  void AnswerToEmote(int emote);  // answers a greeting with a greeting, anything else with any emote
  bool isEmoting() const { return isEmoting_; }

 private:
  struct Delay {
    double soonest, latest;  // milliseconds
  };
  static constexpr Delay commentDelay{2000, 4000}, answerDelay{4000, 10000};
  void Schedule(runtime::DelayedCall& call, Delay delay, const std::function<void()>& showEmote);
  void SayHello();
  void SayEmote();
  void Show(int emote);

  Game& game_;
  const std::function<void()> onEmoteShown_;
  const bool isTalkative_;  // in this battle, the bot also sends emotes that aren't answers
  int commentsLeft_;
  bool isEmoting_ = false;
  // Which answer the player is waiting for: a greeting, or any emote.
  enum class Answer { none, greeting, emote };
  Answer owedAnswer_ = Answer::none;
  int commentOnHealth_ = 0;  // an emote
  runtime::DelayedCall hello_, emote_;
};

}  // namespace battle
