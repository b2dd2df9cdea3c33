// The face of a card: frame, portrait, marks of a skilled card and values. Cards of the battle and the icons
// of the lobby all show it.
#pragma once

#include <array>
#include <functional>
#include <string>

#include "bridge/session.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace bridge {

runtime::Rgb colorOfElement(const std::string& element);  // yellow for none

// One texture in all four quadrants around the centre, mirrored so that the copies meet at the centre lines.
runtime::Container& addFourQuadrants(runtime::Container& parent, const runtime::TexturePtr& texture,
                                     runtime::Rgb tint = 0xFFFFFF);

struct CardLook {
  enum Kind { unit, spell, special, weapon } kind = unit;  // in the order in which decks are kept
  std::string picture = {};                                // the portrait's name, mostly the card's id
  std::string element = {};                                // the sign of a spell
  runtime::Rgb frame = 0xFFFFFF, spikes = 0xFFFFFF;        // spikes mark a skilled unit
  runtime::Rgb numbers = 0xFFFFFF;                         // of a unit or a special
};

class CardFace : public runtime::Container {
 public:
  using FindPicture = std::function<runtime::TexturePtr(const std::string& name)>;

  static constexpr double size = 360;  // of the frame; shadow and spikes reach beyond it

  CardFace(CardLook look, FindPicture find);

  void showSkilled();  // a unit's spikes; a special's disc and black frame
  void showValues(const Corners& values);
  void showAmount(int amount);          // of a special in the player's collection
  void markValues(runtime::Rgb color);  // a unit's, for good: a glow behind each
  void tintFrame(runtime::Rgb color);

  CardLook look;  // its colours hold for what is drawn from then on

  runtime::Container& frame;
  runtime::Image& portrait;
  runtime::Container& skillMarks;
  runtime::Container& values;
  std::array<runtime::Container*, 4> corners{};  // a unit's values, each turned about its own middle

 private:
  void addPlaque(const char* picture, double y, const std::string& power, runtime::Rgb color = 0xFFFFFF);
  void drawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint);

  FindPicture find_;
  runtime::Container* edges_ = nullptr;
};

}  // namespace bridge
