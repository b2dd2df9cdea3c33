#include "panel_view.h"

#include <numbers>

#include "card_view.h"

namespace {

constexpr double HALF_TURN = std::numbers::pi;

void drawButton(Canvas& canvas, const std::string& colour, const std::string& text, double x, double y,
                double scale, double size) {
  canvas.centred("button_small_decorated_" + colour + "1", x, y, {.scale = scale});
  canvas.text(text, x, y, size * scale);
}

}  // namespace

void drawMessage(Canvas& canvas, const std::string& result, double x, double y) {
  const bool isVictory = result == "victory";
  canvas.enter(x, y, 1);
  canvas.stretched("pixel_black_alpha", -450, -240, 900, 480);
  canvas.stretched("pixel_black_alpha", -400, -125, 800, 250);
  canvas.centred("msgbox_decor_bottom1", 0, -125);
  canvas.centred("msgbox_decor_bottom1", 0, 125, {.turn = HALF_TURN, .mirrored = true});
  if (isVictory) {
    canvas.centred("victory_header", -130, -185);
    canvas.centred("victory_header", 130, -185, {.mirrored = true});
  } else {
    canvas.centred("defeat_header", 0, -185);
    canvas.centred("img_defeat_sculls", -265, -185, {.scale = 0.75});
    canvas.centred("img_defeat_sculls", 265, -185, {.scale = 0.75, .mirrored = true});
  }
  canvas.text(isVictory ? "ПОБЕДА!" : "DEFEAT!", 0, -185, 40);  // sample texts in both languages
  canvas.text(isVictory ? "ВЫ ПОЛУЧАЕТЕ 25 МОНЕТ" : "YOUR ENEMY HAS 2 HEALTH LEFT", 0, 0, 25);
  drawButton(canvas, "green", "ДА", -130, 190, 0.5, 70);
  drawButton(canvas, "red", "НЕТ", 130, 190, 0.5, 70);
  canvas.leave();
}

void drawDescription(Canvas& canvas, const std::string& id, double x, double y) {
  canvas.enter(x, y, 1);
  canvas.centred("msbox_back_800x420", 0, 0);
  for (const bool isRight : {false, true})
    for (const bool isLow : {false, true})
      canvas.centred("msgbox_decor_corner1", isRight ? 355 : -355, isLow ? 165 : -165,
                     {.turn = isLow ? HALF_TURN : 0, .mirrored = isRight != isLow});
  canvas.centred("msgbox_header_pad3", 0, -210);
  canvas.text("PHOENIX", 0, -210, 40);  // sample texts, whatever the card is
  drawCard(canvas, id, -205, 0, 1);
  const char* lines[] = {"IT BURNS ITS NEST", "EVERY EVENING AND", "FORGETS WHERE IT WAS."};
  for (int i = 0; i < 3; ++i) canvas.text(lines[i], 180, -90 + 30 * i, 25);
  canvas.centred(id + "_skill", 60, 90, {.scale = 0.7});
  canvas.text("RISES ONCE FROM ITS ASHES.", 245, 90, 20, elementColour(id));
  drawButton(canvas, "red", "ЗАКРЫТЬ", 0, 210, 0.7, 50);
  canvas.leave();
}

void drawStatus(Canvas& canvas, double x, double y) {
  constexpr int maxHealth = 10, health = 7, phase = 2;  // sample values, like the names and the 25 seconds
  canvas.enter(x, y, 1);
  canvas.centred("turnTextPlask", 0, -210);
  canvas.text("ВАШ ХОД", 0, -210, 30);

  for (const bool isRight : {false, true}) {
    const int sign = isRight ? 1 : -1;
    const std::string healthPicture = isRight ? "hud_elements_health_1" : "hud_elements_health_0";
    canvas.centred("hud_element_health_field", 380 * sign, 0, {.mirrored = isRight});
    for (int i = 0; i < maxHealth; ++i) {
      canvas.centred("hud_elements_health_frame", 380 * sign, 76 - 16 * i);
      if (i < health) canvas.centred(healthPicture, 380 * sign, 76 - 16 * i);
    }
    canvas.centred("hud_element_name_field", 220 * sign, -150, {.mirrored = isRight});
    canvas.text(isRight ? "ДРУИД" : "MORGAN", 220 * sign, -150, 20);
  }

  canvas.centred("timer_field", 0, -130);
  canvas.centred("timer_circle", -35, -130);
  canvas.text("25", 20, -130, 25);
  canvas.centred("turnBarPlask", 0, -80);
  canvas.centred("turnBar", 0, -80, {.tint = 0x0081FF});
  for (int i = 0; i < 3; ++i) canvas.centred(i < phase ? "phase_buble" : "phase_buble_off", 30 * i - 30, -40);

  canvas.centred("dialog_plask", -60, 60);
  const char* emotes[] = {"smile_hello", "snile_rofl", "smile_angry"};
  for (int i = 0; i < 3; ++i) canvas.centred(emotes[i], -190 + 125 * i, 60, {.scale = 0.5});
  const char* buttons[] = {"btn_magnify_a", "btn_magnify_b", "btn_sound",
                           "btn_emotes",    "btn_surrender", "btn_pass"};
  for (int i = 0; i < 6; ++i) canvas.centred(buttons[i], -225 + 90 * i, 190, {.scale = 0.5});
  canvas.leave();
}
