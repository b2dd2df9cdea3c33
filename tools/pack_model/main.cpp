// Packs a model or an animation: pack_model SOURCE.xml FILE
// model_writer.h and animation_writer.h describe the sources.
#include <cstdio>
#include <filesystem>

#include "animation_writer.h"
#include "model_writer.h"
#include "runtime/file.h"

namespace {

pugi::xml_document read(const std::filesystem::path& file) {
  pugi::xml_document document;
  const pugi::xml_parse_result result = document.load_file(file.c_str());
  if (!result) throw std::runtime_error(file.string() + ": " + result.description());
  return document;
}

// Packs the source of a model or an animation.
std::string pack(const std::filesystem::path& file) {
  const pugi::xml_document source = read(file);
  const pugi::xml_node root = source.document_element();
  const bool isAnimation = root.name() == std::string_view("ANIMATION");
  if (!isAnimation) return packing::packModel(source);

  const std::string modelName = root.attribute("MODEL").value();  // such as "knight.xml", in the same folder
  const pugi::xml_document model = read(file.parent_path() / modelName);
  return packing::packAnimation(source, model);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: pack_model SOURCE.xml FILE\n", stderr);
    return 2;
  }
  try {
    const std::string packed = pack(arguments[1]);
    runtime::writeFile(arguments[2], packed);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1], error.what());
    return 1;
  }
}
