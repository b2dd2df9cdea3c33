// Writes contact sheets of the baked pictures: sheets MANIFEST ASSETS_FOLDER OUTPUT_FOLDER [BEGINNING]
// BEGINNING, such as "c_red_" or "setup_", limits them to pictures whose names start with it.

#include <algorithm>
#include <cstdio>
#include <map>
#include <pugixml.hpp>
#include <random>

#include "card_view.h"
#include "panel_view.h"
#include "sound_sheet.h"

namespace fs = std::filesystem;

namespace {

constexpr unsigned WALNUT = 0x2A1B14;

// Returns how many rows are needed for so many pictures. The last one may be incomplete.
int rowsFor(int count, int perRow) { return (count + perRow - 1) / perRow; }

std::vector<std::string> namesWith(const std::string& prefix, const std::vector<Picture>& pictures) {
  std::vector<std::string> names;
  for (const Picture& picture : pictures) {
    if (picture.name.starts_with(prefix)) names.push_back(picture.name);
  }
  return names;
}

// Draws a cell of the board with a card. Enemies glow at both sides.
void drawUnitCell(Canvas& sheet, const std::string& card, double x, double y, Owner owner) {
  sheet.centred("cell_unit", x, y);
  drawCard(sheet, card, x, y, /*scale=*/1, owner);
  if (owner == Owner::player) return;
  const double toGlow = 100;
  sheet.centred("corner_compare_marker_1", x + toGlow, y, {.scale = 2, .alpha = 0.5});
  sheet.centred("corner_compare_marker_1", x - toGlow, y, {.scale = 2, .alpha = 0.5, .mirrored = true});
}

// Where pictures are drawn side by side on a sheet
struct Place {
  const Picture* picture;
  double left, top, width, height;  // on the sheet
  double scale;
};
struct Arrangement {
  std::vector<Place> places;
  double sheetHeight;
};

constexpr double GAP = 16;           // between pictures
constexpr double LABEL_HEIGHT = 18;  // of the names below them

// Returns the scale at which a picture is drawn. Large pictures are made smaller, but small ones aren't
// enlarged. `parts` is 2 if the picture is a quarter, which is mirrored into a picture of twice its width.
double scaleOf(const Picture& picture, int parts, double maxWidth) {
  constexpr double maxFrameWidth = 180;
  const double fittingScale = maxWidth / (picture.width * parts);
  const bool isFrame = picture.frames > 1;
  const double frameScale = isFrame ? maxFrameWidth / picture.width : 1.0;
  return std::min({1.0, fittingScale, frameScale});
}

// Arranges pictures in rows. Long clips begin a new row.
Arrangement arrangePictures(const std::vector<Picture>& pictures, double sheetWidth) {
  constexpr double LETTER_WIDTH = 7.5;
  const bool areMany = pictures.size() > 70;  // then they are drawn smaller
  const double maxWidth = areMany ? 200 : 800;
  std::vector<Place> places;
  double x = GAP;
  double y = GAP;
  double rowHeight = 0;
  for (const Picture& picture : pictures) {
    const int parts = picture.quarter ? 2 : 1;
    const double scale = scaleOf(picture, parts, maxWidth);
    const double width = picture.width * parts * scale;
    const double height = picture.height * parts * scale;
    const bool hasLabel = picture.frame == 0;  // a clip only has one below its first frame
    const double labelWidth = hasLabel ? LETTER_WIDTH * picture.clip.size() : 0;
    const double widthWithLabel = std::max(width, labelWidth);

    const bool isLongClip = picture.frames > 4;  // shorter ones need no row of their own
    const bool startsLongClip = isLongClip && picture.frame == 0;
    const bool isRowFull = x + widthWithLabel > sheetWidth;
    if (isRowFull || startsLongClip) {
      x = GAP;
      y += rowHeight + GAP + LABEL_HEIGHT;
      rowHeight = 0;
    }
    places.push_back({&picture, x, y, width, height, scale});
    x += widthWithLabel + GAP;
    rowHeight = std::max(rowHeight, height);
  }
  return {places, y + rowHeight + GAP + LABEL_HEIGHT};
}

// Draws the sheets, and saves them in the output folder, which is emptied first.
class Sheets {
 public:
  Sheets(const std::vector<Picture>& pictures, const fs::path& assets, const fs::path& output)
      : gallery_(pictures, assets), assets_(assets), output_(output) {
    fs::remove_all(output);
    fs::create_directories(output);
  }

