// The face of a card: frame, portrait, marks of a skilled card and values. Used for the cards of the battle
// and for the icons of the lobby.
#pragma once

#include <array>
#include <functional>
#include <string>

#include "bridge/four_quadrants.h"
#include "bridge/session.h"

namespace bridge {

runtime::Rgb colorOfElement(const std::string& element);  // yellow for unknown elements

struct CardLook {
  CardKind kind = UNITS;
  std::string picture = {};                                   // name of the portrait, mostly the card's id
  std::string element = {};                                   // the element whose symbol a spell shows
  runtime::Rgb frameColor = 0xFFFFFF, spikeColor = 0xFFFFFF;  // units with a skill have spikes
  runtime::Rgb numberColor = 0xFFFFFF;                        // of a unit's values or of a special's amount
};

class CardFace : public runtime::Container {
 public:
  using FindPicture = std::function<runtime::TexturePtr(const std::string& name)>;

  static constexpr double size = 360;  // size of the frame; shadow and spikes extend beyond it

  // Shows the frame and the portrait.
  CardFace(CardLook look, FindPicture find);

  void showSkilled();  // marks a unit by spikes, a special by a disc and a black frame
  void showValues(const Corners& values);
  void showAmount(int amount);          // number of copies of a special in the player's collection
  void markValues(runtime::Rgb color);  // adds a permanent glow behind each value of a unit
  void tintFrame(runtime::Rgb color);
  const CardLook& look() const { return look_; }
  void setLook(CardLook look);  // applies to what is shown from now on, such as new values

  // The parts from back to front. The battle hides, fades and moves them.
  runtime::Container& frame() const { return frame_; }
  runtime::Image& portrait() const { return portrait_; }
  runtime::Container& skillMarks() const { return skillMarks_; }
  runtime::Container& values() const { return values_; }
  // One of a unit's four values, which rotates around its own centre; null before `showValues`
  runtime::Container* cornerValue(int corner) const { return cornerValues_.at(corner); }

 private:
  void showCornerValues(const Corners& numbers);
  void showSpellPower(int power);
  void showWeaponPower(int power);
  void addPlaque(const char* picture, double y, const std::string& number, runtime::Rgb color = 0xFFFFFF);
  void drawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint);
  void addElementSymbol();

  CardLook look_;
  FindPicture findPicture_;
  runtime::Container& frame_;
  runtime::Image& portrait_;
  runtime::Container& skillMarks_;
  runtime::Container& values_;
  FourQuadrants* coloredFrame_ = nullptr;  // the frame without its shadow
  std::array<runtime::Container*, 4> cornerValues_{};
};

}  // namespace bridge
