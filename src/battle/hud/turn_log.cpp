#include "battle/hud/turn_log.h"

#include <utility>

#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_card_loged.h"
#include "battle/hud/window_card_description.h"

namespace battle {

void TurnLog::Add(const CardObject& card) { AddEntry(*game_.make<UICardLoged>(card)); }
void TurnLog::AddPass(int team) { AddSymbol(team, /*isSkipped=*/false); }
void TurnLog::AddSkippedTurn(int team) { AddSymbol(team, /*isSkipped=*/true); }

// Adds the symbol of a pass or a skipped turn. It makes room for itself: full logs are cleared first.
void TurnLog::AddSymbol(int team, bool isSkipped) {
  constexpr std::size_t maxEntries = 2;
  for (const int side : {0, 1}) {
    if (entries_[side].size() == maxEntries) Clear(side);
  }
  AddEntry(*game_.make<UITurnSymbol>(team, isSkipped));
}

// Adds the entry beside the side's name, after those that are already there.
void TurnLog::AddEntry(LogEntry& entry) {
  GUI& gui = game_.gui;
  const bool isPlayer = entry.team == 0;
  runtime::Container* layer = gui.side(entry.team).layer;
  if (!layer) return;  // the interface isn't shown

  std::vector<LogEntry*>& entries = entries_[entry.team];
  constexpr double firstX = 274, distanceBetweenEntries = 25, y = 50;
  const double distanceFromEdge = firstX + distanceBetweenEntries * entries.size();
  entry.setPosition({isPlayer ? distanceFromEdge : -distanceFromEdge, y});
  gui.Add(&entry, layer);
  entries.push_back(&entry);
}

// Removes all entries of the side.
void TurnLog::Clear(int team) {
  const std::vector<LogEntry*> entries = std::exchange(entries_[team], {});
  for (LogEntry* entry : entries) {
    auto* description = game_.gui.GetWindow<WindowCardLogDescription>();
    const bool isDescribed = description && description->currentSelected == entry;
    if (isDescribed) description->Close();
    game_.gui.Remove(entry);
    game_.discard(*entry);  // frees it at the end of the loop iteration
  }
}

}  // namespace battle
