// Packs a shader with all of its variants:  pack_shader SOURCE.vert PACKAGE
//
// The source begins with lines that describe it:
//   //! entry 3584231070                          the number by which programs request it
//   //! switch USE_DIFFUSE USE_TEX2               macros; there is a variant for each set of defined ones
//   //! uniform 3697949316 MAT2X3 0 2 mproj       the name's hash, type, first register, their number, name
//   //! attribute 0 XYZRHW                        a vertex stream and its content
//   //! stage 1                                   a texture that is sampled
// If an attribute or a stage ends with SWITCH or !SWITCH, only variants with or without that switch have it.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "gpu/shader_package.h"

namespace {

// The binary form of numbers in the package
std::string number(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

// Returns the bytes after their number.
std::string section(const std::string& bytes) {
  return number(static_cast<std::uint32_t>(bytes.size())) + bytes;
}

using Entries = std::vector<std::pair<std::uint32_t, std::string>>;  // keys and data

// Returns a list of keys with the offsets of their data, followed by the data.
std::string table(const Entries& entries) {
  std::string keysAndOffsets, data;
  for (const auto& [key, bytes] : entries) {
    keysAndOffsets += number(key) + number(static_cast<std::uint32_t>(data.size()));
    data += bytes;
  }
  return keysAndOffsets + data;
}

std::string tableWithCount(const Entries& entries) {
  return number(static_cast<std::uint32_t>(entries.size())) + table(entries);
}

std::uint32_t typeNumber(const std::string& name) {
  const std::vector<std::string> names{"FLOAT", "VEC2", "VEC3",   "VEC4",      "MAT2",        "MAT2X3",
                                       "MAT3",  "MAT4", "MAT3X4", "SAMPLER2D", "SAMPLERCUBE", "VEC4_ARRAY"};
  const auto found = std::find(names.begin(), names.end(), name);
  if (found == names.end()) throw std::runtime_error("unknown type " + name);
  return static_cast<std::uint32_t>(found - names.begin());
}

char semanticNumber(const std::string& name) {
  for (char semantic = 0; semantic <= static_cast<char>(gpu::VertexAttributeSemantic::XYZRHW); ++semantic) {
    if (gpu::nameOf(static_cast<gpu::VertexAttributeSemantic>(semantic)) == name) return semantic;
  }
  throw std::runtime_error("unknown attribute " + name);
}

struct Source {
  std::uint32_t entry = 0;
  std::vector<std::string> switches;
  std::vector<std::string> bindings;  // the descriptions of uniforms, attributes and stages
  std::string code;
};

Source read(const std::string& file) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error("cannot read " + file);
  Source source;
  for (std::string line; std::getline(stream, line);) {
    std::istringstream words(line);
    std::string mark, kind;
    const bool isDescription = words >> mark >> kind && mark == "//!";
    if (!isDescription) {
      source.code += line + "\n";
    } else if (kind == "entry") {
      words >> source.entry;
    } else if (kind == "switch") {
      source.switches.assign(std::istream_iterator<std::string>(words), {});
    } else {
      source.bindings.push_back(line.substr(4));
    }
  }
  return source;
}

// Returns the switches that are defined in a variant. Each bit of its number stands for a switch.
std::set<std::string> switchesOf(const Source& source, std::uint32_t variant) {
  std::set<std::string> defined;
  for (std::size_t i = 0; i < source.switches.size(); ++i) {
    const bool isDefined = variant >> i & 1;
    if (isDefined) defined.insert(source.switches[i]);
  }
  return defined;
}

// `condition` is "", SWITCH or !SWITCH.
bool isMet(const std::string& condition, const std::set<std::string>& switches) {
  if (condition.empty()) return true;
  if (condition[0] == '!') return !switches.contains(condition.substr(1));
  return switches.contains(condition);
}

// Returns the code with the definitions of these switches after its #version line.
std::string codeWith(const std::set<std::string>& switches, const Source& source) {
  std::string defines;
  for (const std::string& name : source.switches)
    if (switches.contains(name)) defines += "#define " + name + "\n";
  std::string code = source.code;
  code.insert(code.find('\n') + 1, defines);
  return code;
}

// Packs a variant: the number of uniforms, and then five sections, each after its size in bytes. They contain
// the uniforms, the code, constants, the attributes (3 bytes each) and the stages (two numbers each).
std::string packVariant(const Source& source, std::uint32_t variant) {
  constexpr std::uint32_t uniformMark = 1;                   // each uniform begins with it
  constexpr std::uint32_t unusedType = 0, unusedOffset = 0;  // parts of the format that programs skip
  const std::set<std::string> switches = switchesOf(source, variant);
  Entries uniforms;
  std::string attributes, stages;
  for (const std::string& binding : source.bindings) {
    std::istringstream words(binding);
    std::string kind, content, condition;
    std::uint32_t key = 0;  // a uniform's hash, or the index of an attribute or stage
    words >> kind >> key;
    if (kind == "uniform") {  // such as "uniform 3697949316 MAT2X3 0 2 mproj", whose name isn't packed
      std::uint32_t firstRegister = 0, numRegisters = 0;
      words >> content >> firstRegister >> numRegisters;
      uniforms.emplace_back(key, number(uniformMark) + number(typeNumber(content)) + number(firstRegister) +
                                     number(numRegisters));
    } else if (kind == "attribute") {  // such as "attribute 1 NORMAL !MORPHED"
      words >> content >> condition;
      if (isMet(condition, switches))
        attributes += {static_cast<char>(key), semanticNumber(content), unusedType};
    } else if (kind == "stage") {  // such as "stage 0 TEXTURED"
      words >> condition;
      if (isMet(condition, switches)) stages += number(key) + number(unusedOffset);
    } else {
      throw std::runtime_error("unknown note: " + binding);
    }
  }
  const std::string constants;  // none, because the code contains its own
  return number(static_cast<std::uint32_t>(uniforms.size())) + section(table(uniforms)) +
         section(codeWith(switches, source)) + section(constants) + section(attributes) + section(stages);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: pack_shader SOURCE PACKAGE\n", stderr);
    return 2;
  }
  try {
    const std::string file = arguments[1];
    const Source source = read(file);
    Entries variants;
    for (std::uint32_t variant = 0; variant < 1u << source.switches.size(); ++variant)
      variants.emplace_back(variant, packVariant(source, variant));

    // Nested tables lead from an entry to a profile, and from there to a variant.
    using gpu::PreShader3D;
    const std::uint32_t profile = file.ends_with(".vert") ? PreShader3D::PROFILE_VP : PreShader3D::PROFILE_FP;
    const std::string profiles = tableWithCount({{profile, tableWithCount(variants)}});
    constexpr std::uint32_t formatMark = 100;
    std::ofstream package(arguments[2], std::ios::binary);
    package << number(formatMark) << tableWithCount({{source.entry, profiles}});
    if (!package.flush()) throw std::runtime_error("cannot write " + std::string(arguments[2]));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1], error.what());
    return 1;
  }
}
