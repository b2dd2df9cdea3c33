#include "battle/ai/small_talk.h"

#include <utility>

#include "battle/ai/ai.h"
#include "battle/game.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/mode.h"
#include "battle/user.h"

namespace battle {

constexpr double chanceToBeTalkative = 0.25;  // for a bot to make comments in a battle at all
constexpr double chanceToComment = 0.15;      // for such a bot, on each occasion
constexpr int commentsMax = 2;

SmallTalk::SmallTalk(Game& game, std::function<void()> onEmoteShown)
    : game_(game),
      onEmoteShown_(std::move(onEmoteShown)),
      isTalkative_(game.ai.isFakePlayer && game.random.RandomNumber(1) < chanceToBeTalkative),
      commentsLeft_(game.random.RandomInt(/*max=*/commentsMax)) {
  if (!isTalkative_ || game.random.RandomNumber(1) >= chanceToComment) return;
  --commentsLeft_;  // -1 if none were left, because a greeting is always allowed
  Schedule(hello_, commentDelay, &SmallTalk::SayHello);
}

void SmallTalk::MaybeCommentOnHealth() {
  const Mode& mode = *game_.mode;
  const bool canComment = isTalkative_ && mode.turn >= 2 && mode.phase <= 1 && commentsLeft_ > 0;
  if (!canComment || game_.random.RandomNumber(1) >= chanceToComment) return;
  --commentsLeft_;
  const bool isBotWinning = game_.enemy.health > game_.user.health;  // the bot is the player's enemy
  commentOnHealth_ = isBotWinning ? COOL : SAD;
  Schedule(emote_, commentDelay, &SmallTalk::SayEmote);
}

void SmallTalk::AnswerToEmote(int emote) {
  const bool isGreeting = emote == HELLO && game_.mode->turn < 2;
  // SayHello and SayEmote read these later, since they also show emotes that aren't answers.
  isHelloAnswer_ = isGreeting;
  isEmoteAnswer_ = !isGreeting;
  if (isGreeting) {
    Schedule(hello_, answerDelay, &SmallTalk::SayHello);
  } else {
    Schedule(emote_, answerDelay, &SmallTalk::SayEmote);
  }
}

// Schedules an emote. If one is already pending, it isn't delayed further, otherwise a player who keeps
// sending emotes would hold up the game.
void SmallTalk::Schedule(runtime::DelayedCall& call, Delay delay, void (SmallTalk::*say)()) {
  isEmoting_ = true;
  if (call.pending()) return;
  call = runtime::DelayedCall(
      game_.timers, game_.random.RandomInt(/*max=*/delay.latest, /*min=*/delay.soonest), [this, say] {
        if (!game_.mode->isEnded) (this->*say)();
      });
}

void SmallTalk::SayHello() {
  constexpr int greetings[] = {HELLO, COOL, ANGRY};
  const bool isAnswer = std::exchange(isHelloAnswer_, false);
  Show(isAnswer ? HELLO : greetings[game_.random.RandomIndex(std::size(greetings))]);
}

void SmallTalk::SayEmote() {
  constexpr int lastEmote = numEmotes - 1;
  const bool isAnswer = std::exchange(isEmoteAnswer_, false);
  Show(isAnswer ? game_.random.RandomInt(/*max=*/lastEmote) : commentOnHealth_);
}

void SmallTalk::Show(int emote) {
  isEmoting_ = false;
  game_.ai.canSandEmote = false;  // the bot answers no more emotes until the next turn
  constexpr int botSide = 1;
  if (UIMessage* bubble = game_.gui.messages[botSide]) bubble->Show(emote);
  onEmoteShown_();
}

}  // namespace battle
