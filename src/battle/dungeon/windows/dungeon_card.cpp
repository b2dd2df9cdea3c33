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

// The card is on the left, with the emblem in its upper left corner.
constexpr runtime::Point cardPosition{-240, 0}, emblemPosition{-355, -135};
// The texts and the skills are on the right, below each other.
constexpr double pageX = 122, pageWidth = 440;  // centre and width
constexpr double classY = -152, classHealthY = -126, figuresY = -84, skillsY = 112;
constexpr double pageLineHeight = 34;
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
  const std::string number = std::to_string(heroClass) + "_" + std::to_string(slot);  // such as "0_3"
  const std::string key = TextBank::DUNGEON_SKILL_OF + number;
  SkillText text;
  text.picture = "s_" + number;
  text.name = game.Text(key + "_NAME");
  text.description = game.Text(key + "_DESCR");
  return text;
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
    constexpr double width = pageWidth, height = 152, left = -width / 2, top = -height / 2;
    removeChildren();  // those of the previous skill
    auto& background = make<runtime::Shape>();
    background.rectangle({left, top, width, height}, 0x0C080C);

    using Style = runtime::TextField::Style;
    constexpr double inset = 14, titleHeight = 40;
    constexpr double textWidth = width - 2 * inset, textHeight = height - titleHeight - inset;
    const Style titleStyle = Style::centered(/*size=*/26, textWidth, titleHeight, titleColor_);
    const Style textStyle = Style::centered(/*size=*/22, textWidth, textHeight, 0xDDDDDD);
    AddText(title, titleStyle).setPosition({left + inset, top});
    AddText(text, textStyle).setPosition({left + inset, top + titleHeight});
    isShown_ = true;
    setUpdatable(true);  // Update fades the text in
  }
  void Hide() {
    isShown_ = false;
    setUpdatable(true);  // Update fades the text out
  }

  // Called in each frame while the text fades in or out.
  void Update(double seconds) override {
    const double speed = isShown_ ? 10 : -10;  // per second
    const double newAlpha = alpha + speed * seconds;
    alpha = std::clamp(newAlpha, 0.0, 1.0);
    const double finalAlpha = isShown_ ? 1 : 0;
    if (alpha == finalAlpha) setUpdatable(false);
  }

 private:
  const runtime::Rgb titleColor_;
  bool isShown_ = false;
};

// Called when the window opens. Subclasses then call Fill.
void DungeonCard::Added() {
  PanelWindow::Added();
  AddBody();
}

void DungeonCard::Fill(const Shown& shown) {
  if (page_) {
    panel_->Remove(page_);
    game.discard(*page_);
  }
  page_ = game.make<UIComponent>();
  panel_->Add(page_);
  const runtime::Rgb elementColor = game.colorOfElement(shown.card.element);
  AddTitle(shown.title, {.size = 36, .color = elementColor}, *page_);
  AddPicture(shown);
  AddFigures(shown);
  AddSkills(shown.skills);
  hint_ = game.make<SkillHint>(elementColor);
  page_->Add(hint_);  // invisible until the player clicks a skill
}

// Adds the unit's card, with the border of its class and the emblem of its element.
void DungeonCard::AddPicture(const Shown& shown) {
  auto& picture = page_->make<runtime::Container>();
  picture.setPosition(cardPosition);
  picture.setScale(0.8);
  const CardInfo& card = shown.card;
  CardFace& faceWithoutValues = addBareFace(game, picture, card, /*team=*/0);
  faceWithoutValues.tintFrame(game.colorOfElement(card.element));
  const std::string borderName = "class_" + std::to_string(shown.typeID) + "_border";
  const runtime::TexturePtr quarterOfBorder = game.cardTexture(card.kind, borderName);
  picture.make<FourQuadrants>(quarterOfBorder);

  auto& emblem = page_->make<runtime::Container>();
  emblem.setPosition(emblemPosition);
  const std::string disc = "field_spell", symbol = "element_" + card.element;
  for (const std::string& part : {disc, symbol}) {
    emblem.make<runtime::Image>(game.cardTexture(card.kind, part)).center();
  }
}

