/*
 * Holds the table of bosses and converts the cell words of a map to text and back. Packing writes
 * the words as bytes, compresses them and encodes the result as Base64. Unpacking undoes these
 * steps in reverse order and checks the size before it rebuilds the words.
 */
#include "core/cell.h"

#include <stdexcept>

#include "runtime/bytes.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"

namespace core {

// Packed cells refer to a boss by its position here, so reordering the entries would change the
// bosses of stored maps. The index has 5 bits, which 32 entries use up exactly. For example, an
// encounter value of 22 is binary 10110: the lowest two bits give reward 2, the rest give index 5,
// the mekka.
const std::array<Cell::Boss, 32> Cell::bosses{{
    // picture and name of each boss
    {"c_red_monk.png", {"Хасинка", "Hasinka"}},
    {"c_green_druid.png", {"Такеда", "Takeda"}},
    {"c_green_elf.png", {"Азуми", "Azumi"}},
    {"c_blue_titan.png", {"Ичиго", "Ichigo"}},
    {"c_yellow_cultist.png", {"Нанака", "Nanaka"}},
    {"c_red_mekka.png", {"Норито", "Norito"}},
    {"c_green_centaur.png", {"Ландариель", "Landariel"}},
    {"c_yellow_assassin.png", {"Фуирадан", "Fuiradan"}},
    {"c_red_pirate.png", {"Сильвана", "Sylvana"}},
    {"c_red_knight.png", {"Морохир", "Morohir"}},
    {"c_green_minotaur.png", {"Анорсель", "Anorshel"}},
    {"c_blue_naga.png", {"Белегор", "Belehgor"}},
    {"c_blue_sprite.png", {"Зек Рутур", "Zek Rutur"}},
    {"c_yellow_revenant.png", {"Аль Хазид", "Al Hazid"}},
    {"c_blue_oracle.png", {"Аб Анари", "Ab Anari"}},
    {"c_blue_jeenie.png", {"Ибн Фарини", "Ibn Farini"}},
    {"c_yellow_vampire.png", {"Шак Амун", "Shak Amun"}},
    {"c_red_alchemist.png", {"Ибн Латар", "Ibn Latar"}},
    {"c_red_duelist.png", {"Бриана", "Brianna"}},
    {"c_green_driad.png", {"Гертруда", "Gertruda"}},
    {"c_yellow_banshee.png", {"Роланд", "Roland"}},
    {"c_red_inquisitor.png", {"Элеонора", "Eleonore"}},
    {"c_yellow_mummy.png", {"Ламберт", "Lambert"}},
    {"c_red_dwarf.png", {"Мяндаш", "Myandash"}},
    {"c_blue_valkyrie.png", {"Зартокс", "Zartox"}},
    {"c_red_musketer.png", {"Багамут", "Bahamut"}},
    {"c_yellow_ogre.png", {"Вигты", "Vihgt"}},
    {"c_green_golem.png", {"Вуивр", "Bywr"}},
    {"c_blue_fairy.png", {"Мерроу", "Merrow"}},
    {"c_yellow_imp.png", {"Эршу", "Ershou"}},
    {"c_blue_mage.png", {"Шишига", "Shishiga"}},
    {"c_green_fawn.png", {"Харадр", "Haradar"}},
}};

// Each word is complete in itself, 20 bits of cell above 12 bits of coordinates, so the words can
// come in any order and cells may be left out.
std::string CellWord::pack(std::span<const std::uint32_t> words) {
  std::string bytes;
  for (const std::uint32_t word : words) runtime::put(bytes, word);  // appends the four bytes of the number

  // Normal compression would take eight times as long if a map has regular patterns.
  const std::string compressed = runtime::deflateQuickly(bytes);
  return runtime::toBase64(compressed);
}

std::vector<std::uint32_t> CellWord::unpack(std::string_view text) {
  const std::string compressed = runtime::fromBase64(text);
  // A short text can inflate to a huge size, so the limit bounds the memory used. A full map of 64
  // x 64 cells takes 4096 * 4 = 16384 bytes.
  constexpr std::size_t mostBytes = 4 << 20;                          // far more than any map needs
  const std::string bytes = runtime::inflate(compressed, mostBytes);  // throws if there are more

  constexpr std::size_t wordSize = sizeof(std::uint32_t);
  // 10 bytes would leave a remainder of 2. Without this check the division below would silently
  // drop them.
  const bool endsWithinCell = bytes.size() % wordSize != 0;
  if (endsWithinCell) throw std::runtime_error("a stored world map ends within a cell");

  const std::size_t numCells = bytes.size() / wordSize;
  std::vector<std::uint32_t> words(numCells);
  runtime::ByteReader reader(bytes);
  for (std::uint32_t& word : words) word = reader.read<std::uint32_t>();
  return words;
}

}  // namespace core
