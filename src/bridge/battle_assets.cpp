#include "bridge/battle_assets.h"

namespace bridge {

std::shared_ptr<runtime::Assets> makeAssets(runtime::Application& application, bool mipmaps) {
  return std::make_shared<runtime::Assets>(application, 1, mipmaps);
}

}  // namespace bridge
