// Tests of the window on the screen. SDL's driver "offscreen" opens it without a display, and SDL_PushEvent
// replaces the player.
#include "runtime/screen_window.h"

#include <GLES3/gl3.h>
#include <gmock/gmock.h>

#include <array>

#include "runtime/application.h"
#include "runtime/input_field.h"
#include "runtime/keys.h"
#include "runtime/shape.h"
#include "runtime/typeface.h"
#include "tests/folders.h"

// The driver "offscreen" has neither displays with several pixels per unit nor an on-screen keyboard. To
// simulate them, the next two functions replace SDL's in this program.
static int pixelsPerUnit = 1;
static SDL_Rect placeAboveKeyboard;  // the part of the window that the keyboard mustn't cover

void SDL_GL_GetDrawableSize(SDL_Window* window, int* width, int* height) {
  SDL_GetWindowSize(window, width, height);
  *width *= pixelsPerUnit;
  *height *= pixelsPerUnit;
}
void SDL_SetTextInputRect(const SDL_Rect* place) { placeAboveKeyboard = *place; }

namespace runtime {

using testing::ElementsAre, testing::Pair;

struct ScreenWindowTest : testing::Test {
  ScreenWindowTest() { runTurns(); }  // handles the events that SDL sends when a window opens
  ~ScreenWindowTest() override {
    unsetenv("SDL_VIDEODRIVER");
    pixelsPerUnit = 1;
  }
  Application::Options options() const {
    setenv("SDL_VIDEODRIVER", "offscreen", /*overwrite=*/true);
    return {.display = Application::Display::window, .width = 320, .height = 180, .clock = clock};
  }

  // The first turn delivers input. The second one adapts the window to what the input has changed.
  void runTurns() {
    application.turn();
    application.turn();
  }
  void send(SDL_Event event) {
    SDL_PushEvent(&event);
    runTurns();
  }
  void sendWindowEvent(SDL_WindowEventID id) {
    SDL_Event event{.type = SDL_WINDOWEVENT};
    event.window.event = id;
    send(event);
  }
  void moveMouse(int x, int y) {
    SDL_Event event{.type = SDL_MOUSEMOTION};
    event.motion.x = x;
    event.motion.y = y;
    send(event);
  }
  void sendButton(SDL_EventType type, int x, int y, int button = SDL_BUTTON_LEFT) {
    SDL_Event event{.type = type};
    event.button.button = button;
    event.button.x = x;
    event.button.y = y;
    send(event);
  }
  void click(int x, int y, int button = SDL_BUTTON_LEFT) {
    sendButton(SDL_MOUSEBUTTONDOWN, x, y, button);
    sendButton(SDL_MOUSEBUTTONUP, x, y, button);
  }
  // The position is a share of the window's size.
  void sendFinger(SDL_EventType type, int id, float x, float y) {
    SDL_Event event{.type = type};
    event.tfinger.fingerId = id;
    event.tfinger.x = x;
    event.tfinger.y = y;
    send(event);
  }
  static SDL_Event keyEvent(SDL_EventType type, SDL_Scancode place, SDL_Keycode character, int modifiers) {
    SDL_Event event{.type = type};
    event.key.keysym.scancode = place;
    event.key.keysym.sym = character;
    event.key.keysym.mod = modifiers;
    return event;
  }
  void pressWithControl(char letter) {
    const auto place = static_cast<SDL_Scancode>(SDL_SCANCODE_A + letter - 'A');
    send(keyEvent(SDL_KEYDOWN, place, std::tolower(letter), KMOD_LCTRL));
  }
  // Passes an event to the stage without SDL. If SDL 2 runs on top of SDL 3, it rounds wheel events of
  // programs, and their text events crash it.
  void deliver(const SDL_Event& event) {
    input.deliver(event, stage);
    runTurns();
  }

  InputField& addField(const std::string& text) {
    return stage.make<InputField>(font, text, TextField::Style{.size = 20, .boxWidth = 200, .boxHeight = 30});
  }

