// The face of a card: frame, portrait, marks of a skilled card and values. Used for the cards of the battle
// and for the icons of the lobby.
#pragma once

#include <array>
#include <functional>
#include <string>

#include "bridge/session.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace bridge {

runtime::Rgb colorOfElement(const std::string& element);  // yellow for unknown elements

// Shows a texture in all four quadrants around the centre, mirrored so that the copies meet at the centre
// lines.
runtime::Container& addFourQuadrants(runtime::Container& parent, const runtime::TexturePtr& texture,
                                     runtime::Rgb tint = 0xFFFFFF);

struct CardLook {
  enum Kind { unit, spell, special, weapon } kind = unit;     // in the order in which decks are stored
  std::string picture = {};                                   // name of the portrait, mostly the card's id
  std::string element = {};                                   // the element whose symbol a spell shows
  runtime::Rgb frameColor = 0xFFFFFF, spikeColor = 0xFFFFFF;  // units with a skill have spikes
  runtime::Rgb numberColor = 0xFFFFFF;                        // of a unit's values or of a special's amount
};

class CardFace : public runtime::Container {
 public:
  using FindPicture = std::function<runtime::TexturePtr(const std::string& name)>;

  static constexpr double size = 360;  // size of the frame; shadow and spikes extend beyond it

  CardFace(CardLook look, FindPicture find);

  void showSkilled();  // marks a unit by spikes, a special by a disc and a black frame
  void showValues(const Corners& values);
  void showAmount(int amount);          // number of copies of a special in the player's collection
  void markValues(runtime::Rgb color);  // adds a permanent glow behind each value of a unit
  void tintFrame(runtime::Rgb color);

  CardLook look;  // new colours only apply to parts that are added afterwards

  runtime::Container& frame;
  runtime::Image& portrait;
  runtime::Container& skillMarks;
  runtime::Container& values;
  std::array<runtime::Container*, 4> corners{};  // the values of a unit; each rotates around its own centre

 private:
  void addPlaque(const char* picture, double y, const std::string& number, runtime::Rgb color = 0xFFFFFF);
  void drawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint);
  void showCorners(const Corners& numbers);
  void addElementSymbol();

  FindPicture findPicture_;
  runtime::Container* frameQuadrants_ = nullptr;
};

}  // namespace bridge