  // Draws each card in four sizes: those of the description, the hand, the board and the log.
  void cards(const std::vector<Picture>& portraits) {
    constexpr int WIDTH = 580;  // of the place for each card
    constexpr int HEIGHT = 385;
    constexpr int PER_ROW = 3;
    constexpr int PER_SHEET = 9;
    for (size_t first = 0; first < portraits.size(); first += PER_SHEET) {
      const int count = static_cast<int>(std::min<size_t>(PER_SHEET, portraits.size() - first));
      Canvas sheet(gallery_, PER_ROW * WIDTH, rowsFor(count, PER_ROW) * HEIGHT, WALNUT);
      for (int i = 0; i < count; ++i) {
        const std::string& id = portraits[first + i].name;
        const int column = i % PER_ROW;
        const int row = i / PER_ROW;
        const int x = column * WIDTH;
        const int y = row * HEIGHT;
        drawCard(sheet, id, x + 182, y + 182, /*scale=*/1);                      // as in its description
        drawCard(sheet, id, x + 462, y + 95, /*scale=*/0.5);                     // in the hand
        drawCard(sheet, id, x + 425, y + 250, /*scale=*/1 / 3.0, Owner::enemy);  // on the board
        drawCard(sheet, id, x + 530, y + 250, /*scale=*/0.25);                   // in the log
        sheet.label(id, x + 370, y + 350);
      }
      const size_t number = first / PER_SHEET + 1;
      save(sheet, "cards_" + std::to_string(number));
    }
  }

  // Draws all cards at board size without their names, to check that each can be recognised.
  void overview(const std::vector<Picture>& portraits) {
    if (portraits.empty()) return;
    constexpr int SIZE = 124;  // of the place for each card
    constexpr int PER_ROW = 16;
    const int count = static_cast<int>(portraits.size());
    Canvas sheet(gallery_, PER_ROW * SIZE, rowsFor(count, PER_ROW) * SIZE, WALNUT);
    for (int i = 0; i < count; ++i) {
      const int column = i % PER_ROW;
      const int row = i / PER_ROW;
      drawCard(sheet, portraits[i].name, (column + 0.5) * SIZE, (row + 0.5) * SIZE, /*scale=*/1 / 3.0);
    }
    save(sheet, "cards_all");
  }

  // Draws a full board on the game's smallest screen, with other cards for each setting.
  void board(const std::string& setting, const std::vector<Picture>& portraits) {
    constexpr int WIDTH = 1280;
    constexpr int HEIGHT = 720;
    Canvas sheet(gallery_, WIDTH, HEIGHT, /*ground=*/0);
    constexpr double PICTURE_HEIGHT = 960;
    constexpr double ENLARGEMENT = 1.25;  // larger than the screen, as in the battle
    sheet.centred("env_" + setting, WIDTH / 2, HEIGHT / 2, {.scale = ENLARGEMENT * HEIGHT / PICTURE_HEIGHT});
    constexpr double MAP_HEIGHT = 5 * 360;  // five rows of cells, which fill the screen
    sheet.enter(WIDTH / 2, HEIGHT / 2, /*scale=*/HEIGHT / MAP_HEIGHT);
    const size_t seed = std::hash<std::string>()(setting) % 100;  // so that each setting shows other cards
    drawCells(sheet, portraits, seed);
    sheet.leave();
    save(sheet, "board_" + setting);
  }

  // Draws panels of the interface, assembled from pictures as in the battle.
  void panels() {
    Canvas sheet(gallery_, /*width=*/1800, /*height=*/1000, /*ground=*/0x3F5A2C);
    drawMessage(sheet, "victory", 450, 240);
    drawMessage(sheet, "defeat", 1350, 240);
    drawDescription(sheet, "c_red_phoenix", 450, 730);
    drawStatus(sheet, 1350, 730);
    save(sheet, "panels");
  }

  // Draws a part of the world map with explored tiles of one land, such as "grass".
  void land(const std::string& name, const std::vector<Picture>& all) {
    const std::vector<std::string> tiles = namesWith(name + "_", all);
    if (tiles.empty()) return;
    constexpr double SCALE = 0.39;
    constexpr double WIDTH = 279 * SCALE;  // from one column to the next
    constexpr double HEIGHT = 228 * SCALE;
    constexpr int ROWS = 6;
    constexpr int COLUMNS = 9;
    const double sheetHeight = (ROWS + 0.5) * HEIGHT;
    Canvas sheet(gallery_, static_cast<int>(COLUMNS * WIDTH), static_cast<int>(sheetHeight), 0x4A3A72);
    for (int row = 0; row < ROWS; ++row) {
      for (const int column : {0, 2, 4, 6, 8, 1, 3, 5, 7}) {  // odd columns come last: they cover even ones
        const int number = row * COLUMNS + column;
        const std::string& tile = tiles[number * 7 % tiles.size()];  // so that neighbours look different
        const bool isOddColumn = column % 2 == 1;
        const double rowsFromTop = isOddColumn ? row + 0.5 : row;  // odd columns are half a tile lower
        sheet.centred(tile, (column + 0.5) * WIDTH, (rowsFromTop + 0.5) * HEIGHT, {.scale = SCALE});
      }
    }
    save(sheet, "land_" + name);
  }

