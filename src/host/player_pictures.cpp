#include "host/player_pictures.h"

#include <algorithm>
#include <cmath>

#include "runtime/text.h"

namespace host {

runtime::PicturePtr drawNamePlate(const runtime::Typeface& typeface, const std::string& name, Side side) {
  const bool mirrored = side == Side::opponent;
  constexpr int width = 538, height = 70, textWidth = 430, textHeight = 50;
  constexpr int straight = 470;  // width without the slanted end
  const auto line = typeface.layOut(runtime::decode(runtime::toUpper(name)));
  double length = 1;
  for (const auto& cluster : line.clusters) length += cluster.advance;
  const double scale = std::min(textWidth / length, textHeight / typeface.lineHeight());
  const auto pixels = [scale](double units) { return static_cast<int>(std::lround(units * scale)); };

  auto plate = std::make_shared<runtime::Picture>(width, height);
  // The battle shows the opponent's plate mirrored. To keep the name readable, it is drawn at its mirrored
  // position, and the finished plate is mirrored.
  double x = ((mirrored ? 2 * width - straight : straight) / scale - length) / 2;
  const double y = (height / scale - typeface.lineHeight()) / 2;
  for (const auto& cluster : line.clusters) {
    for (std::size_t i = 0; i < cluster.numGlyphs; ++i) {
      const auto& glyph = line.glyphs[cluster.firstGlyph + i];
      const auto& [texture, left, top] = typeface.image(glyph, scale);
      if (!texture) continue;
      const auto letter = texture->picture()->scaled(pixels(texture->width()), pixels(texture->height()));
      plate->draw(*letter, pixels(x + glyph.x + left), pixels(y + glyph.y + top));
    }
    x += cluster.advance;
  }
  return mirrored ? plate->mirrored() : plate;
}

// Draws the portrait as a triangle with a gold edge on its diagonal side, for the corner of the screen beside
// the player's hand.
runtime::PicturePtr drawAvatar(const runtime::Picture& portrait, Side side) {
  constexpr int size = 200, portraitSize = 172, edge = 4, shift = -14;
  const auto scaled = portrait.scaled(portraitSize, portraitSize);
  const auto face = side == Side::opponent ? scaled->mirrored() : scaled;
  auto avatar = std::make_shared<runtime::Picture>(size, size, 0xFF1B1012);
  avatar->draw(*face, shift, shift);
  for (int y = 0; y < size; ++y) {
    const int border = size - y;  // the picture is transparent from here on
    avatar->fill(border, y, size - border, 1, 0);
    avatar->fill(std::max(0, border - edge), y, std::min(edge, border), 1, 0xFFD8A640);
  }
  return avatar;
}

}  // namespace host
