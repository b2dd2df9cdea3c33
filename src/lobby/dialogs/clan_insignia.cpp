#include "lobby/dialogs/clan_insignia.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/image.h"

namespace lobby {

// The layers from bottom to top. Each uses six bits of the code, starting with the lowest.
static constexpr unsigned bitsOfPart = 6;
static constexpr struct {
  const char* name_prefix;
  std::uint32_t num_pictures;
} parts[] = {{"asset_stripe_", ClanInsigniaGenerator::STRIPES_NUM},
             {"asset_shield_", ClanInsigniaGenerator::SHIELDS_NUM},
             {"asset_symbol_", ClanInsigniaGenerator::SYMBOLS_NUM}};

std::shared_ptr<runtime::Container> ClanInsigniaGenerator::CreateLogoUsingCode(Gui& gui, std::uint32_t code,
                                                                               double width, double height) {
  auto logo = std::make_shared<runtime::Container>();
  for (const auto& [name_prefix, num_pictures] : parts) {
    const std::uint32_t part_code = code & ((1 << bitsOfPart) - 1);
    const std::uint32_t picture_number = part_code % num_pictures + 1;
    logo->make<runtime::Image>(gui.picture(name_prefix + core::Zeropad(picture_number, 2) + "_png"));
    code >>= bitsOfPart;
  }
  logo->setWidth(width);
  logo->setHeight(height);
  return logo;
}

std::uint32_t ClanInsigniaGenerator::CreateLogoCode(std::uint32_t stripe, std::uint32_t shield,
                                                    std::uint32_t symbol) {
  return (stripe % STRIPES_NUM) | ((shield % SHIELDS_NUM) << bitsOfPart) |
         ((symbol % SYMBOLS_NUM) << (2 * bitsOfPart));
}

}  // namespace lobby
