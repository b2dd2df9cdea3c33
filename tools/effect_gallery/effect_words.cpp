#include "effect_words.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "battle/cards/card_figure.h"
#include "battle/effects/particle_emitter.h"
#include "battle/game.h"
#include "host/part_names.h"
#include "recording.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

namespace {

using namespace battle;
using runtime::BlendMode;

// Rounds to ten.
std::string rounded(double value) {
  // Numbers such as 645 are exactly between two tens. Without this shift, the result would depend on their
  // last digits, which aren't the same on each machine.
  constexpr double shift = 0.1234;
  const long tens = std::lround((value + shift) / 10);
  return std::to_string(10 * tens);
}

bool isVisible(const runtime::DisplayObject& object) { return object.visible && object.alpha > 0; }

std::string sizeOf(const runtime::Rectangle& bounds) {
  return " " + rounded(bounds.width) + " x " + rounded(bounds.height);
}

std::string placeOf(const runtime::Rectangle& bounds) {
  const Point middle = bounds.center();
  return " at " + rounded(middle.x) + ", " + rounded(middle.y);
}

// The opacity, colour and blend mode of a part, combined with those of its containers
struct Look {
  double opacity = 1;
  runtime::Color color = {};
  BlendMode blendMode = BlendMode::inherit;

  // Returns what isn't usual, such as ", opacity 50%, color 100 0 0, additive".
  std::string toString() const {
    std::string text;
    const std::string percent = rounded(100 * opacity);
    if (percent != "100") text += ", opacity " + percent + "%";
    const bool isColored = color != runtime::Color{};
    if (isColored) {
      text += ", color";
      for (const float share : {color.red, color.green, color.blue}) text += " " + rounded(100 * share);
    }
    if (blendMode == BlendMode::add) text += ", additive";
    if (blendMode == BlendMode::screen) text += ", brightening";
    if (blendMode == BlendMode::multiply) text += ", darkening";
    return text;
  }
};

// `ownColor` is the colour that the part has in addition to that of its containers.
Look lookOf(const runtime::DisplayObject& part, runtime::Color ownColor, const Game& game) {
  Look look{.color = ownColor};
  for (const runtime::DisplayObject* object = &part; object != &game; object = object->parent()) {
    look.opacity *= object->alpha;
    look.color = look.color * object->color;
    if (look.blendMode == BlendMode::inherit) look.blendMode = object->blendMode;
  }
  return look;
}

class Describer {
 public:
  Describer(const Game& game, runtime::Canvas& canvas)
      : game_(game), canvas_(canvas), names_(*game.assetManager, game.session) {}

  // Adds a line for each text and picture in the container, except for those of other entities.
  void AddPartsOf(const runtime::Container& container) {
    for (const auto& part : container.children()) {
      const bool isEntity = dynamic_cast<const Entity*>(part.get());
      if (isEntity || !isVisible(*part)) continue;
      const auto* innerContainer = dynamic_cast<const runtime::Container*>(part.get());
      const auto* text = dynamic_cast<const runtime::TextField*>(part.get());
      const auto* image = dynamic_cast<const runtime::Image*>(part.get());
      if (innerContainer) AddPartsOf(*innerContainer);
      if (text) AddText(*text);
      if (image) AddImage(*image);
    }
  }

  void AddParticlesOf(const ParticleEmitter& emitter) {
    const std::string name = "particle of " + std::string(emitter.preset->name);
    Look look = lookOf(emitter, /*ownColor=*/{}, game_);
    for (const runtime::Frame::Quad& quad : drawAlone(emitter, canvas_).quads()) {
      const auto [left, right] = std::ranges::minmax({quad[0].x, quad[1].x, quad[2].x, quad[3].x});
      const auto [top, bottom] = std::ranges::minmax({quad[0].y, quad[1].y, quad[2].y, quad[3].y});
      const runtime::Rectangle bounds{left, top, right - left, bottom - top};
      look.opacity = std::max({quad[0].red, quad[0].green, quad[0].blue});  // these are premultiplied
      lines.push_back(name + sizeOf(bounds) + placeOf(bounds) + look.toString());
    }
  }

  std::vector<std::string> lines;

 private:
  // Leaves out the text's size, because that depends on the fonts of the machine.
  void AddText(const runtime::TextField& text) {
    const Look look = lookOf(text, runtime::Color(text.style().color), game_);
    lines.push_back(names_.of(text) + placeOf(text.globalBounds()) + look.toString());
  }

  void AddImage(const runtime::Image& image) {
    const runtime::Rectangle bounds = image.globalBounds();
    const Look look = lookOf(image, runtime::Color(image.tint), game_);
    lines.push_back(names_.of(image) + sizeOf(bounds) + placeOf(bounds) + look.toString());
  }

  const Game& game_;
  runtime::Canvas& canvas_;
  const host::PartNames names_;
};

}  // namespace

std::vector<std::string> describe(const std::vector<Entity*>& effects, runtime::Canvas& canvas) {
  if (effects.empty()) return {};
  Describer describer(effects[0]->game, canvas);
  for (const Entity* effect : effects) {
    const bool isCard = dynamic_cast<const CardFigure*>(effect);
    if (isCard || !isVisible(*effect)) continue;
    const auto* emitter = dynamic_cast<const ParticleEmitter*>(effect);
    if (emitter) {
      describer.AddParticlesOf(*emitter);
    } else {
      describer.AddPartsOf(*effect);
    }
  }
  return describer.lines;
}

void addMissingPictures(const std::vector<std::string>& others, std::vector<std::string>& lines) {
  for (const std::string& other : others) {
    // The line up to its first digit, such as "<fireball" for "<fireball0010> 100 x 100 at 510, 210". This is
    // the same for all pictures of an animation.
    const std::string picture = other.substr(0, other.find_first_of("0123456789"));
    const auto showsPicture = [&](const std::string& line) { return line.starts_with(picture); };
    const bool isMissing = std::ranges::none_of(lines, showsPicture);
    if (isMissing) lines.push_back(other);
  }
}

std::vector<std::string> withoutRepetitions(const std::vector<std::string>& lines) {
  std::vector<std::string> differentLines;
  std::map<std::string, int> counts;
  for (const std::string& line : lines) {
    const int count = ++counts[line];
    if (count == 1) differentLines.push_back(line);
  }
  for (std::string& line : differentLines) {
    const int count = counts[line];
    if (count > 1) line += ", " + std::to_string(count) + " times";
  }
  return differentLines;
}
