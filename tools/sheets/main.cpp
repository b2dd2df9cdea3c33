// Writes contact sheets of the baked pictures: sheets MANIFEST ASSETS_FOLDER OUTPUT_FOLDER [BEGINNING]
// BEGINNING, such as "c_red_" or "setup_", limits them to pictures whose names start with it.

#include <algorithm>
#include <cstdio>
#include <map>
#include <pugixml.hpp>
#include <random>
#include <tuple>

#include "card_view.h"
#include "panel_view.h"
#include "sound_sheet.h"

namespace fs = std::filesystem;

namespace {

constexpr unsigned WALNUT = 0x2A1B14;

int rowsFor(int count, int perRow) { return (count + perRow - 1) / perRow; }

std::vector<std::string> namesWith(const std::string& prefix, const std::vector<Picture>& pictures) {
  std::vector<std::string> names;
  for (const Picture& picture : pictures)
    if (picture.name.starts_with(prefix)) names.push_back(picture.name);
  return names;
}

// Draws a cell of the board with a card. Enemies glow at both sides.
void drawUnitCell(Canvas& sheet, const std::string& card, double x, double y, Owner owner) {
  sheet.centred("cell_unit", x, y);
  drawCard(sheet, card, x, y, 1, owner);
  if (owner == Owner::player) return;
  sheet.centred("corner_compare_marker_1", x + 100, y, {.scale = 2, .alpha = 0.5});
  sheet.centred("corner_compare_marker_1", x - 100, y, {.scale = 2, .alpha = 0.5, .mirrored = true});
}

class Sheets {
 public:
  Sheets(const std::vector<Picture>& pictures, const fs::path& assets, const fs::path& output)
      : gallery_(pictures, assets), assets_(assets), output_(output) {
    fs::remove_all(output);
    fs::create_directories(output);
  }

  // Draws each card in four sizes: those of the description, the hand, the board and the log.
  void cards(const std::vector<Picture>& portraits) {
    constexpr int WIDTH = 580, HEIGHT = 385, PER_ROW = 3, PER_SHEET = 9;
    for (size_t first = 0; first < portraits.size(); first += PER_SHEET) {
      const int count = static_cast<int>(std::min<size_t>(PER_SHEET, portraits.size() - first));
      Canvas sheet(gallery_, PER_ROW * WIDTH, rowsFor(count, PER_ROW) * HEIGHT, WALNUT);
      for (int i = 0; i < count; ++i) {
        const std::string& id = portraits[first + i].name;
        const int x = i % PER_ROW * WIDTH, y = i / PER_ROW * HEIGHT;
        drawCard(sheet, id, x + 182, y + 182, 1);
        drawCard(sheet, id, x + 462, y + 95, 0.5);
        drawCard(sheet, id, x + 425, y + 250, 1 / 3.0, Owner::enemy);
        drawCard(sheet, id, x + 530, y + 250, 0.25);
        sheet.label(id, x + 370, y + 350);
      }
      save(sheet, "cards_" + std::to_string(first / PER_SHEET + 1));
    }
  }

  // Draws all cards at board size without their names, to check that each can be recognised.
  void overview(const std::vector<Picture>& portraits) {
    if (portraits.empty()) return;
    constexpr int SIZE = 124, PER_ROW = 16;
    const int count = static_cast<int>(portraits.size());
    Canvas sheet(gallery_, PER_ROW * SIZE, rowsFor(count, PER_ROW) * SIZE, WALNUT);
    for (int i = 0; i < count; ++i)
      drawCard(sheet, portraits[i].name, (i % PER_ROW + 0.5) * SIZE, (i / PER_ROW + 0.5) * SIZE, 1 / 3.0);
    save(sheet, "cards_all");
  }

  // Draws a full board on the game's smallest screen, with other cards for each setting.
  void board(const std::string& setting, const std::vector<Picture>& portraits) {
    constexpr int WIDTH = 1280, HEIGHT = 720;
    Canvas sheet(gallery_, WIDTH, HEIGHT, /*ground=*/0);
    constexpr double PICTURE_HEIGHT = 960, ENLARGEMENT = 1.25;  // larger than the screen, as in the battle
    sheet.centred("env_" + setting, WIDTH / 2, HEIGHT / 2, {.scale = ENLARGEMENT * HEIGHT / PICTURE_HEIGHT});
    constexpr double MAP_HEIGHT = 5 * 360;  // five rows of cells, which fill the screen
    sheet.enter(WIDTH / 2, HEIGHT / 2, /*scale=*/HEIGHT / MAP_HEIGHT);
    pugi::xml_document map;
    map.load_file((assets_ / "maps/l1_morv_5x5.xml").c_str());
    const std::vector<std::string> units = namesWith("c_", portraits), spells = namesWith("d_", portraits);
    size_t number = std::hash<std::string>()(setting) % 100;  // so that each setting shows other cards
    for (const pugi::xml_node cell : map.document_element().child("cells")) {
      ++number;
      const double x = cell.attribute("x").as_double(), y = cell.attribute("y").as_double();
      const bool isForSpells = cell.attribute("type").as_int() == 1;
      // Steps of 5 and 7 spread the choice over the whole list of cards.
      if (isForSpells) {
        sheet.centred("cell_spell", x, y);
        const bool hasSpell = number % 3 == 0;
        if (hasSpell) drawSpellInCell(sheet, spells[number * 5 % spells.size()], x, y);
      } else {
        const Owner owner = number % 2 == 1 ? Owner::enemy : Owner::player;
        drawUnitCell(sheet, units[number * 7 % units.size()], x, y, owner);
      }
    }
    sheet.leave();
    save(sheet, "board_" + setting);
  }

