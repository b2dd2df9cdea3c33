#include "host/player_pictures.h"

#include <algorithm>
#include <cmath>

#include "runtime/text.h"

namespace host {

// Draws a glyph, such as a letter. Its position is in the typeface's own units.
static void drawGlyph(runtime::Picture& plate, const runtime::Font::Glyph& glyph, double x, double y,
                      double pixelsPerUnit) {
  const auto toPixels = [pixelsPerUnit](double units) {
    const double pixels = units * pixelsPerUnit;
    return static_cast<int>(std::lround(pixels));
  };
  const auto& [texture, left, top] = glyph.shape->image(pixelsPerUnit);
  if (!texture) return;  // a blank

  // Typefaces draw each glyph in a few sizes only, so its picture is scaled to the exact one.
  const int width = toPixels(texture->width());
  const int height = toPixels(texture->height());
  const runtime::PicturePtr letter = texture->picture()->scaled(width, height);
  plate.draw(*letter, toPixels(x + left), toPixels(y + top));
}

// Draws the name in capitals around `centerX`, in the middle of the plate's height and as large as it fits.
static void drawPlayerName(runtime::Picture& plate, double centerX, const runtime::Typeface& typeface,
                           const std::string& name) {
  const std::string capitals = runtime::toUpper(name);
  const runtime::Font::Line line = typeface.layOut(runtime::decode(capitals));

  // The letters are arranged in the typeface's own units.
  double nameWidth = 1;  // not 0 for an empty name, since it is a divisor
  for (const auto& cluster : line.clusters) nameWidth += cluster.advance;
  constexpr int maxPixelWidth = 430, maxPixelHeight = 50;
  const double pixelsPerUnit = std::min(maxPixelWidth / nameWidth, maxPixelHeight / typeface.lineHeight());

  double x = centerX / pixelsPerUnit - nameWidth / 2;
  const double plateHeight = plate.height() / pixelsPerUnit;
  const double y = (plateHeight - typeface.lineHeight()) / 2;
  for (const auto& cluster : line.clusters) {  // mostly a single letter
    for (std::size_t i = 0; i < cluster.numGlyphs; ++i) {
      const runtime::Font::Glyph& glyph = line.glyphs[cluster.firstGlyph + i];
      drawGlyph(plate, glyph, x + glyph.x, y + glyph.y, pixelsPerUnit);
    }
    x += cluster.advance;
  }
}

// Draws the name as it is shown in the upper corner of the screen.
runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, Side side) {
  constexpr int width = 538, height = 70;
  constexpr double straightWidth = 470;  // of the plate's left part; its right end is slanted
  const auto plate = std::make_shared<runtime::Picture>(width, height);  // transparent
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
  runtime::PicturePtr face = portrait.scaled(portraitSize, portraitSize);
  if (side == Side::opponent) face = face->mirrored();
  auto avatar = std::make_shared<runtime::Picture>(size, size, background);
  avatar->draw(*face, shift, shift);

  for (int y = 0; y < size; ++y) {
    const int rowEnd = size - y;  // each row of the triangle is shorter than the one above
    avatar->fill(rowEnd, y, size - rowEnd, /*height=*/1, transparent);

    const int edgeStart = std::max(0, rowEnd - edgeWidth);
    avatar->fill(edgeStart, y, rowEnd - edgeStart, /*height=*/1, gold);
  }
  return avatar;
}

}  // namespace host
