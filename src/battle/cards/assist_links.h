// The links between a unit and neighbouring units of its side, which assist each other. A link adds 1 to all
// corners of both units. It consists of two chains: each unit owns the one that raises its own corners.
#pragma once

#include <vector>

#include "battle/effects.h"

namespace battle {

class AssistLinks {
 public:
  explicit AssistLinks(CardObjectUnit& unit) : unit_(unit) {}

  bool canAssist = true;
  // Links the unit with all suitable neighbours, one after another. Calls `callback` when the last chain has
  // closed.
  void Assist(Done callback = {});
  void RemoveAllAssists();                        // ends the unit's links, for both sides
  std::vector<CardObjectUnit*> assisted() const;  // the linked units

  void Clear();  // called when the unit has been removed from the scene; leaves corners and partners alone

 private:
  struct Chain {
    CardObjectUnit* partner;
    EffectHandle effect;
    bool isClosed = false;  // and has raised the unit's corners by 1
  };
  using Chains = std::vector<Chain>;
  Chains::iterator chainTo(const CardObjectUnit& partner);
  bool isLinkedTo(const CardObjectUnit& partner) const;
  bool canLinkTo(const CardObjectUnit& neighbour) const;
  void LinkNext();
  void LinkTo(CardObjectUnit& neighbour);
  void AddChainTo(CardObjectUnit& partner, Done onCornersRaised = {});
  void RaiseCornersByChainTo(const CardObjectUnit& partner, const Done& onCornersRaised);
  void RemoveAssisted(const CardObjectUnit& partner);
  void DropChain(Chains::iterator chain);

  CardObjectUnit& unit_;
  Chains chains_;

  // While Assist is running
  std::vector<CardObjectUnit*> toAssist_;               // neighbours that are still to be linked
  const CardObjectUnit* partnerBeingLinked_ = nullptr;  // LinkNext waits until the chain to it has closed
  Done onAllLinked_;
};

}  // namespace battle
