#include "battle/ai/small_talk.h"

#include <utility>

#include "battle/ai/ai.h"
#include "battle/game.h"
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
  if (!isTalkative_) return;
  const bool wantsToGreet = game.random.RandomNumber(1) < chanceToComment;
  if (!wantsToGreet) return;
  --commentsLeft_;  // -1 if none were left, because a greeting is always allowed
  Schedule(greeting_, commentDelay, [this] { Greet(); });
}

void SmallTalk::MaybeCommentOnHealth() {
  const Mode& mode = *game_.mode;
  // At the start of each turn, except for the first one of each side
  const bool isOccasion = mode.turn >= 2 && mode.phase <= 1;
  const bool canComment = isTalkative_ && isOccasion && commentsLeft_ > 0;
  if (!canComment) return;
  const bool wantsToComment = game_.random.RandomNumber(1) < chanceToComment;
  if (!wantsToComment) return;

  --commentsLeft_;
  const bool isBotWinning = game_.enemy.health() > game_.user.health();  // the bot is the player's enemy
  commentOnHealth_ = isBotWinning ? COOL : SAD;
  Schedule(answerOrComment_, commentDelay, [this] { AnswerOrComment(); });
}

void SmallTalk::AnswerToEmote(int emote) {
  const bool isGreeting = emote == HELLO && game_.mode->turn < 2;
  if (isGreeting) {
    unanswered_ = Unanswered::greeting;
    Schedule(greeting_, answerDelay, [this] { Greet(); });
  } else {
    unanswered_ = Unanswered::otherEmote;
    Schedule(answerOrComment_, answerDelay, [this] { AnswerOrComment(); });
  }
}

// Schedules an emote. If this call is already pending, it isn't delayed further.
void SmallTalk::Schedule(runtime::DelayedCall& call, Delay delay, const std::function<void()>& showEmote) {
  delaysMove_ = true;
  if (call.pending()) return;
  const int milliseconds = game_.random.wholeBetween(delay.soonest, delay.latest);
  const auto showEmoteIfNotEnded = [this, showEmote] {
    if (!game_.mode->isEnded) showEmote();
  };
  call = runtime::DelayedCall(game_.timers, milliseconds, showEmoteIfNotEnded);
}

// Answers a greeting in kind. If the player hasn't greeted, begins with any of three emotes.
void SmallTalk::Greet() {
  if (unanswered_ == Unanswered::greeting) {
    unanswered_ = Unanswered::none;
    return Show(HELLO);
  }
  constexpr int greetings[] = {HELLO, COOL, ANGRY};
  const int index = game_.random.RandomIndex(std::size(greetings));
  Show(greetings[index]);
}

// Answers an emote with a random one, or comments on the health of both sides.
void SmallTalk::AnswerOrComment() {
  if (unanswered_ != Unanswered::otherEmote) return Show(commentOnHealth_);
  unanswered_ = Unanswered::none;
  constexpr int lastEmote = numEmotes - 1;
  const int randomEmote = game_.random.RandomInt(/*max=*/lastEmote);
  Show(randomEmote);
}

// Shows the emote in the bot's speech bubble.
void SmallTalk::Show(int emote) {
  delaysMove_ = false;
  constexpr int botSide = 1;
  UIMessage* bubble = game_.gui.side(botSide).message;
  if (bubble) bubble->Show(emote);
  onEmoteShown_();
}

}  // namespace battle
