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
  application.stage.addChild(displayList.container());
  // With this priority, the filter is called before the one of the lessons, so that lessons don't react to
  // ignored taps.
  constexpr int beforeLessons = 1;
  taps_ = application.stage.pointerFilter.add([this](runtime::PointerEvent& event) { filterPointer(event); },
                                              beforeLessons);
  // Runs after listeners that may change views, because it counts the frame that draws their change.
  constexpr int last = std::numeric_limits<int>::min();
  frames_ = application.stage.frame.add([this](double) { limitTapPauses(); }, last);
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
  repeatedTapsIgnoredUntil_ = std::numeric_limits<double>::infinity();
  // This frame draws the change. The pause is measured from the next one.
  framesUntilVisible_ = 2;
}

// Sets the end of pauses as soon as the change that began them is visible. Until then, they are endless.
void Gui::limitTapPauses() {
  if (framesUntilVisible_ == 0) return;
  --framesUntilVisible_;
  if (framesUntilVisible_ > 0) return;
  const double end = application.clock->milliseconds() + reactionTime;
  tapsIgnoredUntil_ = std::min(tapsIgnoredUntil_, end);
  repeatedTapsIgnoredUntil_ = std::min(repeatedTapsIgnoredUntil_, end);
}

bool Gui::isIgnoredRepetition(runtime::Point place) const {
  const double fingerWidth = application.stage.stageHeight() / 9.0;
  return pressBeforePause_ && application.clock->milliseconds() < repeatedTapsIgnoredUntil_ &&
         (place - *pressBeforePause_).length() < fingerWidth;
}

bool Gui::ignoresTap(runtime::Point place) const {
  return application.clock->milliseconds() < tapsIgnoredUntil_ || isIgnoredRepetition(place);
}

// Stops presses and taps during a pause. A tap is also stopped if its press was.
void Gui::filterPointer(runtime::PointerEvent& event) {
  if (event.kind == runtime::PointerEvent::press) {
    ignoresClick_ = ignoresTap(event.position);
  } else if (event.kind == runtime::PointerEvent::tap) {
    ignoresClick_ = ignoresClick_ || ignoresTap(event.position);  // still set if the press was ignored
  } else {
    return;
  }
  // Battles and lessons aren't in `displayList`. Changes in the lobby don't block their controls.
  if (ignoresClick_ && displayList.container().contains(*event.target)) event.stop();
  if (event.kind == runtime::PointerEvent::press) prolongPauseIfRepeated(event);
}

// Restarts the pause if the player presses the same place again, except on buttons that only close a view.
void Gui::prolongPauseIfRepeated(const runtime::PointerEvent& press) {
  lastPress_ = press.position;  // the next pause compares later taps with it
  const std::string& name = press.target->name;
  const bool closesView = name == "btn_close" || name == "btn_back";
  if (isIgnoredRepetition(press.position) && !closesView) pauseRepeatedTaps();
}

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

runtime::TexturePtr Gui::loadPicture(const std::string& name) const {
  if (name.empty()) return nullptr;
  for (const std::string& path : {"assets/gui/" + name + ".png", "assets/gui/" + name + ".jpg"}) {
    if (!exists(application.file(path))) continue;
    const auto picture = runtime::Picture::load(application.file(path));
    constexpr double pixelsPerUnit = 2;
    const bool hasMipmaps = picture->width() <= 512;
    return std::make_shared<runtime::Texture>(picture, pixelsPerUnit, hasMipmaps);
  }
  // Pictures of cards, icons and avatars get mipmaps, since they are often shown much smaller than they are.
  for (const std::string& path : {"assets/cards/" + name + ".png", "assets/ui/" + name + ".png"}) {
    if (!exists(application.file(path))) continue;
    return std::make_shared<runtime::Texture>(runtime::Picture::load(application.file(path)),
                                              /*scale=*/1, /*mipmaps=*/true);
  }
  return nullptr;
}

std::vector<runtime::TexturePtr> Gui::pictures(const std::string& prefix) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(application.file("assets/gui"))) {
    const std::string name = entry.path().stem();
    if (entry.path().extension() == ".png" && name.starts_with(prefix)) names.push_back(name);
  }
  std::ranges::sort(names);
  std::vector<runtime::TexturePtr> result;
  for (const std::string& name : names) result.push_back(picture(name));
  return result;
}

std::vector<runtime::TexturePtr> Gui::loadedPictures() const {
  std::vector<runtime::TexturePtr> pictures;
  for (const auto& [_, texture] : pictures_) pictures.push_back(texture);
  return pictures;
}

long Gui::loadedPixels() const {
  long sum = 0;
  for (const auto& [_, texture] : pictures_) {
    sum += long{texture->picture()->width()} * texture->picture()->height();
  }
  return sum;
}

void Gui::forgetUnusedPictures() {
  std::erase_if(pictures_, [](const auto& named) { return named.second.use_count() == 1; });
}

}  // namespace gui
