#include "gui/gui.h"

#include <algorithm>
#include <limits>

#include "gui/button.h"
#include "runtime/typeface.h"

namespace gui {

Gui::Gui(runtime::Application& application, runtime::HttpClient& http, core::FrameLoop& loop,
         const core::Language& language)
    : application(application),
      http(http),
      loop(loop),
      language(language),
      mobile(application.device.isPhone()),
      click(mobile ? runtime::PointerEvent::tap : runtime::PointerEvent::press),
      sounds(application),
      tween(loop),
      images(application, http),
      baked_objects(application),
      displayList(std::make_shared<runtime::Container>()),
      font(std::make_shared<runtime::Typeface>(application.file("assets/gui/typeface.ttf"))),
      layouts(*this) {
  runtime::Stage& stage = application.stage;
  stage.addChild(displayList.container());
  // Filters with a higher priority are called first. This one is called before that of the lessons, so that
  // lessons don't react to ignored taps.
  constexpr int beforeLessons = 1;
  const auto onPointer = [this](runtime::PointerEvent& event) { filterPointer(event); };
  taps_ = stage.pointerFilter.add(onPointer, beforeLessons);
  // `limitTapPauses` counts the frames until the player can see a change. It is called after all other
  // listeners, since these may still change something in the same frame.
  constexpr int last = std::numeric_limits<int>::min();
  const auto onFrame = [this](double /*seconds*/) { limitTapPauses(); };
  frames_ = stage.frame.add(onFrame, last);
}

Gui::~Gui() { displayList.container().removeFromParent(); }

// Taps

// Taps are ignored for this many milliseconds after a change was drawn, which is longer than the pause in a
// double tap. Including the frame that draws the change, it is normally less than 400 ms: players who know
// the way tap the same place again on purpose after that time.
static constexpr double reactionTime = 350;

void Gui::pauseTaps() {
  pauseRepeatedTaps();
  tapsIgnoredUntil_ = repeatedTapsIgnoredUntil_;
}

void Gui::pauseRepeatedTaps() {
  pressBeforePause_ = lastPress_;
  repeatedTapsIgnoredUntil_ = std::numeric_limits<double>::infinity();  // until `limitTapPauses` sets it
  // This frame draws the change. The pause is measured from the next one.
  framesUntilVisible_ = 2;
}

// Called in each frame. `pauseTaps` and `pauseRepeatedTaps` ignore taps without a time limit, since they
// don't know yet when the player will see the change. This function sets the limit as soon as it is visible.
void Gui::limitTapPauses() {
  if (framesUntilVisible_ == 0) return;  // nothing has changed, or the limit is set already
  --framesUntilVisible_;
  if (framesUntilVisible_ > 0) return;
  const double end = application.clock->milliseconds() + reactionTime;
  tapsIgnoredUntil_ = std::min(tapsIgnoredUntil_, end);
  repeatedTapsIgnoredUntil_ = std::min(repeatedTapsIgnoredUntil_, end);
}

// Whether a tap at this place is ignored because the player has tapped there just before something changed.
bool Gui::isIgnoredRepetition(runtime::Point place) const {
  if (!pressBeforePause_) return false;  // the player hadn't pressed anything yet
  const bool isPauseOver = application.clock->milliseconds() >= repeatedTapsIgnoredUntil_;
  if (isPauseOver) return false;

  const double fingerWidth = application.stage.stageHeight() / 9.0;
  const double distance = (place - *pressBeforePause_).length();
  return distance < fingerWidth;
}

bool Gui::ignoresTap(runtime::Point place) const {
  const bool areAllIgnored = application.clock->milliseconds() < tapsIgnoredUntil_;
  return areAllIgnored || isIgnoredRepetition(place);
}

// Called for each pointer event before its target gets it. Stops presses and taps that have to be ignored. If
// a press was ignored, so is the tap that follows when the finger is lifted.
void Gui::filterPointer(runtime::PointerEvent& event) {
  const bool isPress = event.kind == runtime::PointerEvent::press;
  const bool isTap = event.kind == runtime::PointerEvent::tap;
  if (!isPress && !isTap) return;

  const bool wasPressIgnored = isTap && ignoresClick_;
  ignoresClick_ = wasPressIgnored || ignoresTap(event.position);
  // Battles and lessons aren't in `displayList`. Changes in the lobby don't block their controls.
  const bool isInLobby = displayList.container().contains(*event.target);
  if (ignoresClick_ && isInLobby) event.stop();
  if (isPress) prolongPauseIfRepeated(event);
}

// Called for each press. Repeated taps in one place are ignored for a moment after a change. If the player
// presses that place again during this time, the time starts again, except on buttons that only close a view.
void Gui::prolongPauseIfRepeated(const runtime::PointerEvent& press) {
  lastPress_ = press.position;  // the next pause compares later taps with it
  const std::string& name = press.target->name;
  const bool closesView = name == "btn_close" || name == "btn_back";
  if (isIgnoredRepetition(press.position) && !closesView) pauseRepeatedTaps();
}

// Returns the name of the sound that a click on this object makes.
static std::string clickSoundOf(const runtime::DisplayObject* clicked) {
  const auto* symbol = dynamic_cast<const Symbol*>(clicked);
  if (!symbol) return "gui_click_hard";
  if (!symbol->clickSound.empty()) return symbol->clickSound;
  const bool isButton = dynamic_cast<const Button*>(clicked) != nullptr;
  return isButton ? "gui_click" : "gui_click_crisp";
}

void Gui::ClickHandlerShim(const runtime::DisplayObject* clicked, const std::function<void()>& handler) {
  const auto* symbol = dynamic_cast<const Symbol*>(clicked);
  const bool isRejected = symbol && !symbol->isClickable();
  if (isRejected) {
    sounds.Play("gui_cancel");
  } else {
    sounds.Play(clickSoundOf(clicked));
    handler();
  }
}

runtime::TexturePtr Gui::picture(const std::string& name) {
  const auto cached = pictures_.find(name);
  if (cached != pictures_.end()) return cached->second;

  const runtime::TexturePtr texture = loadPicture(name);
  if (texture) pictures_[name] = texture;
  return texture;
}

// Looks for the picture's file in the folders of assets/. Returns null if there is none.
runtime::TexturePtr Gui::loadPicture(const std::string& name) const {
  if (name.empty()) return nullptr;
  for (const std::string& path : {"assets/gui/" + name + ".png", "assets/gui/" + name + ".jpg"}) {
    const std::filesystem::path file = application.file(path);
    if (!exists(file)) continue;
    const runtime::PicturePtr picture = runtime::Picture::load(file);
    constexpr double pixelsPerUnit = 2;            // these files have twice the layouts' resolution
    const bool isSmall = picture->width() <= 512;  // such as icons, which mipmaps keep clear when they shrink
    return std::make_shared<runtime::Texture>(picture, pixelsPerUnit, /*mipmaps=*/isSmall);
  }
  // Pictures of cards, icons and avatars get mipmaps, since they are often shown much smaller than they are.
  for (const std::string& path : {"assets/cards/" + name + ".png", "assets/ui/" + name + ".png"}) {
    const std::filesystem::path file = application.file(path);
    if (!exists(file)) continue;
    const runtime::PicturePtr picture = runtime::Picture::load(file);
    return std::make_shared<runtime::Texture>(picture, /*scale=*/1, /*mipmaps=*/true);
  }
  return nullptr;
}

std::vector<runtime::TexturePtr> Gui::pictures(const std::string& prefix) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(application.file("assets/gui"))) {
    const std::filesystem::path& file = entry.path();
    const std::string name = file.stem();
    const bool isSearched = file.extension() == ".png" && name.starts_with(prefix);
    if (isSearched) names.push_back(name);
  }
  std::ranges::sort(names);  // the folder's files are in any order

  std::vector<runtime::TexturePtr> pictures;
  for (const std::string& name : names) pictures.push_back(picture(name));
  return pictures;
}

std::vector<runtime::TexturePtr> Gui::loadedPictures() const {
  std::vector<runtime::TexturePtr> pictures;
  for (const auto& [name, texture] : pictures_) pictures.push_back(texture);
  return pictures;
}

long Gui::loadedPixels() const {
  long sum = 0;
  for (const auto& [name, texture] : pictures_) {
    const runtime::Picture& picture = *texture->picture();
    sum += long{picture.width()} * picture.height();
  }
  return sum;
}

void Gui::forgetUnusedPictures() {
  std::erase_if(pictures_, [](const auto& entry) {
    const runtime::TexturePtr& texture = entry.second;
    return texture.use_count() == 1;  // only `pictures_` still uses it
  });
}

}  // namespace gui
