// What a card looks like: its face, the cover of a card that is face down, and the lights that mark it.
#pragma once

#include <string>

#include "battle/cards/card_look.h"
#include "battle/cards/moving_button.h"

namespace battle {

class CardFigure : public MovingButton {
 public:
  CardFigure(Game& game, const CardInfo& cardInfo, double x, double y, int team);

  const CardInfo* cardInfo;
  int team;  // 0: the player's card, 1: the opponent's
  bool isPlayers() const { return team == 0; }
  bool isSkilled = false;  // shown with the marks of a skilled card

  // The face
  CardFace* face = nullptr;                     // null before the card is added, and after its removal
  virtual void CreateSkilledImages();           // adds the marks of a skilled card, if it is one
  void SkillContainerVisibility(bool visible);  // shows or hides these marks

  // The cover
  void CreateCover();  // turns the card face down
  void HideCover();    // turns it face up
  bool isCovered() const;

  // Lights
  void Glow();  // lights up a card of the player for a moment
  // Shows or hides the mark of a card on which the selected golden card can be played. Only units and spells
  // have it.
  void SpecialSelectorTarget(bool show, int allowedTeam = -1);

  void Removed() override;

 protected:
  runtime::TexturePtr texture(const std::string& name) const;  // from the atlas for this kind of card
  void CreateFace();
  void AddFlash();                                        // for Glow
  void AddSpecialTargetMark(runtime::Container& parent);  // for SpecialSelectorTarget
  void AnimateLights(double seconds);                     // called in each frame

 private:
  runtime::Container* cover_ = nullptr;
  runtime::Image* flash_ = nullptr;
  runtime::Image* specialTargetMark_ = nullptr;
};

}  // namespace battle
