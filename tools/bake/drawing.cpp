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
  fs::path folder = drawing.parent_path();
  while (!fs::exists(folder / "parts") && folder.has_relative_path()) folder = folder.parent_path();
  return folder.has_relative_path() ? folder : drawing.parent_path();
}

// librsvg silently leaves out what it can't find, so every reference is checked here. It also resolves
// references within parts from the base folder: a part names its own shapes as "parts/helm.svg#visor".
class References {
 public:
  explicit References(const fs::path& drawing) : drawing_(drawing), base_(baseOf(drawing)) { visit(drawing); }

  std::string source;
  Faults faults;

 private:
  struct Ids : pugi::xml_tree_walker {
    std::set<std::string> ids;
    std::vector<std::string> references, styles;  // "#id" or "file#id"; files

    bool for_each(pugi::xml_node& node) override {
      static const std::regex style(R"re(href="([^"]*)")re");
      const std::string instruction = node.type() == pugi::node_pi ? node.value() : "";
      if (std::smatch match; std::regex_search(instruction, match, style)) styles.push_back(match[1]);
      for (const pugi::xml_attribute& attribute : node.attributes()) {
        const std::string name = attribute.name(), value = attribute.value();
        if (name == "id") ids.insert(value);
        if (name == "href" || name == "xlink:href") references.push_back(value);
        addUrls(value, references);
      }
      return true;
    }
  };

  static void addUrls(const std::string& text, std::vector<std::string>& references) {
    static const std::regex url(R"(url\(['"]?([^'")]*)['"]?\))");
    for (std::sregex_iterator i(text.begin(), text.end(), url), end; i != end; ++i)
      references.push_back((*i)[1]);
  }

  // Returns the ids that a file defines. The first time, also reads everything that it refers to.
  const std::set<std::string>& visit(const fs::path& file) {
    if (const auto known = seen_.find(file); known != seen_.end()) return known->second;
    std::set<std::string>& ids = seen_[file];

    const std::string text = readText(file);
    source += text;
    pugi::xml_document document;
    if (const auto result = document.load_string(text.c_str(), pugi::parse_default | pugi::parse_pi); !result)
      throw std::runtime_error(file.string() + ": " + result.description());
    Ids walker;
    document.traverse(walker);
    ids = walker.ids;
    for (const std::string& style : walker.styles) {
      const std::string rules = readText(base_ / style);
      source += rules;
      addUrls(rules, walker.references);
    }
    for (const std::string& reference : walker.references) follow(file, reference);
    return ids;
  }

  void follow(const fs::path& from, const std::string& reference) {
    const size_t mark = reference.find('#');
    const std::string part = reference.substr(0, mark);
    const fs::path file = part.empty() ? drawing_ : base_ / part;
    if (part.find("..") != std::string::npos || mark == std::string::npos || !fs::exists(file) ||
        !visit(file).contains(reference.substr(mark + 1)))
      faults.add(from.string() + ": '" + reference + "' isn't found");
  }

  const fs::path drawing_, base_;
  std::map<fs::path, std::set<std::string>> seen_;
};

struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Object = std::unique_ptr<T, Unref>;

[[noreturn]] void fail(const fs::path& file, GError* error) {
  const std::string message = error ? error->message : "can't be drawn";
  if (error) g_error_free(error);
  throw std::runtime_error(file.string() + ": " + message);
}

}  // namespace

Surface newSurface(int width, int height) {
  return Surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height));
}

Drawing::Drawing(const fs::path& file) : file_(file) {
  References references(file);
  references.faults.raise();
  source_ = std::move(references.source);

  pugi::xml_document document;
  document.load_string(source_.c_str(), pugi::parse_default | pugi::parse_fragment);
  const pugi::xml_node svg = document.child("svg");
  std::istringstream box(svg.attribute("viewBox").value());
  double left, top;
  box >> left >> top >> width_ >> height_;
  width_ = svg.attribute("width").as_double(width_);
  height_ = svg.attribute("height").as_double(height_);
}

Surface Drawing::render(int width, int height) const {
  if (std::abs(width_ * height / height_ - width) > .5) {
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
  const Object<GFile> base(g_file_new_for_path((baseOf(file_) / "drawing.svg").c_str()));
  const std::string text = readText(file_);
  const Object<GInputStream> stream(g_memory_input_stream_new_from_data(text.data(), text.size(), nullptr));
  const Object<RsvgHandle> handle(
      rsvg_handle_new_from_stream_sync(stream.get(), base.get(), RSVG_HANDLE_FLAGS_NONE, nullptr, &error));
  if (!handle) fail(file_, error);
  const RsvgRectangle area{x, y, width_ * scale, height_ * scale};
  if (!rsvg_handle_render_document(handle.get(), canvas, &area, &error)) fail(file_, error);
}
