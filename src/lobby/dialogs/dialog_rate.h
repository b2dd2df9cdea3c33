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

// Where the player has to find the way to the rating himself
class Dialog_RateProposalDesc : public Symbol {
 public:
  explicit Dialog_RateProposalDesc(Gui& gui) : Symbol(gui, "asset_dlg_rate_proposal_desc") {}

  Button& btn_close = child("btn_close");
};

}  // namespace lobby
