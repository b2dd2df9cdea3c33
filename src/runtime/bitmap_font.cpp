#include "runtime/bitmap_font.h"

#include <cmath>

#include "runtime/text.h"

namespace runtime {

static std::uint64_t pairOf(char32_t first, char32_t second) { return std::uint64_t{first} << 32 | second; }

BitmapFont::BitmapFont(const TexturePtr& texture, const pugi::xml_document& description) {
  const pugi::xml_node font = description.child("font");
  const double size = std::abs(font.child("info").attribute("size").as_double());
  if (size > 0) size_ = size;
  lineHeight_ = font.child("common").attribute("lineHeight").as_double(size_);
  // Uses mipmaps, because texts are shown much smaller than the characters in the font's texture.
  const auto allCharacters =
      texture ? std::make_shared<Texture>(texture->picture(), /*scale=*/1, /*mipmaps=*/true) : nullptr;

  for (pugi::xml_node node : font.child("chars").children("char")) {
    const auto number = [&](const char* name) { return node.attribute(name).as_double(); };
    const Rectangle region{number("x"), number("y"), number("width"), number("height")};
    const bool isVisible = allCharacters && !region.empty();
    Character& character = characters_[node.attribute("id").as_uint()];
    character.texture = isVisible ? std::make_shared<Texture>(*allCharacters, region) : nullptr;
    character.x = number("xoffset");
    character.y = number("yoffset");
    character.advance = number("xadvance");
  }
  for (pugi::xml_node node : font.child("kernings").children("kerning")) {
    const char32_t first = node.attribute("first").as_uint(), second = node.attribute("second").as_uint();
    kernings_[pairOf(first, second)] = node.attribute("amount").as_double();
  }
}

FontPtr BitmapFont::placeholder() {
  // The font only has a blank (32) and a question mark (63): a box, which is shown for all other characters.
  pugi::xml_document description;
  description.load_string(R"(
      <font><info size="16"/><common lineHeight="20"/><chars>
        <char id="32" xadvance="8"/>
        <char id="63" xadvance="8" xoffset="1" yoffset="4" width="6" height="12"/>
      </chars></font>)");
  constexpr Picture::Pixel white = 0xFFFFFFFF;
  const auto box = std::make_shared<Texture>(std::make_shared<Picture>(6, 12, white));
  return std::make_shared<BitmapFont>(box, description);
}

const BitmapFont::Character* BitmapFont::character(char32_t code) const {
  const auto found = characters_.find(code);
  return found == characters_.end() ? nullptr : &found->second;
}

double BitmapFont::kerning(char32_t first, char32_t second) const {
  const auto found = kernings_.find(pairOf(first, second));
  return found == kernings_.end() ? 0 : found->second;
}

// Returns the code itself if the font has this character, otherwise that of the one which replaces it.
char32_t BitmapFont::shownInsteadOf(char32_t code) const {
  if (code == '\t') code = ' ';
  if (character(code)) return code;
  const char32_t uppercase = toUpper(code);
  return character(uppercase) ? uppercase : U'?';
}

Font::Line BitmapFont::layOut(std::u32string_view text) const {
  Line line;
  char32_t previous = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char32_t code = shownInsteadOf(text[i]);
    const Character* character = this->character(code);
    if (!character) continue;  // the font doesn't even have a question mark
    if (!line.clusters.empty()) line.clusters.back().advance += kerning(previous, code);
    const std::size_t firstGlyph = line.glyphs.size();
    line.clusters.push_back({i, character->advance, /*level=*/0, firstGlyph, /*numGlyphs=*/1});
    line.glyphs.push_back({character, 0, 0});
    previous = code;
  }
  return line;
}

Rectangle BitmapFont::bounds(const Glyph& glyph) const {
  const Image& image = this->image(glyph, /*pixelsPerUnit=*/1);
  if (!image.texture) return {};
  return {image.x, image.y, image.texture->width(), image.texture->height()};
}

const Font::Image& BitmapFont::image(const Glyph& glyph, double /*pixelsPerUnit*/) const {
  return *static_cast<const Character*>(glyph.shape);
}

}  // namespace runtime
