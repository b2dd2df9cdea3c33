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

// Returns the folder to which references are relative: the nearest one above the drawing that contains a
// folder "parts".
fs::path baseOf(const fs::path& drawing) {
  fs::path folder = drawing.parent_path();
  while (folder.has_relative_path()) {  // "/" has none
    if (fs::exists(folder / "parts")) return folder;
    folder = folder.parent_path();
  }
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
  Faults faults;         // parts and colours that are missing

 private:
  // Collects the ids and references of an SVG file.
  struct Walker : pugi::xml_tree_walker {
    std::set<std::string> ids;
    std::vector<std::string> references;  // such as "#visor" or "parts/helm.svg#visor"
    std::vector<std::string> styleSheets;

    // Called for each node of the file. Returns true to continue with the next one.
    bool for_each(pugi::xml_node& node) override {
      const bool isInstruction = node.type() == pugi::node_pi;
      if (isInstruction) addStyleSheet(node.value());
      for (const pugi::xml_attribute& attribute : node.attributes()) {
        const std::string name = attribute.name();
        const std::string value = attribute.value();
        if (name == "id") ids.insert(value);
        if (name == "href" || name == "xlink:href") references.push_back(value);
        addUrls(value, references);
      }
      return true;
    }

    // `instruction` is such as `type="text/css" href="parts/card.css"`.
    void addStyleSheet(const std::string& instruction) {
      static const std::regex link(R"re(href="([^"]*)")re");
      std::smatch match;
      if (std::regex_search(instruction, match, link)) styleSheets.push_back(match[1]);
    }
  };

  // Finds references such as "url(#glow)", and adds them without "url()".
  static void addUrls(const std::string& text, std::vector<std::string>& references) {
    static const std::regex url(R"(url\(['"]?([^'")]*)['"]?\))");
    const std::sregex_iterator end;
    for (std::sregex_iterator match(text.begin(), text.end(), url); match != end; ++match) {
      references.push_back((*match)[1]);
    }
  }

  // Reads a file and all files to which it refers. Their texts are added to `allTexts`.
  void readWithReferences(const fs::path& file) {
    const std::string text = readText(file);
    allTexts += text;
    pugi::xml_document document;
    // `parse_pi` keeps the instructions that name style sheets.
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
    // Calls this function again for each file that hasn't been read yet.
    for (const std::string& reference : walker.references) checkReference(file, reference);
  }

  // Reports a reference whose file or id doesn't exist. Reads the file if that hasn't been done yet.
  void checkReference(const fs::path& from, const std::string& reference) {
    const bool isFound = findReference(reference);
    if (!isFound) faults.add(from.string() + ": '" + reference + "' isn't found");
  }

  // `reference` is such as "parts/helm.svg#visor", or "#visor" for a part of the drawing itself.
  bool findReference(const std::string& reference) {
    const size_t hash = reference.find('#');
    if (hash == std::string::npos) return false;
    const std::string part = reference.substr(0, hash);
    const std::string id = reference.substr(hash + 1);
    const bool leavesFolder = part.find("..") != std::string::npos;  // librsvg doesn't allow that
    if (leavesFolder) return false;

    const fs::path file = part.empty() ? drawing_ : base_ / part;
    if (!fs::exists(file)) return false;
    const bool isRead = idsOfFiles_.contains(file);
    if (!isRead) readWithReferences(file);
    return idsOfFiles_[file].contains(id);
  }

  const fs::path drawing_;
  const fs::path base_;  // the folder to which references are relative
  std::map<fs::path, std::set<std::string>> idsOfFiles_;
};

// An object of the graphics library, which is released automatically
template <class T>
using Object = std::unique_ptr<T, decltype([](T* object) { g_object_unref(object); })>;

// Throws an error of the graphics library. `error` may be null.
[[noreturn]] void fail(const fs::path& file, GError* error) {
  const std::string message = error ? error->message : "can't be drawn";
  if (error) g_error_free(error);
  throw std::runtime_error(file.string() + ": " + message);
}

}  // namespace

Drawing::Drawing(const fs::path& file) : file_(file) {
  References references(file);
  references.faults.throwIfAny();
  textWithParts_ = references.allTexts;

  pugi::xml_document document;
  document.load_string(readText(file).c_str());
  const pugi::xml_node svg = document.child("svg");
  std::istringstream viewBox(svg.attribute("viewBox").value());  // such as "0 0 80 60"
  double left, top;
  double boxWidth = 0;
  double boxHeight = 0;
  viewBox >> left >> top >> boxWidth >> boxHeight;
  // A drawing without a width and height is as large as its view box.
  width_ = svg.attribute("width").as_double(boxWidth);
  height_ = svg.attribute("height").as_double(boxHeight);
}

Surface Drawing::render(int width, int height) const {
  const double properWidth = width_ * height / height_;  // without distortion
  const bool isDistorted = std::abs(properWidth - width) > .5;
  if (isDistorted) {
    std::ostringstream fault;
    fault << file_.string() << ": is " << width_ << 'x' << height_ << ", not " << width << 'x' << height;
    throw std::runtime_error(fault.str());
  }

  Surface surface = newSurface(width, height);
  const std::unique_ptr<cairo_t, void (*)(cairo_t*)> canvas(cairo_create(surface.get()), cairo_destroy);
  draw(canvas.get(), /*x=*/0, /*y=*/0, /*scale=*/width / width_);
  return surface;
}

void Drawing::draw(cairo_t* canvas, double x, double y, double scale) const {
  GError* error = nullptr;
  // librsvg resolves references from the folder of this file, but never reads the file. It needn't exist.
  const fs::path anyFileInBase = baseOf(file_) / "drawing.svg";
  const Object<GFile> base(g_file_new_for_path(anyFileInBase.c_str()));
  const std::string text = readText(file_);
  const Object<GInputStream> stream(g_memory_input_stream_new_from_data(text.data(), text.size(), nullptr));
  const Object<RsvgHandle> handle(
      rsvg_handle_new_from_stream_sync(stream.get(), base.get(), RSVG_HANDLE_FLAGS_NONE, nullptr, &error));
  if (!handle) fail(file_, error);

  const RsvgRectangle area{x, y, width_ * scale, height_ * scale};
  const bool isDrawn = rsvg_handle_render_document(handle.get(), canvas, &area, &error);
  if (!isDrawn) fail(file_, error);
}
