#include "battle/dungeon/rooms/riddle.h"

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "runtime/text.h"

namespace battle {

namespace {

struct RiddleElement {
  const char* cell;  // CardCell::element
  const char* hint;  // key of its text in the notes
};
constexpr std::array<RiddleElement, 4> riddleElements{{{Element::FIRE, TextBank::DUNGEON_KEY_ELE_FIRE},
                                                       {Element::WATER, TextBank::DUNGEON_KEY_ELE_WATER},
                                                       {Element::EARTH, TextBank::DUNGEON_KEY_ELE_EARTH},
                                                       {Element::AIR, TextBank::DUNGEON_KEY_ELE_AIR}}};

}  // namespace

// Notes

DungeonKey::DungeonKey(Room& room, const RoomObject& note)
    : properties(note),
      room_(room),
      cell_(room.cells.at({double(note.x), double(note.y)})),
      isActive_(properties.startActived),
      isVisible_(properties.startVisible) {
  if (!cell_) return;
  picture_ = &cell_->make<runtime::Image>(room_.game.texture("scroll_key")).center();
  picture_->alpha = 0.8;
  picture_->visible = isVisible_;
}

void DungeonKey::ShowToHero() {
  const bool isHeroHere = cell_ && cell_ == room_.playerUnit()->parentCell;
  if (!isInUse() || !isHeroHere) return;
  const std::vector<std::string> hints = room_.riddle.dungeonKey();
  if (!hints.empty()) OpenBox(hints);
}

void DungeonKey::OpenBox(const std::vector<std::string>& hints) {
  WindowPlask::Settings box;
  box.titleText = room_.game.Text(TextBank::DUNGEON_KEY_TITLE);
  box.descriptionText = runtime::join(hints, " ");
  box.isInfoPlask = true;  // only one button
  room_.game.gui.OpenWindow<WindowPlask>(box);
}

void DungeonKey::Execute() {
  if (!isInUse()) return;
  for (DungeonTrap* trap : room_.traps()) {
    if (properties.actsOn(trap->properties)) trap->ActivateAsPenalty();
  }
}

void DungeonKey::Switch(bool togglesActivity, bool togglesVisibility) {
  if (togglesActivity) isActive_ = !isActive_;
  if (togglesVisibility) isVisible_ = !isVisible_;
  if (picture_) picture_->visible = isVisible_;
}

// The riddle

void Riddle::AddNote(const RoomObject& note) {
  ReadKey(note.puzzle);
  notes_.push_back(std::make_unique<DungeonKey>(room_, note));
}

// Reads the key in a note's text, such as "key_0312". "key_0000" leaves it to another note of the room.
void Riddle::ReadKey(const std::string& puzzle) {
  const std::size_t underscore = puzzle.find('_');
  if (underscore == std::string::npos) return;
  const std::string digits = puzzle.substr(underscore + 1);
  const bool hasKey = !digits.empty() && digits != "0000";
  if (!hasKey) return;

  dungeonKey_.clear();
  for (const char digit : digits) {
    const bool isElement = digit >= '0' && digit <= '3';
    const bool isComplete = dungeonKey_.size() == riddleElements.size();
    if (isElement && !isComplete) dungeonKey_.push_back(digit - '0');
  }
}

std::vector<std::string> Riddle::dungeonKey() const {
  std::vector<std::string> texts;
  for (const int element : dungeonKey_) texts.push_back(room_.game.Text(riddleElements[element].hint));
  return texts;
}

// A right element unblocks the chests at once, even if others are still to follow.
void Riddle::EndWalkOn(CardCell& cell) {
  const bool hasElement = !cell.element.empty();
  if (!hasElement) return StartAgain();

  const bool isRightElement = isNextElement(cell);
  roomTreasureBlocked_ = !isRightElement;
  if (!isRightElement) {
    for (const auto& note : notes_) note->Execute();  // activates traps
    return StartAgain();
  }

  cell.GlowElement(true);
  ++nextElementIndex_;
  const bool wasLastElement = nextElementIndex_ == riddleElements.size();
  if (wasLastElement) nextElementIndex_ = 0;
}

// Whether the cell has the element that the hero should visit next
bool Riddle::isNextElement(const CardCell& cell) const {
  const bool hasNextElement = nextElementIndex_ < dungeonKey_.size();  // false if the room has no riddle
  if (!hasNextElement) return false;
  const int nextElement = dungeonKey_[nextElementIndex_];  // such as 0 for fire
  return cell.element == riddleElements[nextElement].cell;
}

// The hero has to visit the elements again, beginning with the first one.
void Riddle::StartAgain() {
  for (CardCell* cell : room_.game.scene.unitCells) cell->GlowElement(false);
  nextElementIndex_ = 0;
}

}  // namespace battle
