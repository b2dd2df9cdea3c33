// The requests to rate the game.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_RateProposal : public Symbol {
 public:
  explicit Dialog_RateProposal(Gui& gui) : Symbol(gui, "asset_dlg_rate") {}

  std::array<Button*, 5> wg_stars = children("wg_star");
  Button& btn_close = child("btn_close");
};

// Explains how to rate the game; used if the game can't open the store's page itself.
class Dialog_RateProposalDesc : public Symbol {
 public:
  explicit Dialog_RateProposalDesc(Gui& gui) : Symbol(gui, "asset_dlg_rate_proposal_desc") {}

  Button& btn_close = child("btn_close");
};

}  // namespace lobby
