// Base class of the windows for choosing a hero and for introducing the boss. Shows a unit with its class,
// its skills, and values such as health and damage.
#pragma once

#include <string>
#include <vector>

#include "battle/dungeon/dungeon.h"
#include "battle/hud/panel_window.h"

namespace battle {

struct CardInfo;
class SkillHint;

// The picture and the texts that explain a skill
struct SkillText {
  std::string picture, name, description;
};
// Returns the texts of a hero's skill. `slot` is its number, from 0 to 3.
SkillText skillText(const Game& game, int heroClass, int slot);

class DungeonCard : public PanelWindow {
 protected:
  explicit DungeonCard(Game& game) : PanelWindow(game) {}
  void Added() override;

  struct Shown {
    const CardInfo& card;
    int typeID;  // a DungeonClass
    const DungeonStat& stat;
    int health;
    int damage;
    std::string title;
    std::vector<SkillText> skills;
  };
  void Fill(const Shown& shown);  // replaces what was shown before

 private:
  struct LineStyle {
    double width = 0, size = 22;
    runtime::Rgb color = 0xFFFFFF;
  };
  struct Skill {
    SkillText text;
    UIButton* button;
    runtime::Image* questionMark;  // on the button
  };

  void AddPicture(const Shown& shown);
  void AddFigures(const Shown& shown);
  void AddLine(const std::string& text, runtime::Point centre, const LineStyle& style);
  void AddSkills(const std::vector<SkillText>& texts);
  void AddSkill(const SkillText& text, double x);
  void SkillClicked(int index);

  UIComponent* page_ = nullptr;  // everything that Fill replaces
  std::vector<Skill> skills_;
  int selectedSkill_ = -1;  // the skill whose hint is shown; -1 if none is
  SkillHint* hint_ = nullptr;
};

}  // namespace battle
