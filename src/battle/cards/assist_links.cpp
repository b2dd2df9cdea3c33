#include "battle/cards/assist_links.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/sound_manager.h"
#include "runtime/lists.h"

namespace battle {

std::vector<CardObjectUnit*> AssistLinks::assisted() const {
  std::vector<CardObjectUnit*> partners;
  for (const Chain& chain : chains_) partners.push_back(chain.partner);
  return partners;
}

AssistLinks::Chains::iterator AssistLinks::chainTo(const CardObjectUnit& partner) {
  return std::ranges::find(chains_, &partner, &Chain::partner);
}

bool AssistLinks::isLinkedTo(const CardObjectUnit& partner) const {
  return runtime::holds(assisted(), &partner);
}

// Linking

void AssistLinks::Assist(Done callback) {
  onAllLinked_ = std::move(callback);
  toAssist_.clear();
  const bool canBeLinked = canAssist && unit_.parentCell && !unit_.HasAction(Action::FROZEN);
  if (canBeLinked) {
    for (CardCell* cell : unit_.parentCell->connections) {
      CardObjectUnit* neighbour = unitOn(cell);
      if (neighbour && canLinkTo(*neighbour)) toAssist_.push_back(neighbour);
    }
  }
  LinkNext();
}

bool AssistLinks::canLinkTo(const CardObjectUnit& neighbour) const {
  const bool isFriend = neighbour.team == unit_.team;
  if (!isFriend || isLinkedTo(neighbour)) return false;
  const bool isDefeated = !neighbour.visible || neighbour.isAttacked;
  return !isDefeated && !neighbour.isImmune && !neighbour.HasAction(Action::FROZEN) &&
         neighbour.links.canAssist;
}

// Links the next of the neighbours in `toAssist_`, and is called again when their chain has closed or was
// dropped. If none is left, calls the callback of Assist.
void AssistLinks::LinkNext() {
  partnerBeingLinked_ = nullptr;
  // While a chain was closing, this unit or its neighbours may have been destroyed, or linked in another way.
  const bool canStillAssist = canAssist && !unit_.isDestroyed;
  if (!canStillAssist) toAssist_.clear();
  while (!toAssist_.empty()) {
    CardObjectUnit* neighbour = runtime::takeFirst(toAssist_);
    const bool canNeighbourAssist = neighbour->links.canAssist && !neighbour->isDestroyed;
    if (canNeighbourAssist && !isLinkedTo(*neighbour)) return LinkTo(*neighbour);
  }

  const Done onAllLinked = std::exchange(onAllLinked_, {});
  onAllLinked();
}

// Adds the two chains of a link, which close during the next frames.
void AssistLinks::LinkTo(CardObjectUnit& neighbour) {
  partnerBeingLinked_ = &neighbour;
  unit_.game.sounds.PlaySound("card_chaining");
  const auto onCornersRaised = [this] { LinkNext(); };
  AddChainTo(neighbour, unit_.game.callback(onCornersRaised));
  neighbour.links.AddChainTo(unit_);
}

// Adds this unit's half of a link, which raises the unit's corners when it has closed.
void AssistLinks::AddChainTo(CardObjectUnit& partner, Done onCornersRaised) {
  chains_.push_back({.partner = &partner, .effect = {}});
  const auto onClosed = [this, &partner, onCornersRaised = std::move(onCornersRaised)] {
    RaiseCornersByChainTo(partner, onCornersRaised);
  };
  const EffectHandle effect = EffectAssistChain(unit_, partner, unit_.game.callback(onClosed));
  chains_.back().effect = effect;
}

void AssistLinks::RaiseCornersByChainTo(const CardObjectUnit& partner, const Done& onCornersRaised) {
  if (unit_.isDestroyed) return onCornersRaised();  // the unit was removed while the chain was closing
  const auto chain = chainTo(partner);
  if (chain != chains_.end()) chain->isClosed = true;  // ending the link lowers the corners again
  constexpr int raise = 1;                             // for each corner
  unit_.ChangeParams(raise, onCornersRaised);
}

// Ending links

void AssistLinks::RemoveAllAssists() {
  if (chains_.empty()) return;
  const auto closedChains = std::ranges::count(chains_, true, &Chain::isClosed);
  // Each of this unit's chains has raised all its corners by 1 when it closed.
  if (closedChains > 0) unit_.ChangeParams(-static_cast<int>(closedChains));

  unit_.game.sounds.PlaySound("card_chain_crush");
  while (!chains_.empty()) {
    const auto newestChain = std::prev(chains_.end());
    newestChain->partner->links.RemoveAssisted(unit_);
    DropChain(newestChain);
  }
}

// Called when the partner ends the link. Removes this unit's chain, and lowers its corners again.
void AssistLinks::RemoveAssisted(const CardObjectUnit& partner) {
  const auto chain = chainTo(partner);
  if (unit_.isDestroyed || chain == chains_.end()) return;
  if (chain->isClosed) unit_.ChangeParams(-1);
  unit_.game.sounds.PlaySound("card_chain_crush");
  DropChain(chain);
}

void AssistLinks::Clear() {
  toAssist_.clear();
  while (!chains_.empty()) DropChain(chains_.begin());
}

void AssistLinks::DropChain(Chains::iterator chain) {
  const bool isAwaited = chain->partner == partnerBeingLinked_;
  chain->effect.end();  // removes the picture
  chains_.erase(chain);
  if (!isAwaited) return;
  // LinkNext waits for this chain, which can no longer close. So the next neighbour follows now.
  partnerBeingLinked_ = nullptr;
  unit_.game.inNextFrame([this] { LinkNext(); });
}

}  // namespace battle
