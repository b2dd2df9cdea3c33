// A symmetric picture, such as a card's frame, of which the texture only shows the upper left quarter.
#pragma once

#include <vector>

#include "runtime/container.h"
#include "runtime/image.h"

namespace bridge {

// Shows the texture in all four quadrants around the centre, mirrored so that the copies meet at the centre
// lines.
class FourQuadrants : public runtime::Container {
 public:
  // `texture` is null if the picture is missing.
  explicit FourQuadrants(const runtime::TexturePtr& texture, runtime::Rgb tint = 0xFFFFFF);

  void setTexture(const runtime::TexturePtr& texture);  // has to be as large as the first one
  void setTint(runtime::Rgb tint);

 private:
  std::vector<runtime::Image*> quadrants_;
};

}  // namespace bridge
