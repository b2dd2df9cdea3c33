#include "runtime/bitmap_font.h"

#include <cmath>

#include "runtime/text.h"

namespace runtime {

static std::uint64_t pairOf(char32_t first, char32_t second) { return std::uint64_t{first} << 32 | second; }

BitmapFont::BitmapFont(const TexturePtr& texture, const pugi::xml_document& description) {
  const pugi::xml_node font = description.child("font");
  if (const double size = std::abs(font.child("info").attribute("size").as_double()); size > 0) size_ = size;
  lineHeight_ = font.child("common").attribute("lineHeight").as_double(size_);
  // Uses mipmaps, because texts are shown much smaller than the characters in the font's texture.
  const auto whole = texture ? std::make_shared<Texture>(texture->picture(), 1, true) : nullptr;

  for (pugi::xml_node node : font.child("chars").children("char")) {
    const auto number = [&](const char* name) { return node.attribute(name).as_double(); };
    const Rectangle region{number("x"), number("y"), number("width"), number("height")};
    characters_[node.attribute("id").as_uint()] = {
        {whole && !region.empty() ? std::make_shared<Texture>(*whole, region) : nullptr, number("xoffset"),
         number("yoffset")},
        number("xadvance")};
  }
  for (pugi::xml_node node : font.child("kernings").children("kerning")) {
    kernings_[pairOf(node.attribute("first").as_uint(), node.attribute("second").as_uint())] =
        node.attribute("amount").as_double();
  }
}

FontPtr BitmapFont::placeholder() {
  pugi::xml_document description;
  description.load_string(R"(
      <font><info size="16"/><common lineHeight="20"/><chars>
        <char id="32" xadvance="8"/>
        <char id="63" width="6" height="12" xoffset="1" yoffset="4" xadvance="8"/>
      </chars></font>)");
  return std::make_shared<BitmapFont>(std::make_shared<Texture>(std::make_shared<Picture>(6, 12, ~0u)),
                                      description);
}

const BitmapFont::Character* BitmapFont::character(char32_t code) const {
  const auto found = characters_.find(code);
  return found == characters_.end() ? nullptr : &found->second;
}

double BitmapFont::kerning(char32_t first, char32_t second) const {
  const auto found = kernings_.find(pairOf(first, second));
  return found == kernings_.end() ? 0 : found->second;
}

Font::Line BitmapFont::layOut(std::u32string_view text) const {
  Line line;
  char32_t previous = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t code = text[i] == '\t' ? ' ' : text[i];
    for (char32_t instead : {toUpper(code), U'?'}) {
      if (!character(code)) code = instead;
    }
    const Character* found = character(code);
    if (!found) continue;
    if (!line.clusters.empty()) line.clusters.back().advance += kerning(previous, code);
    line.clusters.push_back({i, found->advance, 0, line.glyphs.size(), 1});
    line.glyphs.push_back({found, 0, 0});
    previous = code;
  }
  return line;
}

Rectangle BitmapFont::bounds(const Glyph& glyph) const {
  const Image& image = this->image(glyph, 1);
  if (!image.texture) return {};
  return {image.x, image.y, image.texture->width(), image.texture->height()};
}

const Font::Image& BitmapFont::image(const Glyph& glyph, double) const {
  return *static_cast<const Character*>(glyph.shape);
}

}  // namespace runtime