  // Draws icons on wood: at 128 pixels, and as small as views show them.
  void icons(const std::vector<Picture>& icons) {
    constexpr int WIDTH = 224;  // of the place for each icon
    constexpr int HEIGHT = 156;
    constexpr int PER_ROW = 8;
    const int count = static_cast<int>(icons.size());
    Canvas sheet(gallery_, PER_ROW * WIDTH, rowsFor(count, PER_ROW) * HEIGHT, 0x4A3224);
    for (int i = 0; i < count; ++i) {
      const Picture& icon = icons[i];
      const double left = i % PER_ROW * WIDTH;
      const double top = i / PER_ROW * HEIGHT;
      const auto drawIcon = [&](double size, double x, double y) {
        sheet.centred(icon.name, left + x, top + y, {.scale = size / icon.width});
      };
      drawIcon(/*size=*/128, 72, 68);
      drawIcon(/*size=*/48, 170, 40);
      drawIcon(/*size=*/24, 170, 90);
      sheet.label(icon.name, left + 8, top + 150);
    }
    save(sheet, "icons");
  }

  // Draws random clan insignia, made of their parts.
  void insignia() {
    constexpr int SIZE = 170;  // of the place for each of them
    constexpr int PER_ROW = 10;
    constexpr int COUNT = 40;
    Canvas sheet(gallery_, PER_ROW * SIZE, COUNT / PER_ROW * SIZE, 0x4A3224);
    std::mt19937 random(/*seed=*/COUNT);
    for (int i = 0; i < COUNT; ++i) {
      const double x = (i % PER_ROW + 0.5) * SIZE;
      const double y = (i / PER_ROW + 0.5) * SIZE;
      const auto drawPart = [&](const char* part, int numPictures) {
        const int number = static_cast<int>(random() % numPictures + 1);
        char name[40];  // such as "asset_symbol_07_png"
        std::snprintf(name, sizeof name, "asset_%s_%02d_png", part, number);
        sheet.centred(name, x, y, {.scale = 0.5});
      };
      drawPart("stripe", 8);
      drawPart("shield", 8);
      drawPart("symbol", 10);
    }
    save(sheet, "insignia");
  }

  // Draws all sounds on one sheet, and the music on another one.
  void sounds() {
    std::vector<fs::path> sounds, pieces;
    for (const auto& entry : fs::recursive_directory_iterator(assets_)) {
      const fs::path extension = entry.path().extension();
      if (extension == ".wav") sounds.push_back(entry);
      if (extension == ".mp3") pieces.push_back(entry);
    }
    std::ranges::sort(sounds);
    std::ranges::sort(pieces);

    constexpr int width = soundsPerRow * soundWidth;
    const int rows = rowsFor(static_cast<int>(sounds.size()), soundsPerRow);
    Canvas soundSheet(gallery_, width, rows * soundHeight, WALNUT);
    drawSounds(soundSheet, sounds);
    save(soundSheet, "sounds");

    const int musicHeight = static_cast<int>(pieces.size()) * pieceHeight;
    Canvas musicSheet(gallery_, width, musicHeight, WALNUT);
    drawMusic(musicSheet, pieces);
    save(musicSheet, "music");
  }

  // Draws pictures side by side. Quarters are mirrored into whole pictures, and long clips begin a new row.
  void pictures(const std::string& name, const std::vector<Picture>& pictures, unsigned ground) {
    if (pictures.empty()) return;
    constexpr int SHEET_WIDTH = 1800;
    const Arrangement arrangement = arrangePictures(pictures, SHEET_WIDTH);
    Canvas sheet(gallery_, SHEET_WIDTH, static_cast<int>(arrangement.sheetHeight), ground);
    for (const Place& place : arrangement.places) {
      const Picture& picture = *place.picture;
      const Look look{.scale = place.scale, .added = picture.added};
      const double x = place.left + place.width / 2;
      const double y = place.top + place.height / 2;
      if (picture.quarter) {
        sheet.wholeFromQuarter(picture.name, x, y, look);
      } else {
        sheet.centred(picture.name, x, y, look);
      }
      const bool hasLabel = picture.frame == 0;
      if (hasLabel) sheet.label(picture.clip, place.left, place.top + place.height + 14);
    }
    save(sheet, name);
  }

