#include "lobby/dialogs/clan_insignia.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "runtime/image.h"

namespace lobby {

// The code contains a number for each part, with this number of bits. The stripe has the lowest bits.
static constexpr unsigned bits_of_part = 6;

struct InsigniaPart {
  const char* name_prefix;  // its pictures are such as "asset_stripe_01_png"
  std::uint32_t num_pictures;
};
static constexpr InsigniaPart insignia_parts[] = {{"asset_stripe_", ClanInsigniaGenerator::STRIPES_NUM},
                                                  {"asset_shield_", ClanInsigniaGenerator::SHIELDS_NUM},
                                                  {"asset_symbol_", ClanInsigniaGenerator::SYMBOLS_NUM}};

std::shared_ptr<runtime::Container> ClanInsigniaGenerator::CreateLogoUsingCode(Gui& gui, std::uint32_t code,
                                                                               double width, double height) {
  auto logo = std::make_shared<runtime::Container>();
  for (const InsigniaPart& part : insignia_parts) {  // from bottom to top
    constexpr std::uint32_t lowest_bits = (1 << bits_of_part) - 1;
    const std::uint32_t part_code = code & lowest_bits;
    code >>= bits_of_part;  // the next part's bits are the lowest now

    const std::uint32_t picture_number = part_code % part.num_pictures + 1;  // pictures are numbered from 1
    const std::string name = part.name_prefix + core::Zeropad(picture_number, 2) + "_png";
    logo->make<runtime::Image>(gui.picture(name));
  }
  logo->setWidth(width);
  logo->setHeight(height);
  return logo;
}

std::uint32_t ClanInsigniaGenerator::CreateLogoCode(std::uint32_t stripe, std::uint32_t shield,
                                                    std::uint32_t symbol) {
  const std::uint32_t stripe_bits = stripe % STRIPES_NUM;
  const std::uint32_t shield_bits = (shield % SHIELDS_NUM) << bits_of_part;
  const std::uint32_t symbol_bits = (symbol % SYMBOLS_NUM) << (2 * bits_of_part);
  return stripe_bits | shield_bits | symbol_bits;
}

}  // namespace lobby