  // The colours that the window shows in its upper and in its lower left corner
  static std::vector<Rgb> shownColors() {
    glBindFramebuffer(GL_READ_FRAMEBUFFER, /*window=*/0);
    std::vector<Rgb> colors;
    for (const int row : {179, 0}) {  // OpenGL counts a window's rows from below
      unsigned char pixel[4];
      glReadPixels(0, row, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
      colors.push_back(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
    }
    return colors;
  }
  static void loseContent() {
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, /*window=*/0);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  }

  static constexpr Rgb red = 0xFF0000, blue = 0x0000FF, black = 0;

  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  Application application{options()};
  Stage& stage = application.stage;
  WindowInput input;  // for `deliver`
  SDL_Window* const sdlWindow = SDL_GL_GetCurrentWindow();
  FontPtr font = std::make_shared<Typeface>(applicationFolder() / "assets/gui/typeface.ttf");
};

// SDL measures positions in units, here of two pixels. The stage measures them in pixels.
TEST_F(ScreenWindowTest, MouseHitsWhatItPointsAtOnAHighDpiDisplay) {
  pixelsPerUnit = 2;
  Shape& button = stage.make<Shape>().rectangle({20, 40, 10, 10});
  int taps = 0;
  std::vector<double> wheelRotations;
  const Listener listener = stage.pointer().add([&](const PointerEvent& event) {
    if (event.kind == PointerEvent::tap && event.target == &button) ++taps;
    if (event.kind == PointerEvent::wheel) wheelRotations.push_back(event.delta);
  });

  click(12, 22);
  EXPECT_EQ(taps, 1);
  click(12, 22, SDL_BUTTON_RIGHT);
  EXPECT_EQ(taps, 1) << "only the left button taps";

  moveMouse(0, 0);
  moveMouse(12, 22);
  EXPECT_EQ(stage.pointerTracker().mouseactiveObject(), &button);
  sendWindowEvent(SDL_WINDOWEVENT_LEAVE);
  EXPECT_EQ(stage.pointerTracker().mouseactiveObject(), nullptr) << "the mouse has left the window";

  SDL_Event wheel{.type = SDL_MOUSEWHEEL};
  wheel.wheel.preciseY = 0.5;  // touchpads also report parts of a step
  deliver(wheel);
  SDL_Event swipeToTheSide{.type = SDL_MOUSEWHEEL};
  swipeToTheSide.wheel.preciseX = 1;
  swipeToTheSide.wheel.preciseY = 0;
  deliver(swipeToTheSide);
  EXPECT_THAT(wheelRotations, ElementsAre(0.5)) << "swipes to the side should be ignored";
}

TEST_F(ScreenWindowTest, MouseAndFingersAreDifferentTouches) {
  pixelsPerUnit = 2;  // so the window has 640 x 360 pixels
  sendButton(SDL_MOUSEBUTTONDOWN, 10, 20);
  sendFinger(SDL_FINGERDOWN, /*id=*/0, 0.5, 0.25);
  sendFinger(SDL_FINGERDOWN, /*id=*/1, 0.25, 0.5);
  constexpr int mouse = 0, firstFinger = 1, secondFinger = 2;
  EXPECT_THAT(stage.touches(), ElementsAre(Pair(mouse, Point{20, 40}), Pair(firstFinger, Point{320, 90}),
                                           Pair(secondFinger, Point{160, 180})));

  sendFinger(SDL_FINGERMOTION, /*id=*/0, 0.75, 0.25);
  sendFinger(SDL_FINGERUP, /*id=*/1, 0.25, 0.5);
  sendButton(SDL_MOUSEBUTTONUP, 10, 20);
  EXPECT_THAT(stage.touches(), ElementsAre(Pair(firstFinger, Point{480, 90})));
}

TEST_F(ScreenWindowTest, ShortcutsAndTypingWorkOnAllKeyboards) {
  KeyEvent pressed, released;
  std::string typed;
  const Listener listeners[] = {stage.keyDown.add([&](const KeyEvent& key) { pressed = key; }),
                                stage.keyUp.add([&](const KeyEvent& key) { released = key; }),
                                stage.typed.add([&](const std::string& text) { typed = text; })};

  constexpr bool shortcut = true, noShortcut = false;
  const struct {
    const char* name;
    SDL_Scancode place;  // named after the key in this place of an American keyboard
    SDL_Keycode key;
    int modifiers, expectedCode;
    bool isShortcut;
  } cases[] = {
      {"Ctrl and a small letter", SDL_SCANCODE_C, 'c', KMOD_LCTRL, 'C', shortcut},
      {"Ctrl and the Cyrillic letter in the place of C", SDL_SCANCODE_C, U'с', KMOD_RCTRL, 'C', shortcut},
      {"Ctrl and Z of a German keyboard", SDL_SCANCODE_Y, 'z', KMOD_LCTRL, 'Z', shortcut},
      {"Command and C of a Mac", SDL_SCANCODE_C, 'c', KMOD_LGUI, 'C', shortcut},
      {"AltGr and Q, which types @ on a German keyboard", SDL_SCANCODE_Q, 'q', KMOD_LCTRL | KMOD_RALT, 'Q',
       noShortcut},
      {"Ö of a German keyboard", SDL_SCANCODE_SEMICOLON, U'ö', KMOD_NONE, U'ö', noShortcut},
      {"Enter of the keypad", SDL_SCANCODE_KP_ENTER, SDLK_KP_ENTER, KMOD_NONE, keyEnter, noShortcut},
      {"Escape", SDL_SCANCODE_ESCAPE, SDLK_ESCAPE, KMOD_NONE, keyBack, noShortcut},
      {"a phone's back key", SDL_SCANCODE_AC_BACK, SDLK_AC_BACK, KMOD_NONE, keyBack, noShortcut},
      {"Shift and an arrow key", SDL_SCANCODE_LEFT, SDLK_LEFT, KMOD_LSHIFT, arrowLeft, noShortcut},
  };
  for (const auto& [name, place, key, modifiers, expectedCode, isShortcut] : cases) {
    SCOPED_TRACE(name);
    typed.clear();
    deliver(keyEvent(SDL_KEYDOWN, place, key, modifiers));
    SDL_Event text{.type = SDL_TEXTINPUT};
    text.text.text[0] = 'x';
    deliver(text);
    deliver(keyEvent(SDL_KEYUP, place, key, modifiers));

    EXPECT_EQ(pressed.code, expectedCode);
    EXPECT_EQ(released.code, expectedCode);
    EXPECT_EQ(pressed.control, isShortcut);
    EXPECT_EQ(pressed.shift, modifiers == KMOD_LSHIFT);
    EXPECT_EQ(typed, isShortcut ? "" : "x") << "the letter of a shortcut isn't text";
  }
}

TEST_F(ScreenWindowTest, TextIsCopiedFromAndToOtherPrograms) {
  const auto copyInOtherProgram = [](const char* text) { SDL_SetClipboardText(text); };
  const auto textForOtherPrograms = [] {
    const std::unique_ptr<char, decltype(&SDL_free)> text(SDL_GetClipboardText(), SDL_free);
    return std::string(text.get());
  };
  InputField& field = addField("ours");
  field.takeFocus();

  for (const char shortcut : {'C', 'C', 'X'}) {  // copies the same text twice, and then cuts it
    copyInOtherProgram("theirs");
    pressWithControl('A');  // selects everything
    pressWithControl(shortcut);
    EXPECT_EQ(textForOtherPrograms(), "ours");
  }

  copyInOtherProgram("theirs");
  pressWithControl('V');
  EXPECT_EQ(field.text(), "theirs");
}

TEST_F(ScreenWindowTest, OnScreenKeyboardIsOpenWhileAFieldIsEdited) {
  const auto isKeyboardOpen = [] { return SDL_IsTextInputActive() == SDL_TRUE; };
  pixelsPerUnit = 2;
  InputField& field = addField("");
  field.setPosition({20, 40});                        // in pixels; SDL's events are in units of two pixels
  stage.make<Shape>().rectangle({20, 200, 100, 50});  // a button
  EXPECT_FALSE(isKeyboardOpen());

  click(15, 25);  // in the field
  EXPECT_TRUE(isKeyboardOpen());
  const SDL_Rect& visible = placeAboveKeyboard;
  EXPECT_THAT((std::array{visible.x, visible.y, visible.w, visible.h}), ElementsAre(10, 20, 100, 15));

  sendButton(SDL_MOUSEBUTTONDOWN, 20, 110);  // on the button
  EXPECT_TRUE(isKeyboardOpen()) << "closing it now would move the button away during the tap";
  sendButton(SDL_MOUSEBUTTONUP, 20, 110);
  EXPECT_FALSE(isKeyboardOpen());

  click(15, 25);        // in the field
  SDL_StopTextInput();  // the player closes the keyboard
  runTurns();
  EXPECT_FALSE(field.hasFocus());
  click(15, 25);
  EXPECT_TRUE(isKeyboardOpen()) << "the player may open it again";
}

TEST_F(ScreenWindowTest, StageFollowsTheWindow) {
  pixelsPerUnit = 2;
  SDL_SetWindowSize(sdlWindow, 400, 200);
  runTurns();
  EXPECT_EQ(stage.stageWidth(), 800);
  EXPECT_EQ(stage.stageHeight(), 400);

  EXPECT_TRUE(stage.isActive());
  for (const SDL_WindowEventID event : {SDL_WINDOWEVENT_FOCUS_LOST, SDL_WINDOWEVENT_MINIMIZED}) {
    sendWindowEvent(event);
    EXPECT_FALSE(stage.isActive());
    sendWindowEvent(SDL_WINDOWEVENT_FOCUS_GAINED);
    EXPECT_TRUE(stage.isActive());
  }
}

TEST_F(ScreenWindowTest, ClosingTheWindowEndsTheProgram) {
  int numTurns = 0;
  const Listener frame = stage.frame.add([&](double) {
    ++numTurns;
    if (numTurns == 2) application.quit();  // otherwise a failing test would never end
  });
  SDL_Event closing{.type = SDL_QUIT};
  SDL_PushEvent(&closing);
  application.run();
  EXPECT_EQ(numTurns, 1);
}

TEST_F(ScreenWindowTest, WindowFollowsTheStagesSettings) {
  const auto isFullScreen = [this] { return (SDL_GetWindowFlags(sdlWindow) & SDL_WINDOW_FULLSCREEN) != 0; };
  const auto mayScreenTurnOff = [] { return SDL_IsScreenSaverEnabled() == SDL_TRUE; };
  for (const bool isWanted : {false, true, false}) {
    stage.fullScreen = isWanted;
    stage.keepsScreenOn = isWanted;
    runTurns();
    EXPECT_EQ(isFullScreen(), isWanted);
    EXPECT_EQ(mayScreenTurnOff(), !isWanted);
  }

  stage.keepsScreenOn = true;
  sendWindowEvent(SDL_WINDOWEVENT_FOCUS_LOST);
  EXPECT_TRUE(mayScreenTurnOff()) << "the game is in the background";
  sendWindowEvent(SDL_WINDOWEVENT_FOCUS_GAINED);
  EXPECT_FALSE(mayScreenTurnOff());
}

TEST_F(ScreenWindowTest, HiddenWindowIsOnlyDrawnWhenItIsShownAgain) {
  SDL_HideWindow(sdlWindow);
  stage.clearColor = red;
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(black, black));