// Adds two lines about the unit's class, and below them its values in two columns.
void DungeonCard::AddFigures(const Shown& shown) {
  const DungeonStat& stat = shown.stat;
  const std::string classDescription = game.Text(TextBank::DUNGEON_CLASS + std::to_string(shown.typeID));
  const std::string healthPercent = numeral(stat.hp_mult * 100) + "%";
  const std::string classHealth = healthPercent + " " + game.Text(TextBank::DUNGEON_CLASS_HP);
  constexpr runtime::Rgb gold = 0xF3D68A;
  AddLine(classDescription, {pageX, classY}, {.width = pageWidth, .color = gold});
  AddLine(classHealth, {pageX, classHealthY}, {.width = pageWidth, .color = gold});  // such as "200% HEALTH"

  constexpr double leftColumn = pageX - pageWidth / 4, rightColumn = pageX + pageWidth / 4;
  constexpr double columnWidth = pageWidth / 2 - 8;
  const LineStyle usual{.width = columnWidth};
  const LineStyle alarming{.width = columnWidth, .size = 26, .color = red};
  const bool isDead = shown.health <= 0;
  const auto addValue = [this](const char* label, const std::string& value, double column, int row,
                               const LineStyle& style) {
    const double y = figuresY + row * pageLineHeight;
    AddLine(game.Text(label) + ": " + value, {column, y}, style);  // such as "RANGE: 3"
  };
  const auto percent = [](int chance) { return std::to_string(chance) + "%"; };
  addValue(TextBank::DUNGEON_STAT_HEALTH, std::to_string(shown.health), leftColumn, 0,
           isDead ? alarming : usual);
  addValue(TextBank::DUNGEON_STAT_DAMAGE, std::to_string(shown.damage), leftColumn, 1, usual);
  addValue(TextBank::DUNGEON_STAT_RANGE, std::to_string(stat.range), leftColumn, 2, usual);
  addValue(TextBank::DUNGEON_STAT_SPEED, std::to_string(stat.speed), leftColumn, 3, usual);
  addValue(TextBank::DUNGEON_STAT_CRITICAL, percent(stat.crit), rightColumn, 0, usual);
  addValue(TextBank::DUNGEON_STAT_EVASION, percent(stat.evasion), rightColumn, 1, usual);
  addValue(TextBank::DUNGEON_STAT_BLOCK, percent(stat.block), rightColumn, 2, usual);
}

// Adds a text whose centre is at this point.
void DungeonCard::AddLine(const std::string& text, runtime::Point centre, const LineStyle& style) {
  const auto centered =
      runtime::TextField::Style::centered(style.size, style.width, pageLineHeight, style.color);
  runtime::TextField& line = AddText(text, centered, page_);
  line.setPosition({centre.x - style.width / 2, centre.y - pageLineHeight / 2});
}

// Skills

// Adds a button for each skill, side by side.
void DungeonCard::AddSkills(const std::vector<SkillText>& texts) {
  skills_.clear();
  selectedSkill_ = -1;
  const double firstToLast = skillStep * (static_cast<double>(texts.size()) - 1);
  double x = pageX - firstToLast / 2;
  for (const SkillText& text : texts) {
    AddSkill(text, x);
    x += skillStep;
  }
}

void DungeonCard::AddSkill(const SkillText& text, double x) {
  const int index = static_cast<int>(skills_.size());
  auto* button = game.make<UIButton>(x, skillsY, game.texture(text.picture));
  button->setScale(skillScale);
  button->callback = [this, index] { SkillClicked(index); };
  page_->Add(button);

  auto& questionMark = button->make<runtime::Image>(game.texture("q_icon")).center();
  questionMark.setPosition({42, 42});  // in the button's lower right corner
  questionMark.setScale(0.5);
  skills_.push_back({text, button, &questionMark});
}

// Shows the skill's hint. A second click on the same skill hides it.
void DungeonCard::SkillClicked(int index) {
  const bool isSecondClick = selectedSkill_ == index;
  selectedSkill_ = isSecondClick ? -1 : index;
  for (int i = 0; i < static_cast<int>(skills_.size()); ++i) {
    const bool isSelected = selectedSkill_ == i;
    skills_[i].button->isFreezeSize = isSelected;  // keeps the size that it had when it was clicked
    skills_[i].questionMark->visible = !isSelected;
  }

  if (isSecondClick) {
    hint_->Hide();
  } else {
    const SkillText& text = skills_[index].text;
    hint_->Show(text.name, text.description);
  }
}

}  // namespace battle
