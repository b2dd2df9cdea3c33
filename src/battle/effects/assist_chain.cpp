// The chain between two units that assist each other.
#include <utility>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"

namespace battle {

namespace {

// One of the two chains of a pair. Each unit has its own.
class AssistChain : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  CardObjectUnit* unit = nullptr;
  CardObjectUnit* partner = nullptr;

  // Called in each frame until the chain has closed.
  void Update(double seconds) override {
    if (unit->isDestroyed) return Finish();  // ends the effect, and calls `callback`
    chain_->rotation -= 5 * seconds;
    const bool isClosed = chain_->rotation <= 0;
    if (!isClosed) return;

    chain_->rotation = 0;
    setUpdatable(false);  // the closed chain stays in place until the two units are separated
    CallBackOnce();
  }

 protected:
  // Called before the first use. Adds the chain.
  void CreatePictures() override {
    chain_ = &AddCardImage("card_chain");
    constexpr double hingeY = 115;  // the chain rotates around this point of its picture
    chain_->pivotY = hingeY;
    const double middleY = chain_->height() / 2;
    chain_->setPosition({33, hingeY - middleY});  // the two chains of a pair lie side by side
  }

  // Places the open chain between the two cells.
  void Start() override {
    chain_->rotation = 90 * FMath::RAD;
    const CardCell* from = unit->parentCell;
    const CardCell* to = partner->parentCell;
    if (!from || !to) return;  // a unit is leaving the board

    const Point middle = (from->position() + to->position()) * 0.5;
    setPosition(middle);
    rotation = degreesTowards(*from, *to) * FMath::RAD;
  }

 private:
  // Returns by how much the picture is rotated. It is drawn for a partner below the unit.
  static double degreesTowards(const CardCell& from, const CardCell& to) {
    if (to.x < from.x) return -90;
    if (to.x > from.x) return 90;
    if (to.y < from.y) return 180;
    return 0;
  }

  runtime::Image* chain_ = nullptr;
};

}  // namespace

EffectHandle EffectAssistChain(CardObjectUnit& unit, CardObjectUnit& partner, Done done) {
  const auto prepare = [&](AssistChain& chain) {
    chain.unit = &unit;
    chain.partner = &partner;
    chain.layer = nullptr;  // in front of all layers
  };
  return Play<AssistChain>(unit.game, /*at=*/{}, std::move(done), prepare);
}

}  // namespace battle
