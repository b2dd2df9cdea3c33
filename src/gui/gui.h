// What all views of one lobby share.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "gui/layouts.h"
#include "runtime/application.h"

namespace gui {

class Gui {
 public:
  enum Language { russian, english };

  Gui(runtime::Application& application, Language language);

  runtime::Application& application;
  const Language language;  // never changes
  const bool mobile;        // buttons react when they are pressed, not when the pointer lies over them

  // Looks, from assets/gui/ and assets/layouts/
  runtime::TexturePtr picture(const std::string& name);                  // none for an unknown name
  std::vector<runtime::TexturePtr> pictures(const std::string& prefix);  // of a clip, in name order
  runtime::FontPtr font;
  Layouts layouts;

 private:
  std::map<std::string, runtime::TexturePtr> pictures_;
};

}  // namespace gui
