#include "battle/skills/hold.h"

#include <stdexcept>
#include <utility>

#include "battle/game.h"

namespace battle {

struct Hold::State {
  Game& game;
  Done goOn;
  std::function<void()> restart;

  ~State() {
    if (!goOn) return;
    game.application.errors.report(
        std::make_exception_ptr(std::logic_error("a skill has let go of its step without ending it")));
    game.next([goOn = goOn] { goOn(); });
  }
};

Hold::Hold(Game& game, std::function<void()> goOn, std::function<void()> restart)
    : state_(std::allocate_shared<State>(Done::Allocator<State>(game.guard()), game,
                                         game.done(std::move(goOn)), std::move(restart))) {}

void Hold::goOn() const { state_->goOn(); }

void Hold::restart() const {
  if (!state_->goOn) return;
  state_->goOn.drop();
  const auto restart = std::exchange(state_->restart, nullptr);
  restart();
}

}  // namespace battle
