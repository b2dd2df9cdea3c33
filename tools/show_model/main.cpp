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
  std::optional<double> at = {};
  int figures = 1;
  double yaw = 25, pitch = 10;
  bool marks = false;
  AnimationQuality quality = AnimationQuality::MAX;
};

Options parse(const std::vector<std::string>& arguments) {
  if (arguments.empty()) throw runtime::WrongOption("no model named; --help lists them");
  Options options{arguments[0]};
  for (std::size_t i = 1; i < arguments.size(); i += 2) {
    const std::string &name = arguments[i], value = i + 1 < arguments.size() ? arguments[i + 1] : "";
    const auto scan = [&value](const char* format, auto*... targets) {
      return std::sscanf(value.c_str(), format, targets...) == sizeof...(targets);
    };
    constexpr std::array<std::string_view, 4> qualities{"max", "high", "normal", "low"};
    const auto quality = std::ranges::find(qualities, value);
    bool understood = !value.empty();
    if (name == "--animation") {
      options.animation = value;
    } else if (name == "--add") {
      options.added = value;
    } else if (name == "--textures") {
      options.textures = value;
    } else if (name == "--at") {
      understood = scan("%lf", &options.at.emplace());
    } else if (name == "--figures") {
      understood = scan("%3d", &options.figures) && options.figures > 0;
    } else if (name == "--view") {
      understood = scan("%lf,%lf", &options.yaw, &options.pitch);
    } else if (name == "--marks") {
      options.marks = value == "on";
    } else if (name == "--quality" && quality != qualities.end()) {
      options.quality = static_cast<AnimationQuality>(quality - qualities.begin());
    } else {
      understood = false;
    }
    if (!understood)
      throw runtime::WrongOption("unknown option or value: " + name + " " + value +
                                 "; --help lists the options");
  }
  return options;
}

// Returns the registry of texture packages. A model uses the package with its own name, and those on which
// that one depends.
PackageManager::Registry packagesFor(const std::string& model, const std::string& textures) {
  const auto sample = [](const std::string& name) { return PackageManager::File{"models/" + name + ".zip"}; };
  PackageManager::Registry registry{{"armoury", {sample("armoury")}},
                                    {"knight", {sample("knight"), {"armoury"}}},
                                    {"chest", {sample("chest")}},
                                    {"banner", {sample("banner")}}};
  static const std::string empty = "PK\5\6" + std::string(18, '\0');
  registry.try_emplace(model, PackageManager::Package{PackageManager::Bytes{empty}});
  if (!textures.empty()) registry[model] = {PackageManager::File{fs::absolute(textures)}};
  return registry;
}

class Viewer {
 public:
  Viewer(runtime::Application& application, const Options& options)
      : application_(application),
        options_(options),
        files_(options.model.ends_with(".model") ? fs::path(options.model)
                                                 : application.file("models/" + options.model + ".model")),
        packages_(application, packagesFor(files_.name, options.textures)) {
    clock_.setGametime(options.at.value_or(0));
    renderer_.registerAt(cache_.techniques);
    textures_ = {files_.name};
    if (files_.name == "knight" && options.textures.empty()) textures_.push_back("armoury");
    bool loaded = false;
    packages_.Require({files_.name}, [&](bool success) { loaded = success; });
    if (!loaded) throw std::runtime_error("the textures can't be loaded");

    for (int i = 0; i < options.figures; ++i) addFigure();
    if (options.animation.ends_with(".animation"))
      files_.animations[options.animation] = ModelFiles::read(options.animation);
    if (!options.animation.empty()) {
      play(options.animation);
    } else if (!files_.animations.empty()) {
      play(files_.animations.contains("stand") ? "stand" : files_.animations.begin()->first);
    }
    if (!options.added.empty()) add(options.added);

    key_ = application.stage.keyDown.add([this](runtime::KeyEvent& event) { press(event.code); });
    pointer_ =
        application.stage.pointerFilter.add([this](runtime::PointerEvent& event) { handlePointer(event); });
    frame_ = application.stage.frame.add([this](double seconds) {
      if (!paused_ && !options_.at) clock_.advance(seconds * speed_);
      show();
    });
  }

 private:
  // Adds a figure. Together they form a wedge, with the first one at its tip.
  void addFigure() {
    const int number = static_cast<int>(figures_.size()), row = (number + 1) / 2;
    const double x = (number % 2 ? -1 : 1) * row * spacing_, z = -0.6 * row * spacing_;
    figures_.push_back(std::make_unique<Figure>(clock_, cache_.ModelInstance(files_.model, textures_),
                                                Matrix4().setIdentity().setTranslation(x, 0, z)));
    if (playing_) play(*figures_.back(), number);
    if (number > 0) return;
    figures_[0]->update();
    const auto [mins, maxs] = figures_[0]->bounds();
    target_ = (mins + maxs) * 0.5;
    size_ = Distance(mins, maxs);
    spacing_ = 0.5 * size_;
  }

