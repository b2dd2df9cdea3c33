// A clan's logo: a stripe, a shield on it, and a symbol on that. A single number encodes all three.
#pragma once

#include <cstdint>
#include <memory>

#include "lobby/dialogs/view.h"

namespace lobby {

struct ClanInsigniaGenerator {
  static constexpr std::uint32_t STRIPES_NUM = 8, SHIELDS_NUM = 8, SYMBOLS_NUM = 10;

  // Every number is a valid code.
  static std::shared_ptr<runtime::Container> CreateLogoUsingCode(Gui& gui, std::uint32_t code, double width,
                                                                 double height);
  static std::uint32_t CreateLogoCode(std::uint32_t stripe, std::uint32_t shield, std::uint32_t symbol);
};

}  // namespace lobby
