#include "drawing.h"

#include <librsvg/rsvg.h>

#include <cmath>
#include <map>
#include <pugixml.hpp>
#include <regex>
#include <set>
#include <sstream>

#include "faults.h"
#include "files.h"

namespace fs = std::filesystem;

namespace {

// The folder to which references are relative: the nearest one above the drawing that contains `parts`.
fs::path baseOf(const fs::path& drawing) {
  for (fs::path folder = drawing.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
    if (fs::exists(folder / "parts")) return folder;
  return drawing.parent_path();
}

// librsvg silently leaves out what it can't find, so every reference is checked here. It also resolves
// references within parts from the base folder: a part names its own shapes as "parts/helm.svg#visor".
class References {
 public:
  explicit References(const fs::path& drawing) : drawing_(drawing), base_(baseOf(drawing)) {
    readWithReferences(drawing);
  }

  std::string allTexts;  // of the drawing and all files that it needs
  Faults faults;

 private:
  // Collects the ids and references of an SVG file.
  struct Walker : pugi::xml_tree_walker {
    std::set<std::string> ids;
    std::vector<std::string> references;  // such as "#visor" or "parts/helm.svg#visor"
    std::vector<std::string> styleSheets;

    bool for_each(pugi::xml_node& node) override {
      if (node.type() == pugi::node_pi) addStyleSheet(node.value());
      for (const pugi::xml_attribute& attribute : node.attributes()) {
        const std::string name = attribute.name(), value = attribute.value();
        if (name == "id") ids.insert(value);
        if (name == "href" || name == "xlink:href") references.push_back(value);
        addUrls(value, references);
      }
      return true;
    }

    void addStyleSheet(const std::string& instruction) {
      static const std::regex link(R"re(href="([^"]*)")re");
      std::smatch match;
      if (std::regex_search(instruction, match, link)) styleSheets.push_back(match[1]);
    }
  };

  // Finds references such as "url(#glow)".
  static void addUrls(const std::string& text, std::vector<std::string>& references) {
    static const std::regex url(R"(url\(['"]?([^'")]*)['"]?\))");
    for (std::sregex_iterator match(text.begin(), text.end(), url), end; match != end; ++match)
      references.push_back((*match)[1]);
  }

  // Reads a file and all files to which it refers. Their texts are added to `allTexts`.
  void readWithReferences(const fs::path& file) {
    const std::string text = readText(file);
    allTexts += text;
    pugi::xml_document document;
    const auto result = document.load_string(text.c_str(), pugi::parse_default | pugi::parse_pi);
    if (!result) throw std::runtime_error(file.string() + ": " + result.description());
    Walker walker;
    document.traverse(walker);
    idsOfFiles_[file] = walker.ids;  // before the references are checked, as they may lead back to this file

    for (const std::string& styleSheet : walker.styleSheets) {
      const std::string rules = readText(base_ / styleSheet);
      allTexts += rules;
      addUrls(rules, walker.references);
    }
    for (const std::string& reference : walker.references) check(file, reference);
  }

  // Reports a reference whose file or id doesn't exist. Reads the file if that hasn't been done yet.
  void check(const fs::path& from, const std::string& reference) {
    const size_t hash = reference.find('#');
    const std::string part = reference.substr(0, hash);
    const fs::path file = part.empty() ? drawing_ : base_ / part;
    const bool isValid = hash != std::string::npos && part.find("..") == std::string::npos;
    const bool isFound = isValid && fs::exists(file);
    if (isFound && !idsOfFiles_.contains(file)) readWithReferences(file);
    if (!isFound || !idsOfFiles_[file].contains(reference.substr(hash + 1)))
      faults.add(from.string() + ": '" + reference + "' isn't found");
  }

  const fs::path drawing_, base_;
  std::map<fs::path, std::set<std::string>> idsOfFiles_;
};

template <class T>
using Object = std::unique_ptr<T, decltype([](T* object) { g_object_unref(object); })>;

[[noreturn]] void fail(const fs::path& file, GError* error) {
  const std::string message = error ? error->message : "can't be drawn";
  if (error) g_error_free(error);
  throw std::runtime_error(file.string() + ": " + message);
}

}  // namespace

Drawing::Drawing(const fs::path& file) : file_(file) {
  References references(file);
  references.faults.throwIfAny();
  textWithParts_ = std::move(references.allTexts);

  pugi::xml_document document;
  document.load_string(readText(file).c_str());
  const pugi::xml_node svg = document.child("svg");
  std::istringstream viewBox(svg.attribute("viewBox").value());
  double left, top, boxWidth = 0, boxHeight = 0;
  viewBox >> left >> top >> boxWidth >> boxHeight;
  width_ = svg.attribute("width").as_double(boxWidth);
  height_ = svg.attribute("height").as_double(boxHeight);
}

Surface Drawing::render(int width, int height) const {
  const double properWidth = width_ * height / height_;
  if (std::abs(properWidth - width) > .5) {
    std::ostringstream fault;
    fault << file_.string() << ": is " << width_ << 'x' << height_ << ", not " << width << 'x' << height;
    throw std::runtime_error(fault.str());
  }
  Surface surface = newSurface(width, height);
  const std::unique_ptr<cairo_t, void (*)(cairo_t*)> canvas(cairo_create(surface.get()), cairo_destroy);
  draw(canvas.get(), 0, 0, width / width_);
  return surface;
}

void Drawing::draw(cairo_t* canvas, double x, double y, double scale) const {
  GError* error = nullptr;
  // References are relative to the folder of this file, which needn't exist.
  const Object<GFile> base(g_file_new_for_path((baseOf(file_) / "drawing.svg").c_str()));
  const std::string text = readText(file_);
  const Object<GInputStream> stream(g_memory_input_stream_new_from_data(text.data(), text.size(), nullptr));
  const Object<RsvgHandle> handle(
      rsvg_handle_new_from_stream_sync(stream.get(), base.get(), RSVG_HANDLE_FLAGS_NONE, nullptr, &error));
  if (!handle) fail(file_, error);
  const RsvgRectangle area{x, y, width_ * scale, height_ * scale};
  if (!rsvg_handle_render_document(handle.get(), canvas, &area, &error)) fail(file_, error);
}
