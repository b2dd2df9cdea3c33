#include "panel_view.h"

#include <numbers>

#include "card_view.h"

namespace {

constexpr double HALF_TURN = std::numbers::pi;

// Draws a "green" or "red" button with a text. `size` is that of the font at scale 1.
void drawButton(Canvas& canvas, const std::string& colour, const std::string& text, double x, double y,
                double scale, double size) {
  const std::string picture = "button_small_decorated_" + colour + "1";
  canvas.centred(picture, x, y, {.scale = scale});
  canvas.text(text, x, y, size * scale);
}

}  // namespace

void drawMessage(Canvas& canvas, const std::string& result, double x, double y) {
  const bool isVictory = result == "victory";
  canvas.enter(x, y, /*scale=*/1);
  canvas.stretched("pixel_black_alpha", -450, -240, 900, 480);  // darkens what is behind the box
  canvas.stretched("pixel_black_alpha", -400, -125, 800, 250);  // the box
  canvas.centred("msgbox_decor_bottom1", 0, -125);
  canvas.centred("msgbox_decor_bottom1", 0, 125, {.turn = HALF_TURN, .mirrored = true});

  // Victories and defeats have different ornaments, and sample texts in different languages.
  if (isVictory) {
    canvas.centred("victory_header", -130, -185);
    canvas.centred("victory_header", 130, -185, {.mirrored = true});
    canvas.text("ПОБЕДА!", 0, -185, /*size=*/40);
    canvas.text("ВЫ ПОЛУЧАЕТЕ 25 МОНЕТ", 0, 0, /*size=*/25);
  } else {
    canvas.centred("defeat_header", 0, -185);
    canvas.centred("img_defeat_sculls", -265, -185, {.scale = 0.75});
    canvas.centred("img_defeat_sculls", 265, -185, {.scale = 0.75, .mirrored = true});
    canvas.text("DEFEAT!", 0, -185, /*size=*/40);
    canvas.text("YOUR ENEMY HAS 2 HEALTH LEFT", 0, 0, /*size=*/25);
  }
  drawButton(canvas, "green", "ДА", -130, 190, /*scale=*/0.5, /*size=*/70);
  drawButton(canvas, "red", "НЕТ", 130, 190, /*scale=*/0.5, /*size=*/70);
  canvas.leave();
}

void drawDescription(Canvas& canvas, const std::string& id, double x, double y) {
  canvas.enter(x, y, /*scale=*/1);
  canvas.centred("msbox_back_800x420", 0, 0);
  // The picture fits the upper left corner. The others are mirrored, turned by 180 degrees, or both.
  canvas.centred("msgbox_decor_corner1", -355, -165);
  canvas.centred("msgbox_decor_corner1", -355, 165, {.turn = HALF_TURN, .mirrored = true});
  canvas.centred("msgbox_decor_corner1", 355, -165, {.mirrored = true});
  canvas.centred("msgbox_decor_corner1", 355, 165, {.turn = HALF_TURN});

  canvas.centred("msgbox_header_pad3", 0, -210);
  canvas.text("PHOENIX", 0, -210, /*size=*/40);
  drawCard(canvas, id, -205, 0, /*scale=*/1);
  canvas.text("IT BURNS ITS NEST", 180, -90, /*size=*/25);
  canvas.text("EVERY EVENING AND", 180, -60, /*size=*/25);
  canvas.text("FORGETS WHERE IT WAS.", 180, -30, /*size=*/25);
  canvas.centred(id + "_skill", 60, 90, {.scale = 0.7});
  canvas.text("RISES ONCE FROM ITS ASHES.", 245, 90, /*size=*/20, elementColour(id));
  drawButton(canvas, "red", "ЗАКРЫТЬ", 0, 210, /*scale=*/0.7, /*size=*/50);
  canvas.leave();
}

// Draws a player's health and name, with sample values.
static void drawPlayer(Canvas& canvas, bool isRight) {
  constexpr int maxHealth = 10;
  constexpr int health = 7;
  const int sign = isRight ? 1 : -1;
  const std::string healthPicture = isRight ? "hud_elements_health_1" : "hud_elements_health_0";
  const double healthX = 380 * sign;
  canvas.centred("hud_element_health_field", healthX, 0, {.mirrored = isRight});
  for (int i = 0; i < maxHealth; ++i) {  // from the bottom to the top
    const double healthY = 76 - 16 * i;
    canvas.centred("hud_elements_health_frame", healthX, healthY);
    if (i < health) canvas.centred(healthPicture, healthX, healthY);
  }

  const double nameX = 220 * sign;
  canvas.centred("hud_element_name_field", nameX, -150, {.mirrored = isRight});
  canvas.text(isRight ? "ДРУИД" : "MORGAN", nameX, -150, /*size=*/20);
}

void drawStatus(Canvas& canvas, double x, double y) {
  canvas.enter(x, y, /*scale=*/1);
  canvas.centred("turnTextPlask", 0, -210);
  canvas.text("ВАШ ХОД", 0, -210, /*size=*/30);
  drawPlayer(canvas, /*isRight=*/false);
  drawPlayer(canvas, /*isRight=*/true);

  // The time that is left, and below it the turn's phase, the second of three
  canvas.centred("timer_field", 0, -130);
  canvas.centred("timer_circle", -35, -130);
  canvas.text("25", 20, -130, /*size=*/25);
  canvas.centred("turnBarPlask", 0, -80);
  canvas.centred("turnBar", 0, -80, {.tint = 0x0081FF});
  canvas.centred("phase_buble", -30, -40);
  canvas.centred("phase_buble", 0, -40);
  canvas.centred("phase_buble_off", 30, -40);

  canvas.centred("dialog_plask", -60, 60);
  canvas.centred("smile_hello", -190, 60, {.scale = 0.5});
  canvas.centred("snile_rofl", -65, 60, {.scale = 0.5});
  canvas.centred("smile_angry", 60, 60, {.scale = 0.5});

  double buttonX = -225;
  for (const char* button :
       {"btn_magnify_a", "btn_magnify_b", "btn_sound", "btn_emotes", "btn_surrender", "btn_pass"}) {
    canvas.centred(button, buttonX, 190, {.scale = 0.5});
    buttonX += 90;
  }
  canvas.leave();
}
