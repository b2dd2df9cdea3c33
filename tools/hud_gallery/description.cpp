/*
 * Flattens the tree of visible objects in a battle into a list of words and places, which can then
 * be compared or searched as text. describe() walks the tree depth first from the game itself, and
 * converts places to a common screen width, so that lists from different screens can be equal. The
 * other two functions only read such finished lists.
 */
#include "description.h"

#include <algorithm>
#include <cmath>

#include "battle/board/entity.h"
#include "host/part_names.h"
#include "runtime/text.h"
#include "runtime/type_name.h"

namespace {

// All sizes and positions are described as on a screen of this width.
constexpr double comparedWidth = 2560;

// Returns the part's size and position, such as "160 x 48 at 430, 526".
std::string placeOf(const runtime::DisplayObject& part) {
  const runtime::Rectangle bounds = part.globalBounds();
  const runtime::Stage& stage = *part.stage();
  const bool coversWidth = bounds.x <= 0 && bounds.right() >= stage.stageWidth();
  const bool coversHeight = bounds.y <= 0 && bounds.bottom() >= stage.stageHeight();
  if (coversWidth && coversHeight) return "whole screen";  // dark backgrounds are larger, by a fixed margin

  // The width alone sets the scale, for heights and y as well: on a stage 1280 wide it is 2, so a
  // part 80 wide and 24 high becomes "160 x 48".
  const double scale = comparedWidth / stage.stageWidth();
  const auto scaled = [scale](double length) {
    const long pixels = std::lround(length * scale);
    return std::to_string(pixels);
  };
  const std::string size = scaled(bounds.width) + " x " + scaled(bounds.height);
  return size + " at " + scaled(bounds.x) + ", " + scaled(bounds.y);
}

// Adds each part in this container. `path` names the entities around it, such as "WindowPlask > ".
void addPartsOf(const runtime::Container& container, const std::string& path, const host::PartNames& names,
                Description& description) {
  for (const auto& part : container.children()) {
    const bool isVisible = part->visible && part->alpha > 0;
    // A hidden container is skipped with everything in it, even if its children are visible
    // themselves.
    if (!isVisible) continue;
    const std::string className = runtime::nameOf(typeid(*part));
    const auto* innerContainer = dynamic_cast<const runtime::Container*>(part.get());
    if (innerContainer) {
      const bool isEntity = dynamic_cast<const battle::Entity*>(part.get());  // otherwise it is only a layer
      const std::string innerPath = isEntity ? path + className + " > " : path;
      addPartsOf(*innerContainer, innerPath, names, description);
    } else {
      const std::string name = names.of(*part);
      description.push_back({path + (name.empty() ? className : name), placeOf(*part)});
    }
  }
}

}  // namespace

Description describe(const battle::Game& game) {
  const host::PartNames names(*game.assetManager, game.session);
  Description description;
  addPartsOf(game, /*path=*/"", names, description);
  return description;
}

std::string differenceBetween(const Description& expected, const Description& shown) {
  if (expected == shown) return "";
  // The lists differ here, so at most one iterator is at its end: for {A} and {A, B}, B is set
  // against "nothing else".
  const auto [expectedLine, shownLine] = std::ranges::mismatch(expected, shown);
  const std::string end = "nothing else";
  const std::string expectedPart = expectedLine == expected.end() ? end : expectedLine->toString();
  const std::string shownPart = shownLine == shown.end() ? end : shownLine->toString();
  return "  expected: " + expectedPart + "\n  shown:    " + shownPart;
}

std::string russianTextIn(const Description& description) {
  // Tests decoded code points, not bytes, against the Unicode block for Cyrillic, so letters of
  // other Cyrillic alphabets count too.
  const auto isRussian = [](char32_t letter) { return letter >= 0x400 && letter < 0x500; };
  for (const Part& part : description) {
    if (std::ranges::any_of(runtime::decode(part.words), isRussian)) return part.words;
  }
  return "";
}
