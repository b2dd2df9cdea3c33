// Finds what players see in a part of the display tree. Invisible objects don't count.
#pragma once

#include <stdexcept>
#include <string>

#include "runtime/container.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

inline bool isVisible(const runtime::DisplayObject& object) { return object.visible && object.alpha > 0; }

// Returns all texts, each with a line break at its end.
inline std::string textsIn(const runtime::Container& group) {
  std::string texts;
  for (const auto& part : group.children()) {
    if (!isVisible(*part)) continue;
    if (const auto* field = dynamic_cast<runtime::TextField*>(part.get())) texts += field->text() + "\n";
    if (const auto* inner = dynamic_cast<runtime::Container*>(part.get())) texts += textsIn(*inner);
  }
  return texts;
}

// Returns the first image with this picture, or null.
inline const runtime::Image* findImage(const runtime::TexturePtr& picture, const runtime::Container& group) {
  if (!picture) throw std::invalid_argument("there is no such picture");
  for (const auto& part : group.children()) {
    if (!isVisible(*part)) continue;
    const auto* image = dynamic_cast<const runtime::Image*>(part.get());
    if (image && image->texture == picture) return image;
    const auto* inner = dynamic_cast<const runtime::Container*>(part.get());
    const runtime::Image* innerImage = inner ? findImage(picture, *inner) : nullptr;
    if (innerImage) return innerImage;
  }
  return nullptr;
}