  // Draws panels of the interface, assembled from pictures as in the battle.
  void panels() {
    Canvas sheet(gallery_, 1800, 1000, 0x3F5A2C);
    drawMessage(sheet, "victory", 450, 240);
    drawMessage(sheet, "defeat", 1350, 240);
    drawDescription(sheet, "c_red_phoenix", 450, 730);
    drawStatus(sheet, 1350, 730);
    save(sheet, "panels");
  }

  // Draws a part of the world map with explored tiles of one land.
  void land(const std::string& name, const std::vector<Picture>& all) {
    const std::vector<std::string> tiles = namesWith(name + "_", all);
    if (tiles.empty()) return;
    constexpr double SCALE = 0.39, WIDTH = 279 * SCALE, HEIGHT = 228 * SCALE;
    Canvas sheet(gallery_, static_cast<int>(9 * WIDTH), static_cast<int>(6.5 * HEIGHT), 0x4A3A72);
    for (int row = 0; row < 6; ++row)
      for (const int column : {0, 2, 4, 6, 8, 1, 3, 5, 7}) {  // odd columns come last: they cover even ones
        const std::string& tile = tiles[(row * 9 + column) * 7 % tiles.size()];
        const double rowsFromTop = row + (column % 2 == 1 ? 0.5 : 0);  // odd columns are half a tile lower
        sheet.centred(tile, (column + 0.5) * WIDTH, (rowsFromTop + 0.5) * HEIGHT, {.scale = SCALE});
      }
    save(sheet, "land_" + name);
  }

  // Draws icons on wood: at 128 pixels, and as small as views show them.
  void icons(const std::vector<Picture>& icons) {
    constexpr int WIDTH = 224, HEIGHT = 156, PER_ROW = 8;
    const int rows = rowsFor(static_cast<int>(icons.size()), PER_ROW);
    Canvas sheet(gallery_, PER_ROW * WIDTH, rows * HEIGHT, 0x4A3224);
    for (size_t i = 0; i < icons.size(); ++i) {
      const double left = i % PER_ROW * WIDTH, top = static_cast<double>(i / PER_ROW * HEIGHT);
      for (const auto& [size, x, y] : {std::tuple{128.0, 72, 68}, {48.0, 170, 40}, {24.0, 170, 90}})
        sheet.centred(icons[i].name, left + x, top + y, {.scale = size / icons[i].width});
      sheet.label(icons[i].name, left + 8, top + 150);
    }
    save(sheet, "icons");
  }

  // Draws random clan insignia, made of their parts.
  void insignia() {
    constexpr int SIZE = 170, PER_ROW = 10, COUNT = 40;
    Canvas sheet(gallery_, PER_ROW * SIZE, COUNT / PER_ROW * SIZE, 0x4A3224);
    std::mt19937 random(COUNT);
    for (int i = 0; i < COUNT; ++i)
      for (const auto& [part, number] : {std::pair{"stripe", 8}, {"shield", 8}, {"symbol", 10}}) {
        char name[40];  // such as "asset_symbol_07_png"
        std::snprintf(name, sizeof name, "asset_%s_%02d_png", part, static_cast<int>(random() % number + 1));
        sheet.centred(name, (i % PER_ROW + 0.5) * SIZE, (i / PER_ROW + 0.5) * SIZE, {.scale = 0.5});
      }
    save(sheet, "insignia");
  }

  void sounds() {
    std::vector<fs::path> sounds, pieces;
    for (const auto& entry : fs::recursive_directory_iterator(assets_)) {
      if (entry.path().extension() == ".wav") sounds.push_back(entry);
      if (entry.path().extension() == ".mp3") pieces.push_back(entry);
    }
    std::ranges::sort(sounds);
    std::ranges::sort(pieces);
    const int rows = rowsFor(static_cast<int>(sounds.size()), soundsPerRow);
    Canvas all(gallery_, soundsPerRow * soundWidth, rows * soundHeight, WALNUT);
    drawSounds(all, sounds);
    save(all, "sounds");
    Canvas music(gallery_, soundsPerRow * soundWidth, static_cast<int>(pieces.size()) * pieceHeight, WALNUT);
    drawMusic(music, pieces);
    save(music, "music");
  }

