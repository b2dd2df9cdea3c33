#include "bridge/battle_assets.h"

namespace bridge {

std::shared_ptr<runtime::Assets> makeAssets(runtime::Application& application, bool mipmaps) {
  const auto assets = std::make_shared<runtime::Assets>(application, /*scale=*/1, mipmaps);
  assets->decodesAtFirstUse = true;  // many pictures are never shown
  return assets;
}

}  // namespace bridge