  SDL_ShowWindow(sdlWindow);
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(red, red));
}

TEST_F(ScreenWindowTest, WindowIsDrawnAgainWhenItHasLostItsContent) {
  stage.make<Shape>().rectangle({0, 0, 320, 90}, red);
  stage.make<Shape>().rectangle({0, 90, 320, 90}, blue);
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(red, blue));

  loseContent();
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(black, black)) << "nothing has changed, so nothing is drawn";
  sendWindowEvent(SDL_WINDOWEVENT_EXPOSED);  // for example, another window has covered it until now
  EXPECT_THAT(shownColors(), ElementsAre(red, blue));

  // SDL replaces the graphics context.
  loseContent();
  SDL_GL_DeleteContext(SDL_GL_GetCurrentContext());
  SDL_GL_CreateContext(sdlWindow);
  send({.type = SDL_RENDER_DEVICE_RESET});
  EXPECT_THAT(shownColors(), ElementsAre(red, blue));

  // A computer's graphics driver may lose the content on standby, without an event.
  loseContent();
  const int deviceBefore = application.window()->deviceNumber();
  clock->standby += 1000;
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(red, blue));
  EXPECT_GT(application.window()->deviceNumber(), deviceBefore) << "textures may be lost, too";

  // The driver can't create another context.
  loseContent();
  constexpr int unsupportedVersion = 9;
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, unsupportedVersion);
  clock->standby += 1000;
  runTurns();
  EXPECT_THAT(shownColors(), ElementsAre(red, blue)) << "the window should be drawn with the old context";
}

}  // namespace runtime
