// show_model knight --animation walk: shows an animated model. Dragging turns the view, the wheel zooms.
// Keys: 1 to 9 play another animation, G greets in addition, N adds a figure, M marks dummies and splines, +
// and - change the speed, Q the quality, space pauses, L loses the graphics device, which must not change the
// picture.
#include <algorithm>
#include <cmath>
#include <cstdio>

#include "core/numbers.h"
#include "figure.h"
#include "model_files.h"
#include "model_renderer.h"
#include "models/asset_cache.h"
#include "runtime/program.h"
#include "runtime/window.h"

namespace {

namespace fs = std::filesystem;
using namespace viewer;
using models::AnimationQuality, models::PackageManager;

constexpr char help[] = R"(show_model knight|chest|banner|FILE.model [OPTION VALUE]...
Shows an animated model.

  --animation walk      or FILE.animation; the keys 1 to 9 choose from those in the model's folder
  --add greet           plays a second animation at the same time
  --at 1.25             shows only the moment after this many seconds
  --textures FILE.zip   textures of FILE.model
  --figures 3           shows this many figures
  --view 30,10          angles of the camera in degrees: sideways, upwards
  --marks on            marks dummies and splines
  --quality low         of the animation: low, normal, high or max (default)
)";

struct Options {
  std::string model, animation = {}, added = {}, textures = {};
  std::optional<double> stillTime = {};  // set if only this moment is shown, in seconds
  int figures = 1;
  double yaw = 25, pitch = 10;
  bool marks = false;
  AnimationQuality quality = AnimationQuality::MAX;
};

// Returns false for an unknown quality.
bool setQuality(Options& options, const std::string& value) {
  constexpr std::array<std::string_view, 4> qualities{"max", "high", "normal", "low"};  // as in the enum
  const auto quality = std::ranges::find(qualities, value);
  if (quality == qualities.end()) return false;
  options.quality = static_cast<AnimationQuality>(quality - qualities.begin());
  return true;
}

// Returns false if the option or its value is unknown.
bool setOption(Options& options, const std::string& name, const std::string& value) {
  // Reads numbers from the value. Returns false if it doesn't contain one for each target.
  const auto scan = [&value](const char* format, auto*... targets) {
    return std::sscanf(value.c_str(), format, targets...) == sizeof...(targets);
  };
  if (name == "--at") {
    options.stillTime = 0;  // replaced by `scan`, which needs a number to write to
    return scan("%lf", &*options.stillTime);
  }
  if (name == "--figures") return scan("%3d", &options.figures) && options.figures > 0;
  if (name == "--view") return scan("%lf,%lf", &options.yaw, &options.pitch);
  if (name == "--quality") return setQuality(options, value);
  if (name == "--animation") {
    options.animation = value;
  } else if (name == "--add") {
    options.added = value;
  } else if (name == "--textures") {
    options.textures = value;
  } else if (name == "--marks") {
    options.marks = value == "on";
  } else {
    return false;
  }
  return true;
}

// Reads the model and the options after it, each of which has a value.
Options parse(const std::vector<std::string>& arguments) {
  if (arguments.empty()) throw runtime::WrongOption("no model named; --help lists them");
  Options options{arguments[0]};
  for (std::size_t i = 1; i < arguments.size(); i += 2) {
    const std::string& name = arguments[i];
    const std::string value = i + 1 < arguments.size() ? arguments[i + 1] : "";
    const bool isKnown = !value.empty() && setOption(options, name, value);
    if (isKnown) continue;
    throw runtime::WrongOption("unknown option or value: " + name + " " + value +
                               "; --help lists the options");
  }
  return options;
}

// Returns the registry of texture packages. A model uses the package with its own name, and those on which
// that one depends. Each entry has the package's source, and these dependencies.
PackageManager::Registry packagesFor(const std::string& model, const std::string& textures) {
  const auto sample = [](const std::string& name) { return PackageManager::File{"models/" + name + ".zip"}; };
  PackageManager::Registry registry{{"armoury", {sample("armoury")}},
                                    {"knight", {sample("knight"), {"armoury"}}},
                                    {"chest", {sample("chest")}},
                                    {"banner", {sample("banner")}}};
  // A ZIP file without entries, for models without textures
  static const std::string emptyZip = "PK\5\6" + std::string(18, '\0');
  registry.try_emplace(model, PackageManager::Package{PackageManager::Bytes{emptyZip}});
  if (!textures.empty()) registry[model] = {PackageManager::File{fs::absolute(textures)}};
  return registry;
}

