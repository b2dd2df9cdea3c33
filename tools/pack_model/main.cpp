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

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: pack_model SOURCE.xml FILE\n", stderr);
    return 2;
  }
  try {
    const std::filesystem::path file = arguments[1];
    const pugi::xml_document source = read(file);
    const pugi::xml_node root = source.document_element();
    if (root.name() == std::string("ANIMATION")) {
      const pugi::xml_document model = read(file.parent_path() / root.attribute("MODEL").value());
      runtime::writeFile(arguments[2], packing::packAnimation(source, model));
    } else {
      runtime::writeFile(arguments[2], packing::packModel(source));
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1], error.what());
    return 1;
  }
}
