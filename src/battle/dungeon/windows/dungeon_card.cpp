#include "battle/dungeon/windows/dungeon_card.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_look.h"
#include "battle/colors.h"
#include "battle/game.h"
#include "runtime/shape.h"

namespace battle {

namespace {

constexpr double pictureX = -240, pictureScale = 0.8;
constexpr double pageX = 122, pageWidth = 440;  // centre and width of all texts
constexpr double classY = -138, figuresY = -84, pageLineHeight = 34, skillsY = 112;
constexpr double skillScale = 0.75, skillStep = 108;

// Writes a number without needless decimal places, such as "20" or "12.5".
std::string numeral(double number) {
  std::ostringstream text;
  text.precision(10);
  text << number;
  return text.str();
}

}  // namespace

SkillText skillText(const Game& game, int heroClass, int slot) {
  constexpr const char* pictures[] = {"s_0_", "s_1_", "s_2_", "s_3_"};
  const std::string key = TextBank::DUNGEON_SKILL_OF + std::to_string(heroClass) + "_" + std::to_string(slot);
  return {pictures[heroClass] + std::to_string(slot), game.Text(key + "_NAME"), game.Text(key + "_DESCR")};
}

// Explains a skill. The text fades in and out in front of the unit's values.
class SkillHint : public UIComponent {
 public:
  SkillHint(Game& game, runtime::Rgb titleColor)
      : UIComponent(game, pageX, /*y=*/-22), titleColor_(titleColor) {
    touchable = false;
    alpha = 0;
  }

  void Show(const std::string& title, const std::string& text) {
    constexpr double width = pageWidth, height = 152, titleHeight = 40, inset = 14;
    removeChildren();
    make<runtime::Shape>().rectangle({-width / 2, -height / 2, width, height}, 0x0C080C);
    AddText(title, runtime::TextField::Style::centered(26, width - 2 * inset, titleHeight, titleColor_))
        .setPosition({inset - width / 2, -height / 2});
    AddText(text, runtime::TextField::Style::centered(22, width - 2 * inset, height - titleHeight - inset,
                                                      0xDDDDDD))
        .setPosition({inset - width / 2, titleHeight - height / 2});
    isShown_ = true;
    setUpdatable(true);
  }
  void Hide() {
    isShown_ = false;
    setUpdatable(true);  // Update fades the text out
  }

  void Update(double seconds) override {
    constexpr double speed = 10;  // per second
    alpha = std::clamp(alpha + (isShown_ ? speed : -speed) * seconds, 0.0, 1.0);
    const double finalAlpha = isShown_ ? 1 : 0;
    if (alpha == finalAlpha) setUpdatable(false);
  }