class Viewer {
 public:
  // Loads the model, and shows as many figures of it as the options say.
  Viewer(runtime::Application& application, const Options& options)
      : application_(application),
        options_(options),
        files_(options.model.ends_with(".model")
                   ? fs::path(options.model)
                   : application.files.path("models/" + options.model + ".model")),
        packages_(application, packagesFor(files_.name, options.textures)) {
    clock_.setGametime(options.stillTime.value_or(0));
    renderer_.registerAt(cache_.techniques);
    loadTextures();
    for (int i = 0; i < options.figures; ++i) addFigure();
    playFirstAnimation();
    if (!options.added.empty()) playInAddition(options.added);

    runtime::Stage& stage = application.stage;
    key_ = stage.keyDown.add([this](runtime::KeyEvent& event) { handleKey(event.code); });
    pointer_ = stage.pointerFilter.add([this](runtime::PointerEvent& event) { handlePointer(event); });
    frame_ = stage.frame.add([this](double seconds) { handleFrame(seconds); });
  }

 private:
  // Loads the packages in which the model's textures are.
  void loadTextures() {
    texturePackages_ = {files_.name};  // where figures look for their textures
    // The knight's package needs the armoury, so `Require` loads both. A package from --textures needs none.
    if (files_.name == "knight" && options_.textures.empty()) texturePackages_.push_back("armoury");
    bool isLoaded = false;  // set before `Require` returns, because the files are on this device
    packages_.Require({files_.name}, [&](bool success) { isLoaded = success; });
    if (!isLoaded) throw std::runtime_error("the textures can't be loaded");
  }

  // Plays the animation that was chosen on the command line. By default the figures stand.
  void playFirstAnimation() {
    const std::string& chosen = options_.animation;
    if (chosen.ends_with(".animation")) files_.animations[chosen] = ModelFiles::read(chosen);
    if (!chosen.empty()) {
      play(chosen);
    } else if (files_.animations.contains("stand")) {
      play("stand");
    } else if (!files_.animations.empty()) {
      play(files_.animations.begin()->first);
    }
  }

  // Adds a figure. Together they form a wedge, with the first one at its tip.
  void addFigure() {
    const int number = static_cast<int>(figures_.size());
    const int row = (number + 1) / 2;  // 0 for the first figure, and then two in each row
    const int side = number % 2 ? -1 : 1;
    const double x = side * row * spacing_;
    const double z = -0.6 * row * spacing_;
    const Matrix4 place = Matrix4().setIdentity().setTranslation(x, 0, z);

    const models::Model3DPtr model = cache_.ModelInstance(files_.model, texturePackages_);
    figures_.push_back(std::make_unique<Figure>(clock_, model, place));
    if (animation_) play(*figures_.back(), number);
    if (number == 0) aimCameraAt(*figures_[0]);
  }

  // Places the camera and the other figures according to the size of the first one.
  void aimCameraAt(Figure& figure) {
    figure.update();
    const auto [mins, maxs] = figure.bounds();
    target_ = (mins + maxs) * 0.5;  // the middle
    size_ = Distance(mins, maxs);   // the diagonal
    spacing_ = 0.5 * size_;
  }

  // Lets all figures play an animation, such as "walk".
  void play(const std::string& name) {
    const auto file = files_.animations.find(name);
    if (file == files_.animations.end()) throw std::runtime_error("there is no animation " + name);
    animation_ = cache_.AnimlInstance(file->second);
    restartAnimation();
  }
  void restartAnimation() {
    for (std::size_t i = 0; i < figures_.size(); ++i) play(*figures_[i], i);
  }
  // Starts the animation of a figure. The figures don't move in step: each starts at another time.
  void play(Figure& figure, std::size_t number) {
    const double interval = 0.3 * number;
    // For a still picture, the clock stands at the chosen moment, such as 0.5 seconds. All figures have to
    // start before it, so the first one starts at 0, the next one at -0.3, and so on.
    const double start = options_.stillTime ? -interval : clock_.now() + interval;
    figure.play(*animation_, options_.quality, start);
  }
  // Plays an animation once, on top of the current one, such as "greet".
  void playInAddition(const std::string& name) {
    const auto file = files_.additions.find(name);
    if (file == files_.additions.end()) throw std::runtime_error("there is no addition " + name);
    addition_ = cache_.AnimlInstance(file->second);
    const double start = options_.stillTime ? 0 : clock_.now();  // the still moment is counted from 0
    for (const auto& figure : figures_) figure->playInAddition(*addition_, options_.quality, start);
  }

  void handleFrame(double seconds) {
    const bool isStill = isPaused_ || options_.stillTime;
    if (!isStill) clock_.advance(seconds * speed_);
    draw();
  }

