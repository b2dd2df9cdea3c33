// Sessions for battles without the lobby.
#pragma once

#include <string>
#include <vector>

#include "bridge/session.h"
#include "runtime/application.h"
#include "runtime/typeface.h"

namespace host {

// What every session holds: the card database, pictures and sounds. Throws std::runtime_error.
bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards = nullptr);

class Sessions {
 public:
  explicit Sessions(runtime::Application& application);

  // What the lobby would send for this kind of battle. Throws std::runtime_error for one that it doesn't
  // know.
  bridge::Session make(const std::string& name = "practice");
  void drawPlayers(bridge::Session& session);  // once the names are settled

 private:
  using Cards = std::vector<std::string>;
  void practice(bridge::Session& session);
  void duel(bridge::Session& session);
  void raid(bridge::Session& session);
  void titan(bridge::Session& session);
  void mortal(bridge::Session& session);
  void power(bridge::Session& session);
  void dungeon(bridge::Session& session);

  Cards openingHand(Cards units, Cards supports);
  Cards raidHand();
  std::string draw(Cards& from);  // takes one out
  int between(int least, int most);

  runtime::Application& application_;
  bridge::Session base_;
  const runtime::Typeface typeface_;
};

}  // namespace host