 private:
  // Fills the cells of a map with cards, which `seed` chooses.
  void drawCells(Canvas& sheet, const std::vector<Picture>& portraits, size_t seed) {
    pugi::xml_document map;
    map.load_file((assets_ / "maps/l1_morv_5x5.xml").c_str());
    const std::vector<std::string> units = namesWith("c_", portraits);
    const std::vector<std::string> spells = namesWith("d_", portraits);
    size_t number = seed;
    for (const pugi::xml_node cell : map.document_element().child("cells")) {
      ++number;
      const double x = cell.attribute("x").as_double();
      const double y = cell.attribute("y").as_double();
      const bool isForSpells = cell.attribute("type").as_int() == 1;
      // Steps of 5 and 7 spread the choice over the whole list of cards.
      if (isForSpells) {
        sheet.centred("cell_spell", x, y);
        const bool hasSpell = number % 3 == 0;
        if (!hasSpell) continue;
        const std::string& spell = spells[number * 5 % spells.size()];
        drawSpellInCell(sheet, spell, x, y);
      } else {
        const std::string& unit = units[number * 7 % units.size()];
        const Owner owner = number % 2 == 1 ? Owner::enemy : Owner::player;
        drawUnitCell(sheet, unit, x, y, owner);
      }
    }
  }

  void save(const Canvas& sheet, const std::string& name) {
    const fs::path file = output_ / (name + ".png");
    sheet.save(file);
    std::puts(file.c_str());
  }

  Gallery gallery_;
  const fs::path assets_;
  const fs::path output_;
};

// Whether a picture is the portrait of a card: a unit, a spell, a weapon or a golden card.
bool isPortrait(const Picture& picture) {
  if (picture.folder != "cards") return false;
  for (const char* prefix : {"c_", "d_", "w_", "sp_"}) {
    if (picture.name.starts_with(prefix)) return true;
  }
  return false;
}

// Returns the name of the sheet on which a picture is drawn.
std::string sheetOf(const Picture& picture) {
  if (isPortrait(picture)) return "cards";
  const bool isSkill = picture.folder == "ui" && picture.name.ends_with("_skill");
  if (isSkill) return "skills";

  // The two shapes of an avatar have the same source, but different folders, such as "../square_avatars".
  const bool isAvatar = picture.folder.starts_with("..");
  const fs::path folder = isAvatar ? picture.folder : picture.source;
  const std::string name = folder.filename().string();
  if (name == "cards") return "card_pictures";  // since "cards" is the sheet of the portraits
  return name;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 4) {
    std::fputs("usage: sheets MANIFEST ASSETS_FOLDER OUTPUT_FOLDER [BEGINNING]\n", stderr);
    return 2;
  }
  const std::string beginning = count > 4 ? arguments[4] : "";  // such as "c_red_": shows only such pictures
  std::vector<Picture> all = readManifest(arguments[1]);
  // The folder distinguishes pictures with the same name, such as the two shapes of an avatar.
  for (Picture& picture : all) {
    if (picture.folder.starts_with("..")) picture.name = picture.folder + "/" + picture.name;
  }

  std::map<std::string, std::vector<Picture>> picturesBySheet;
  for (const Picture& picture : all) {
    const bool isCopyForWorldMap = picture.card;  // of a portrait that is already on the sheet "cards"
    const bool isWanted = picture.name.starts_with(beginning);
    if (isCopyForWorldMap || !isWanted) continue;
    const std::string sheet = sheetOf(picture);
    picturesBySheet[sheet].push_back(picture);
  }

  Sheets sheets(all, /*assets=*/arguments[2], /*output=*/arguments[3]);
  for (const auto& [name, pictures] : picturesBySheet) {
    if (name == "cards" || name == "insignia") continue;  // drawn below, assembled as in the game
    if (name == "icons") {
      sheets.icons(pictures);
    } else {
      sheets.pictures(name, pictures, WALNUT);
    }
  }
  for (const char* land : {"sand", "grass", "lava", "snow"}) sheets.land(land, all);
  const std::vector<Picture>& portraits = picturesBySheet["cards"];
  sheets.cards(portraits);
  sheets.overview(portraits);

  const bool showsEverything = beginning.empty();
  if (!showsEverything) return 0;
  sheets.insignia();
  sheets.sounds();
  sheets.panels();
  for (const char* setting : {"fire", "water", "earth", "air"}) sheets.board(setting, portraits);
}
