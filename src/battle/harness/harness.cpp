#include "battle/harness/harness.h"

#include <utility>

#include "battle/game.h"
#include "battle/harness/predefined_cards.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_debug_card_setter.h"
#include "battle/hud/window_turn_selection.h"
#include "battle/user.h"
#include "runtime/prng.h"
#include "runtime/text.h"

namespace battle {

Harness::Harness(Game& game, bridge::LobbyConnection& lobby, std::function<void()> onDealt)
    : game_(game),
      onDealt_(std::move(onDealt)),
      emulator_(game, lobby),
      tcp_(game, game.session.harnessPort, [this](const std::string& message) { Receive(message); }) {
  game.sendToPeer = [this](const std::string& message) { tcp_.Send(message); };
}

Harness::~Harness() { game_.sendToPeer = nullptr; }

// Handles a message of the relay or of the opponent's game. Invalid ones are logged.
void Harness::Receive(const std::string& message) {
  try {
    const bool isCommand = message.find("COMMAND") != std::string::npos;
    if (isCommand) return Command(runtime::split(message, "*"));
    for (const bridge::Event& event : readEvents(message)) emulator_.Send(event);
  } catch (const std::exception& error) {
    game_.application.log.write("TCP: " + std::string(error.what()) + ": " + message);
  }
}

// Executes a command, such as "COMMAND*T*1". The fields after the kind depend on it.
void Harness::Command(const std::vector<std::string>& fields) {
  const std::string& kind = fields.at(1);
  if (kind == "DATA") {  // the decks and hands of both players
    TakeDeal(readDeal(fields));
  } else if (kind == "T") {  // the side that has the first turn
    const std::string_view side = fields.at(2);
    auto* coinToss = game_.gui.GetWindow<WindowTurnSelection>();  // null if the coin toss is over
    if (coinToss) coinToss->SetTurnSide(runtime::toInteger(side));
  } else if (kind == "DEBUGCARD") {  // a developer has replaced a card in the opponent's hand
    ReplaceCardOfOpponent(game_, fields);
  } else if (kind == "PREDEFINE") {  // a developer has put cards on the board
    const std::string& descriptions = fields.at(3);
    PlaceCardsOfOpponent(game_, descriptions);
  }
}

// Only the first deal counts, because it starts the duel.
void Harness::TakeDeal(const Deal& deal) {
  const auto onDealt = std::exchange(onDealt_, nullptr);
  if (!onDealt) return;
  deal_ = deal;
  game_.lobby.Attach(emulator_);  // from now on, moves are sent to the other game instead of the lobby
  game_.inConnectEmulationMode = true;
  game_.environmentID = deal.environment;
  for (int team : {0, 1}) {
    game_.side(team).TakePlayerOfHarness(deal.playerIDs[team], deal.cards[team].hand);
  }

  // Both players' games must draw the same random numbers. A sum is the same in any order.
  const unsigned seed = deal.playerIDs[0] + deal.playerIDs[1];
  game_.prng = std::make_unique<runtime::PRNG>(seed);
  onDealt();
}

}  // namespace battle
