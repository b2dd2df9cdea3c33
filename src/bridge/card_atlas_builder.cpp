#include "bridge/card_atlas_builder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "runtime/bitmap_font.h"
#include "runtime/canvas.h"
#include "runtime/text.h"

namespace bridge {

namespace {

constexpr int padding = 2;

int scaled(int size, double scale) { return std::max(1, static_cast<int>(std::ceil(size * scale))); }

// The position of each picture; empty if they don't all fit.
std::vector<runtime::Rectangle> placed(const std::vector<AtlasPicture>& pictures, double scale) {
  constexpr int side = CardAtlasBuilder::DEFAULT_CANVAS_WIDTH;
  runtime::RectanglePacker packer(side, side, padding);
  for (std::size_t i = 0; i < pictures.size(); ++i) {
    const runtime::Picture& picture = *pictures[i].graphic;
    packer.insert(scaled(picture.width(), scale), scaled(picture.height(), scale), static_cast<int>(i));
  }
  if (!packer.pack().empty()) return {};
  std::vector<runtime::Rectangle> places;
  for (std::size_t i = 0; i < pictures.size(); ++i) places.push_back(packer.get(static_cast<int>(i)));
  return places;
}

// Draws a child with its own transformation, alpha and colour, which Application::draw leaves out.
class Shown : public runtime::DisplayObject {
 public:
  explicit Shown(const DisplayObject& child) : child_(child) {}
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override {
    return child_.contentBounds(toSpace * child_.matrix());
  }
  void draw(runtime::Canvas& canvas) const override { canvas.draw(child_); }

 private:
  const DisplayObject& child_;
};

}  // namespace

std::shared_ptr<const runtime::TextureAtlas> CardAtlasBuilder::fromPictureEntries(
    const std::vector<AtlasPicture>& pictures, bool mipmaps) {
  for (const AtlasPicture& picture : pictures) {
    if (!picture.graphic || picture.graphic->width() <= 0 || picture.graphic->height() <= 0) {
      throw std::runtime_error(picture.textureName + " size is 0");
    }
  }

  double scale = 1;
  std::vector<runtime::Rectangle> places;
  while ((places = placed(pictures, scale)).empty() && !pictures.empty()) scale /= 2;

  unsigned width = 1, height = 1;
  for (const runtime::Rectangle& place : places) {
    width = std::max(width, static_cast<unsigned>(place.right()));
    height = std::max(height, static_cast<unsigned>(place.bottom()));
  }
  if (mipmaps) width = std::bit_ceil(width), height = std::bit_ceil(height);

  const auto paint = [pictures, places](runtime::Picture& canvas) {
    for (std::size_t i = 0; i < pictures.size(); ++i) {
      const runtime::Rectangle& place = places[i];
      const int w = static_cast<int>(place.width), h = static_cast<int>(place.height);
      const runtime::Picture& picture = *pictures[i].graphic;
      const bool full = w == picture.width() && h == picture.height();
      canvas.copy(full ? picture : *picture.scaled(w, h), static_cast<int>(place.x),
                  static_cast<int>(place.y));
    }
  };
  const auto canvas =
      std::make_shared<runtime::Picture>(static_cast<int>(width), static_cast<int>(height), paint);
  const auto atlas = std::make_shared<runtime::TextureAtlas>(runtime::Texture(canvas, scale, mipmaps));
  for (std::size_t i = 0; i < pictures.size(); ++i) atlas->add(pictures[i].textureName, places[i]);
  return atlas;
}

std::shared_ptr<const runtime::TextureAtlas> CardAtlasBuilder::fromContainer(
    runtime::Application& application, const runtime::Container& container, bool mipmaps) {
  std::vector<AtlasPicture> pictures;
  for (const auto& child : container.children()) {
    const Shown shown(*child);
    const runtime::Rectangle bounds = shown.contentBounds({}).value_or(runtime::Rectangle());
    runtime::Matrix place;
    place.tx = -std::floor(bounds.x), place.ty = -std::floor(bounds.y);
    const int width = int(std::ceil(bounds.right() + place.tx)),
              height = int(std::ceil(bounds.bottom() + place.ty));
    pictures.push_back(
        {child->name, application.draw(shown, std::max(1, width), std::max(1, height), place)});
  }
  return fromPictureEntries(pictures, mipmaps);
}

runtime::FontPtr CardAtlasBuilder::fontFromText(runtime::Application& application,
                                                const runtime::TextField& text) {
  const runtime::Point size = text.textSize();
  const runtime::PicturePtr picture =
      application.draw(text, std::max(1, int(std::ceil(size.x))), std::max(1, int(std::ceil(size.y))));
  pugi::xml_document description;
  pugi::xml_node font = description.append_child("font");
  font.append_child("info").append_attribute("size") = text.style().size;
  font.append_child("common").append_attribute("lineHeight") = size.y / text.numLines();
  pugi::xml_node characters = font.append_child("chars");
  std::size_t index = 0;
  for (const char32_t code : runtime::decode(text.text())) {
    const runtime::Rectangle box = text.characterBox(index++);
    if (box.empty()) continue;
    pugi::xml_node character = characters.append_child("char");
    character.append_attribute("id") = static_cast<unsigned>(code);
    const std::pair<const char*, double> values[] = {
        {"x", box.x}, {"y", box.y}, {"width", box.width}, {"height", box.height}, {"xadvance", box.width}};
    for (const auto& [name, value] : values) character.append_attribute(name) = value;
  }
  return std::make_shared<runtime::BitmapFont>(std::make_shared<runtime::Texture>(picture), description);
}

runtime::FontPtr CardAtlasBuilder::fontFromCharacters(runtime::Application& application,
                                                      const runtime::FontPtr& font,
                                                      const std::string& characters, double size) {
  return fontFromText(application, runtime::TextField(font, characters, {.size = size}));
}

}  // namespace bridge