 private:
  const runtime::Rgb titleColor_;
  bool isShown_ = false;
};

void DungeonCard::Added() {
  PanelWindow::Added();
  AddBody();
}

void DungeonCard::Removed() {
  page_ = nullptr;
  hint_ = nullptr;
  skillButtons_.clear();
  questionMarks_.clear();
  PanelWindow::Removed();
}

void DungeonCard::Fill(const Shown& shown) {
  if (page_) {
    panel_->Remove(page_);
    game.discard(*page_);
  }
  page_ = panel_->Add(game.make<UIComponent>());
  const runtime::Rgb elementColor = game.colorOfElement(shown.card.element);
  AddTitle(shown.title, {.size = 36, .color = elementColor}, *page_);
  AddPicture(shown);
  AddFigures(shown);
  AddSkills(shown.skills);
  hint_ = game.make<SkillHint>(elementColor);
  page_->Add(hint_);
}

void DungeonCard::AddPicture(const Shown& shown) {
  auto& picture = page_->make<runtime::Container>();
  picture.x = pictureX;
  picture.setScale(pictureScale);
  const CardInfo& card = shown.card;
  CardFace& faceWithoutValues = addBareFace(game, picture, card, /*team=*/0);
  faceWithoutValues.tintFrame(game.colorOfElement(card.element));
  const auto quarterOfBorder = game.cardTexture(card.id, "class_" + std::to_string(shown.typeID) + "_border");
  addFourQuadrants(picture, quarterOfBorder);

  constexpr runtime::Point emblemPosition{-355, -135};  // in the card's upper left corner
  auto& emblem = page_->make<runtime::Container>();
  emblem.setPosition(emblemPosition);
  const std::string disc = "field_spell", symbol = "element_" + card.element;
  for (const std::string& part : {disc, symbol}) {
    emblem.make<runtime::Image>(game.cardTexture(card.id, part)).center();
  }
}

void DungeonCard::AddFigures(const Shown& shown) {
  constexpr double textSize = 22, alarmSize = 26;
  constexpr double classNameY = classY - 14, classHealthY = classY + 12;
  constexpr runtime::Rgb gold = 0xF3D68A;
  const auto addLine = [&](const std::string& text, double x, double y, double width, double size,
                           runtime::Rgb color = white) {
    AddText(text, runtime::TextField::Style::centered(size, width, pageLineHeight, color), page_)
        .setPosition({x - width / 2, y - pageLineHeight / 2});
  };
  const DungeonStat& stat = shown.stat;
  addLine(game.Text(TextBank::DUNGEON_CLASS + std::to_string(shown.typeID)), pageX, classNameY, pageWidth,
          textSize, gold);
  addLine(numeral(stat.hp_mult * 100) + "% " + game.Text(TextBank::DUNGEON_CLASS_HP), pageX, classHealthY,
          pageWidth, textSize, gold);

  struct Line {
    const char* label;
    std::string value;
    bool isAlarming = false;
  };
  const bool isDead = shown.health <= 0;
  const auto percent = [](int chance) { return std::to_string(chance) + "%"; };
  const std::vector<Line> columns[] = {{{TextBank::DUNGEON_STAT_HEALTH, numeral(shown.health), isDead},
                                        {TextBank::DUNGEON_STAT_DAMAGE, std::to_string(shown.damage)},
                                        {TextBank::DUNGEON_STAT_RANGE, std::to_string(stat.range)},
                                        {TextBank::DUNGEON_STAT_SPEED, std::to_string(stat.speed)}},
                                       {{TextBank::DUNGEON_STAT_CRITICAL, percent(stat.crit)},
                                        {TextBank::DUNGEON_STAT_EVASION, percent(stat.evasion)},
                                        {TextBank::DUNGEON_STAT_BLOCK, percent(stat.block)}}};
  double x = pageX - pageWidth / 4;
  for (const auto& column : columns) {
    double y = figuresY;
    for (const Line& line : column) {
      addLine(game.Text(line.label) + ": " + line.value, x, y, pageWidth / 2 - 8,
              line.isAlarming ? alarmSize : textSize, line.isAlarming ? red : white);
      y += pageLineHeight;
    }
    x += pageWidth / 2;
  }
}

// Skills

void DungeonCard::AddSkills(const std::vector<SkillText>& skills) {
  skills_ = skills;
  skillButtons_.clear();
  questionMarks_.clear();
  selectedSkill_ = -1;
  double x = pageX - skillStep * (static_cast<double>(skills.size()) - 1) / 2;
  for (std::size_t i = 0; i < skills.size(); ++i) {
    auto* button = game.make<UIButton>(x, skillsY, game.texture(skills[i].picture));
    button->setScale(skillScale);
    button->callback = [this, i] { SkillClicked(i); };
    page_->Add(button);
    auto& questionMark = button->make<runtime::Image>(game.texture("q_icon")).center();
    questionMark.setPosition({42, 42});
    questionMark.setScale(0.5);
    skillButtons_.push_back(button);
    questionMarks_.push_back(&questionMark);
    x += skillStep;
  }
}

// A second click on the same skill hides its hint.
void DungeonCard::SkillClicked(std::size_t index) {
  const auto clicked = static_cast<int>(index);
  selectedSkill_ = selectedSkill_ == clicked ? -1 : clicked;
  for (std::size_t i = 0; i < skillButtons_.size(); ++i) {
    const bool isSelected = selectedSkill_ == static_cast<int>(i);
    skillButtons_[i]->isFreezeSize = isSelected;  // keeps the size that it had when it was clicked
    questionMarks_[i]->visible = !isSelected;
  }
  if (selectedSkill_ < 0) return hint_->Hide();
  hint_->Show(skills_[index].name, skills_[index].description);
}

}  // namespace battle
