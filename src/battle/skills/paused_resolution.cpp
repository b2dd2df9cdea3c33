#include "battle/skills/paused_resolution.h"

#include <stdexcept>
#include <utility>

#include "battle/game.h"

namespace battle {

struct PausedResolution::State {
  Game& game;
  Done resume;
  std::function<void()> restart;

  ~State() {
    const bool hasEnded = !resume;  // continueWithNextSkill or resolveBoardAgain was called
    if (hasEnded) return;
    game.application.errors.report(
        std::make_exception_ptr(std::logic_error("a skill has let go of its step without ending it")));
    game.inNextFrame([resume = resume] { resume(); });
  }
};

// The allocator reuses memory, because each call of a skill creates a state.
PausedResolution::PausedResolution(Game& game, std::function<void()> resume, std::function<void()> restart)
    : state_(std::allocate_shared<State>(Done::Allocator<State>(game.guard()), game,
                                         game.callback(std::move(resume)), std::move(restart))) {}

void PausedResolution::continueWithNextSkill() const { state_->resume(); }

void PausedResolution::resolveBoardAgain() const {
  const bool hasEnded = !state_->resume;
  if (hasEnded) return;
  state_->resume.cancel();
  const auto restart = std::exchange(state_->restart, nullptr);
  restart();
}

}  // namespace battle