  // Starts the animation of a figure. Each figure begins a little later than the one before.
  void play(Figure& figure, std::size_t number) {
    figure.play(*playing_, options_.quality, options_.at ? -0.3 * number : clock_.now() + 0.3 * number);
  }
  void play(const std::string& name) {
    const auto animation = files_.animations.find(name);
    if (animation == files_.animations.end()) throw std::runtime_error("there is no animation " + name);
    playing_ = cache_.AnimlInstance(animation->second);
    for (std::size_t i = 0; i < figures_.size(); ++i) play(*figures_[i], i);
  }
  void add(const std::string& name) {
    const auto addition = files_.additions.find(name);
    if (addition == files_.additions.end()) throw std::runtime_error("there is no addition " + name);
    added_ = cache_.AnimlInstance(addition->second);
    for (const auto& figure : figures_)
      figure->add(*added_, options_.quality, options_.at ? 0 : clock_.now());
  }

  void press(int code) {
    if (code >= '1' && code < '1' + static_cast<int>(files_.animations.size()))
      play(std::next(files_.animations.begin(), code - '1')->first);
    if (code == 'G' && !files_.additions.empty()) add(files_.additions.begin()->first);
    if (code == 'N') addFigure();
    if (code == 'M') options_.marks = !options_.marks;
    if (code == '+' || code == '=') speed_ *= 1.25;
    if (code == '-') speed_ /= 1.25;
    if (code == 'Q') {
      options_.quality = static_cast<AnimationQuality>((static_cast<int>(options_.quality) + 1) % 4);
      for (std::size_t i = 0; playing_ && i < figures_.size(); ++i) play(*figures_[i], i);
    }
    if (code == ' ') paused_ = !paused_;
    if (code == 'L' && application_.window()) application_.window()->loseDevice();
  }

  void handlePointer(const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::wheel)
      closeness_ = std::clamp(closeness_ * (event.delta > 0 ? 1.1 : 1 / 1.1), 0.3, 4.);
    if (event.kind == runtime::PointerEvent::move && event.isDown) {
      options_.yaw -= (event.position.x - last_->x) * 0.4;
      options_.pitch = std::clamp(options_.pitch + (event.position.y - last_->y) * 0.3, -5., 85.);
    }
    last_ = event.position;
  }

  // Draws all figures, with their heads turned towards the pointer.
  void show() {
    const double width = application_.stage.stageWidth(), height = application_.stage.stageHeight();
    std::vector<Placed> placed;
    for (const auto& figure : figures_) {
      if (last_) figure->look(options_.yaw + (last_->x / width - 0.5) * 120, (last_->y / height - 0.4) * 60);
      figure->update();
      placed.push_back({*figure->model, figure->place});
    }
    const double yaw = core::radians(options_.yaw), pitch = core::radians(options_.pitch);
    const Vector3 back{std::sin(yaw) * std::cos(pitch), std::sin(pitch), std::cos(yaw) * std::cos(pitch)};
    const double all = size_ + static_cast<double>(figures_.size() - 1) * 0.2 * size_;
    renderer_.draw({target_ + back * (1.4 * all / closeness_), target_, size_, width / height}, placed,
                   options_.marks);
  }

  runtime::Application& application_;
  Options options_;
  ModelFiles files_;
  core::GameClock clock_;
  gpu::ManagedContext3D context_{application_, {.depthstencil = true, .antialiasing = true}};
  PackageManager packages_;
  models::AssetCache cache_{clock_, context_, packages_, application_.log};
  ModelRenderer renderer_{context_, application_.file("models")};
  std::vector<std::string> textures_;

  std::vector<std::unique_ptr<Figure>> figures_;
  models::AnimationSetPtr playing_, added_;
  double speed_ = 1;
  bool paused_ = false;
  Vector3 target_;
  double size_ = 1, spacing_ = 0, closeness_ = 1;
  std::optional<runtime::Point> last_;  // the pointer's last position; not set before it moves
  runtime::Listener key_, pointer_, frame_;
};

}  // namespace

int main(int argc, char** argv) {
  const auto scene = [](runtime::Application& application, const std::vector<std::string>& arguments) {
    return std::make_shared<Viewer>(application, parse(arguments));
  };
  return runtime::runProgram(argc, argv, "show_model", scene, help);
}