  // `code` is the character of the key. The comment at the file's beginning lists all keys.
  void handleKey(int code) {
    const int animation = code - '1';  // 0 for the key 1
    const bool isAnimation = animation >= 0 && animation < static_cast<int>(files_.animations.size());
    if (isAnimation) {
      const auto& [name, file] = *std::next(files_.animations.begin(), animation);
      play(name);
    }
    if (code == 'G' && !files_.additions.empty()) playInAddition(files_.additions.begin()->first);
    if (code == 'N') addFigure();
    if (code == 'M') options_.marks = !options_.marks;
    if (code == '+' || code == '=') speed_ *= 1.25;
    if (code == '-') speed_ /= 1.25;
    if (code == 'Q') {
      const int nextQuality = (static_cast<int>(options_.quality) + 1) % 4;  // from the last to the first
      options_.quality = static_cast<AnimationQuality>(nextQuality);
      if (animation_) restartAnimation();
    }
    if (code == ' ') isPaused_ = !isPaused_;
    if (code == 'L' && application_.window()) application_.window()->loseDevice();
  }

  // The wheel zooms, and dragging turns the view.
  void handlePointer(const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::wheel) {
      const double factor = event.delta > 0 ? 1.1 : 1 / 1.1;
      zoom_ = std::clamp(zoom_ * factor, 0.3, 4.);
    }
    const bool isDragging = event.kind == runtime::PointerEvent::move && event.isDown;
    if (isDragging) {
      const double right = event.position.x - pointerPosition_->x;
      const double down = event.position.y - pointerPosition_->y;
      options_.yaw -= right * 0.4;
      options_.pitch = std::clamp(options_.pitch + down * 0.3, -5., 85.);
    }
    pointerPosition_ = event.position;
  }

  // Draws all figures.
  void draw() {
    std::vector<Placed> placed;
    for (const auto& figure : figures_) {
      if (pointerPosition_) turnHeadToPointer(*figure);
      figure->update();
      placed.push_back({*figure->model, figure->place});
    }

    const double width = application_.stage.stageWidth();
    const double height = application_.stage.stageHeight();
    const ModelRenderer::Camera camera{
        .eye = cameraPosition(), .target = target_, .size = size_, .aspect = width / height};
    renderer_.draw(camera, placed, options_.marks);
  }

  // Lets the figure look at the pointer.
  void turnHeadToPointer(Figure& figure) const {
    // How far the pointer is from the point at which the head looks straight ahead, as a part of the stage
    const double right = pointerPosition_->x / application_.stage.stageWidth() - 0.5;
    const double down = pointerPosition_->y / application_.stage.stageHeight() - 0.4;
    // In degrees. The camera's own angle is added, so that the head looks at the camera, and not only ahead.
    figure.turnHead(/*yaw=*/options_.yaw + right * 120, /*pitch=*/down * 60);
  }

  // The more figures there are, the farther away the camera is.
  Vector3 cameraPosition() const {
    const double yaw = core::radians(options_.yaw);
    const double pitch = core::radians(options_.pitch);
    const Vector3 towardsCamera{std::sin(yaw) * std::cos(pitch), std::sin(pitch),
                                std::cos(yaw) * std::cos(pitch)};
    const auto numOthers = static_cast<double>(figures_.size() - 1);
    const double sizeOfAll = size_ + numOthers * 0.2 * size_;
    const double distance = 1.4 * sizeOfAll / zoom_;
    return target_ + towardsCamera * distance;
  }

  runtime::Application& application_;
  Options options_;
  ModelFiles files_;
  core::GameClock clock_;
  gpu::ManagedContext3D context_{application_, {.depthstencil = true, .antialiasing = true}};
  PackageManager packages_;
  models::AssetCache cache_{clock_, context_, packages_, application_.log};
  ModelRenderer renderer_{context_, application_.files.path("models")};
  std::vector<std::string> texturePackages_;

  std::vector<std::unique_ptr<Figure>> figures_;
  models::AnimationSetPtr animation_, addition_;
  double speed_ = 1;
  bool isPaused_ = false;
  Vector3 target_;                                 // the middle of the first figure
  double size_ = 1, spacing_ = 0, zoom_ = 1;       // the size is that of one figure
  std::optional<runtime::Point> pointerPosition_;  // not set before the pointer moves
  runtime::Listener key_, pointer_, frame_;
};

}  // namespace

int main(int argc, char** argv) {
  const auto scene = [](runtime::Application& application, const std::vector<std::string>& arguments) {
    return std::make_shared<Viewer>(application, parse(arguments));
  };
  return runtime::runProgram(argc, argv, "show_model", scene, help);
}
