#include "battle/ai/small_talk.h"

#include <utility>

#include "battle/ai/ai.h"
#include "battle/game.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/mode.h"
#include "battle/user.h"

namespace battle {

namespace {

// Probabilities that a bot comments in a battle at all, and that it does so on a given occasion
constexpr double talkative = 0.25, occasion = 0.15;
constexpr int commentsMax = 2;

}  // namespace

SmallTalk::SmallTalk(Game& game, std::function<void()> shown)
    : game_(game),
      shown_(std::move(shown)),
      isTalkative_(game.ai.isFakePlayer && game.random.RandomNumber(1) < talkative),
      commentsLeft_(game.random.RandomInt(commentsMax)) {
  if (!isTalkative_ || game.random.RandomNumber(1) >= occasion) return;
  --commentsLeft_;
  Schedule(hello_, 4000, 2000, &SmallTalk::SayHello);
}

void SmallTalk::MaybeCommentOnHealth() {
  const Mode& mode = *game_.mode;
  if (!isTalkative_ || mode.turn < 2 || mode.phase > 1 || commentsLeft_ <= 0) return;
  if (game_.random.RandomNumber(1) >= occasion) return;
  --commentsLeft_;
  comment_ = game_.enemy.health > game_.user.health ? COOL : SAD;
  Schedule(emote_, 4000, 2000, &SmallTalk::SayEmote);
}

void SmallTalk::AnswerToEmote(int emote) {
  const bool isGreeting = emote == HELLO && game_.mode->turn < 2;
  (isGreeting ? onlyHello_ : anyEmote_) = true;
  (isGreeting ? anyEmote_ : onlyHello_) = false;
  if (isGreeting) {
    Schedule(hello_, 10000, 4000, &SmallTalk::SayHello);
  } else {
    Schedule(emote_, 10000, 4000, &SmallTalk::SayEmote);
  }
}

// Schedules an emote. If one is already pending, it isn't delayed further, otherwise a player who keeps
// sending emotes would hold up the game.
void SmallTalk::Schedule(runtime::DelayedCall& call, double latest, double soonest,
                         void (SmallTalk::*say)()) {
  isEmoting_ = true;
  if (call.pending()) return;
  call = runtime::DelayedCall(game_.timers, game_.random.RandomInt(latest, soonest), [this, say] {
    if (!game_.mode->isEnded) (this->*say)();
  });
}

void SmallTalk::SayHello() {
  constexpr int greetings[] = {HELLO, COOL, ANGRY};
  Show(std::exchange(onlyHello_, false) ? HELLO : greetings[game_.random.RandomIndex(std::size(greetings))]);
}

void SmallTalk::SayEmote() {
  Show(std::exchange(anyEmote_, false) ? game_.random.RandomInt(ANGRY) : comment_);
}

void SmallTalk::Show(int emote) {
  isEmoting_ = false;
  game_.ai.canSandEmote = false;
  if (UIMessage* bubble = game_.gui.messages[1]) bubble->Show(emote);
  shown_();
}

}  // namespace battle