  // Draws pictures side by side. Quarters are mirrored into whole pictures, and long clips begin a new row.
  void pictures(const std::string& name, const std::vector<Picture>& pictures, unsigned ground) {
    struct Place {
      const Picture* picture;
      double left, top, width, height, scale;
    };
    constexpr double SHEET_WIDTH = 1800, GAP = 16, LABEL_HEIGHT = 18, LETTER_WIDTH = 7.5;
    const double maxWidth = pictures.size() > 70 ? 200 : 800, maxFrameWidth = 180;  // on the sheet
    std::vector<Place> places;
    double x = GAP, y = GAP, rowHeight = 0;
    for (const Picture& picture : pictures) {
      const int parts = picture.quarter ? 2 : 1;  // in each direction
      const double fittingScale = maxWidth / (picture.width * parts);
      const double frameScale = picture.frames > 1 ? maxFrameWidth / picture.width : 1.0;
      const double scale = std::min({1.0, fittingScale, frameScale});
      const double width = picture.width * parts * scale, height = picture.height * parts * scale;
      const double labelWidth = picture.frame == 0 ? LETTER_WIDTH * picture.clip.size() : 0;
      const double widthWithLabel = std::max(width, labelWidth);
      const bool isLongClip = picture.frames > 4;  // shorter ones need no row of their own
      const bool startsClip = isLongClip && picture.frame == 0;
      if (x + widthWithLabel > SHEET_WIDTH || startsClip) {
        x = GAP;
        y += rowHeight + GAP + LABEL_HEIGHT;
        rowHeight = 0;
      }
      places.push_back({&picture, x, y, width, height, scale});
      x += widthWithLabel + GAP;
      rowHeight = std::max(rowHeight, height);
    }
    if (places.empty()) return;

    const double sheetHeight = y + rowHeight + GAP + LABEL_HEIGHT;
    Canvas sheet(gallery_, static_cast<int>(SHEET_WIDTH), static_cast<int>(sheetHeight), ground);
    for (const auto& [picture, left, top, width, height, scale] : places) {
      const Look look{.scale = scale, .added = picture->added};
      if (picture->quarter)
        sheet.wholeFromQuarter(picture->name, left + width / 2, top + height / 2, look);
      else
        sheet.centred(picture->name, left + width / 2, top + height / 2, look);
      if (picture->frame == 0) sheet.label(picture->clip, left, top + height + 14);
    }
    save(sheet, name);
  }

 private:
  void save(const Canvas& sheet, const std::string& name) {
    const fs::path file = output_ / (name + ".png");
    sheet.save(file);
    std::puts(file.c_str());
  }

  Gallery gallery_;
  const fs::path assets_, output_;
};

bool isPortrait(const Picture& picture) {
  return picture.folder == "cards" && (picture.name.starts_with("c_") || picture.name.starts_with("d_") ||
                                       picture.name.starts_with("w_") || picture.name.starts_with("sp_"));
}

// Returns the name of the sheet on which a picture is drawn.
std::string sheetOf(const Picture& picture) {
  if (isPortrait(picture)) return "cards";
  if (picture.folder == "ui" && picture.name.ends_with("_skill")) return "skills";
  // The two shapes of an avatar have the same source, but different folders.
  const fs::path folder = picture.folder.starts_with("..") ? picture.folder : picture.source;
  const std::string name = folder.filename().string();
  return name == "cards" ? "card_pictures" : name;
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
  for (Picture& picture : all)
    if (picture.folder.starts_with("..")) picture.name = picture.folder + "/" + picture.name;

  std::map<std::string, std::vector<Picture>> picturesBySheet;
  for (const Picture& picture : all) {
    const bool isCopyForWorldMap = picture.card;  // of a portrait that is already on the sheet "cards"
    if (isCopyForWorldMap || !picture.name.starts_with(beginning)) continue;
    picturesBySheet[sheetOf(picture)].push_back(picture);
  }

  Sheets sheets(all, arguments[2], arguments[3]);
  for (const auto& [name, pictures] : picturesBySheet) {
    if (name == "cards" || name == "insignia") continue;  // drawn below, assembled as in the game
    if (name == "icons")
      sheets.icons(pictures);
    else
      sheets.pictures(name, pictures, WALNUT);
  }
  for (const char* land : {"sand", "grass", "lava", "snow"}) sheets.land(land, all);
  const std::vector<Picture>& portraits = picturesBySheet["cards"];
  sheets.cards(portraits);
  sheets.overview(portraits);
  if (!beginning.empty()) return 0;  // the sheets below always show everything
  sheets.insignia();
  sheets.sounds();
  sheets.panels();
  for (const char* setting : {"fire", "water", "earth", "air"}) sheets.board(setting, portraits);
}
