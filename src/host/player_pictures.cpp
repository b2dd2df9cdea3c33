#include "host/player_pictures.h"

#include <algorithm>
#include <cmath>

#include "runtime/text.h"

namespace host {

// Draws the name in capitals around `centerX`, in the middle of the plate's height and as large as it fits.
static void drawPlayerName(runtime::Picture& plate, double centerX, const runtime::Typeface& typeface,
                           const std::string& name) {
  constexpr int maxWidth = 430, maxHeight = 50;
  // The letters are arranged in the typeface's own units. `toPixels` converts them for drawing.
  const auto line = typeface.layOut(runtime::decode(runtime::toUpper(name)));
  double nameUnits = 1;  // the width; not 0 for an empty name, since it is a divisor
  for (const auto& cluster : line.clusters) nameUnits += cluster.advance;
  const double pixelsPerUnit = std::min(maxWidth / nameUnits, maxHeight / typeface.lineHeight());
  const auto toPixels = [&](double units) { return static_cast<int>(std::lround(units * pixelsPerUnit)); };

  double unitX = centerX / pixelsPerUnit - nameUnits / 2;
  const double unitY = (plate.height() / pixelsPerUnit - typeface.lineHeight()) / 2;
  for (const auto& cluster : line.clusters) {
    for (std::size_t i = 0; i < cluster.numGlyphs; ++i) {
      const auto& glyph = line.glyphs[cluster.firstGlyph + i];
      const auto& [texture, left, top] = typeface.image(glyph, pixelsPerUnit);
      if (!texture) continue;
      // Typefaces draw each glyph in a few sizes only, so its picture is scaled to the exact one.
      const auto letter = texture->picture()->scaled(toPixels(texture->width()), toPixels(texture->height()));
      plate.draw(*letter, toPixels(unitX + glyph.x + left), toPixels(unitY + glyph.y + top));
    }
    unitX += cluster.advance;
  }
}

runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, Side side) {
  constexpr int width = 538, height = 70;
  constexpr double straightWidth = 470;  // of the plate's left part; its right end is slanted
  const auto plate = std::make_shared<runtime::Picture>(width, height);
  if (side == Side::player) {
    drawPlayerName(*plate, straightWidth / 2, typeface, name);
    return plate;
  }
  // The battle mirrors the opponent's plate, so players see its straight part on the right. The name is drawn
  // there, and then mirrored in advance, which makes it readable in the battle.
  drawPlayerName(*plate, width - straightWidth / 2, typeface, name);
  return plate->mirrored();
}

// Draws the portrait as a triangle with a gold edge on its diagonal side, for the corner of the screen beside
// the player's hand.
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, Side side) {
  constexpr int size = 200, portraitSize = 172, edgeWidth = 4, shift = -14;
  constexpr runtime::Picture::Pixel background = 0xFF1B1012, gold = 0xFFD8A640, transparent = 0;
  const auto scaled = portrait.scaled(portraitSize, portraitSize);
  const auto face = side == Side::opponent ? scaled->mirrored() : scaled;
  auto avatar = std::make_shared<runtime::Picture>(size, size, background);
  avatar->draw(*face, shift, shift);
  for (int y = 0; y < size; ++y) {
    const int rowEnd = size - y;  // the rest of the row is transparent
    avatar->fill(rowEnd, y, size - rowEnd, /*height=*/1, transparent);
    avatar->fill(std::max(0, rowEnd - edgeWidth), y, std::min(edgeWidth, rowEnd), /*height=*/1, gold);
  }
  return avatar;
}

}  // namespace host
