// Names the texts and pictures of a battle, for tools that describe in words what it shows.
#pragma once

#include <map>
#include <string>

#include "bridge/session.h"
#include "runtime/assets.h"
#include "runtime/display_object.h"

namespace host {

class PartNames {
 public:
  // Knows the names of the battle's own pictures, and of those that the session contains.
  PartNames(const runtime::Assets& assets, const bridge::Session& session);

  // Returns a text in quotation marks, or the name of a picture, such as "<btn_pass>". Pictures that were
  // drawn by code are "<?>". Returns "" for all other objects.
  std::string of(const runtime::DisplayObject& object) const;

 private:
  std::map<const runtime::Picture*, std::string> pictureNames_;
};

}  // namespace host
