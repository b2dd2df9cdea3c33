// The face of a card: frame, portrait, marks of a skilled card and values. Cards, the log and the large
// picture all show it.
#pragma once

#include <array>
#include <optional>

#include "battle/cards/card_info.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace battle {

class Game;

// One texture in all four quadrants around the centre, mirrored so that the copies meet at the centre lines.
runtime::Container& addFourQuadrants(runtime::Container& parent, const runtime::TexturePtr& texture,
                                     std::optional<runtime::Rgb> tint = {});

class CardFace : public runtime::Container {
 public:
  // Without a card: the entry of a pass or of a skipped turn.
  CardFace(Game& game, const CardInfo* info, int team, bool isSkipped = false);

  void ShowSkilled(bool isBlack = true);  // a unit's spikes; a special's disc and black frame
  void ShowValues(const Corners& values);
  void MarkValues(runtime::Rgb color);      // a unit's, for good: a glow behind each
  void SetTeam(int team) { team_ = team; }  // the colour of the values drawn from then on
  void Tint(runtime::Rgb color);            // of the frame alone

  runtime::Container& frame;
  runtime::Image& portrait;
  runtime::Container& skillMarks;
  runtime::Container& values;
  std::array<runtime::Container*, 4> corners{};  // a unit's values, each turned about its own middle

 private:
  runtime::TexturePtr texture(const std::string& name) const;
  runtime::Container& AddPlaque(const char* picture, double y);
  void DrawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint);
  runtime::Rgb SideColour(bool byElement) const;

  Game& game_;
  const CardInfo* info_;
  int team_;
  runtime::Container* edges_ = nullptr;
};

}  // namespace battle
