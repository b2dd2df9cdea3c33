/*
 * Builds a table from the addresses of pictures to their names once, and then describes each
 * object by its text or by looking up its picture there.
 */
#include "host/part_names.h"

#include <algorithm>

#include "runtime/image.h"
#include "runtime/text_field.h"

namespace host {

PartNames::PartNames(const runtime::Assets& assets, const bridge::Session& session) {
  for (const std::string& name : assets.textureNames(/*prefix=*/"")) {
    const runtime::TexturePtr texture = assets.texture(name);
    // Textures that share one picture share one entry, so the last name wins.
    pictureNames_[texture->picture().get()] = name;
  }
  for (const auto* pictures : {&session.cardImages, &session.gameplayImages}) {
    // The session's names come second and replace a texture's name for the same picture.
    for (const auto& [name, picture] : *pictures) pictureNames_[picture.get()] = name;
  }
}

std::string PartNames::of(const runtime::DisplayObject& object) const {
  const auto* field = dynamic_cast<const runtime::TextField*>(&object);
  if (field) {
    std::string text = field->text();
    std::ranges::replace(text, '\n', ' ');
    return '"' + text + '"';
  }

  const auto* image = dynamic_cast<const runtime::Image*>(&object);
  if (!image || !image->texture) return "";
  // Compares addresses, not pixels, so even an exact copy of a known picture is "<?>".
  const auto name = pictureNames_.find(image->texture->picture().get());
  const bool isKnown = name != pictureNames_.end();
  return "<" + (isKnown ? name->second : "?") + ">";
}

}  // namespace host
