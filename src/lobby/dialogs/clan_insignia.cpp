#include "lobby/dialogs/clan_insignia.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/image.h"

namespace lobby {

// The layers from bottom to top. Each uses six bits of the code, starting with the lowest.
static constexpr struct {
  const char* pictures;
  std::uint32_t number;
} parts[] = {{"asset_stripe_", ClanInsigniaGenerator::STRIPES_NUM},
             {"asset_shield_", ClanInsigniaGenerator::SHIELDS_NUM},
             {"asset_symbol_", ClanInsigniaGenerator::SYMBOLS_NUM}};

std::shared_ptr<runtime::Container> ClanInsigniaGenerator::CreateLogoUsingCode(Gui& gui, std::uint32_t code,
                                                                               double width, double height) {
  auto logo = std::make_shared<runtime::Container>();
  for (const auto& [pictures, number] : parts) {
    logo->make<runtime::Image>(gui.picture(pictures + core::Zeropad((code & 63) % number + 1, 2) + "_png"));
    code >>= 6;
  }
  logo->setWidth(width);
  logo->setHeight(height);
  return logo;
}

std::uint32_t ClanInsigniaGenerator::CreateLogoCode(std::uint32_t stripe, std::uint32_t shield,
                                                    std::uint32_t symbol) {
  return stripe % STRIPES_NUM | shield % SHIELDS_NUM << 6 | symbol % SYMBOLS_NUM << 12;
}

}  // namespace lobby
