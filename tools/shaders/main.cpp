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
#include <set>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "gpu/shader_package.h"

namespace {

// Returns the binary form of a number in the package: four bytes.
std::string number(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

// Returns the bytes, with their number before them.
std::string section(const std::string& bytes) {
  const auto size = static_cast<std::uint32_t>(bytes.size());
  return number(size) + bytes;
}

using Entries = std::vector<std::pair<std::uint32_t, std::string>>;  // keys and data

// Returns a list of keys with the offsets of their data, followed by the data.
std::string table(const Entries& entries) {
  std::string keysAndOffsets;
  std::string data;
  for (const auto& [key, bytes] : entries) {
    const auto offset = static_cast<std::uint32_t>(data.size());
    keysAndOffsets += number(key) + number(offset);
    data += bytes;
  }
  return keysAndOffsets + data;
}

std::string tableWithCount(const Entries& entries) {
  const auto count = static_cast<std::uint32_t>(entries.size());
  return number(count) + table(entries);
}

// Returns the number that the package uses for the type of a uniform.
std::uint32_t typeNumber(const std::string& name) {
  const std::vector<std::string> names{"FLOAT", "VEC2", "VEC3",   "VEC4",      "MAT2",        "MAT2X3",
                                       "MAT3",  "MAT4", "MAT3X4", "SAMPLER2D", "SAMPLERCUBE", "VEC4_ARRAY"};
  const auto found = std::find(names.begin(), names.end(), name);
  if (found == names.end()) throw std::runtime_error("unknown type " + name);
  return static_cast<std::uint32_t>(found - names.begin());
}

// Returns the number of a vertex attribute's content, such as "NORMAL".
char semanticNumber(const std::string& name) {
  using gpu::VertexAttributeSemantic;
  constexpr char last = static_cast<char>(VertexAttributeSemantic::XYZRHW);
  for (char i = 0; i <= last; ++i) {
    const auto semantic = static_cast<VertexAttributeSemantic>(i);
    if (gpu::nameOf(semantic) == name) return i;
  }
  throw std::runtime_error("unknown attribute " + name);
}

// A source file. The comment at the top explains its descriptions.
struct Source {
  std::uint32_t entry = 0;
  std::vector<std::string> switches;
  std::vector<std::string> bindings;  // the descriptions of uniforms, attributes and stages
  std::string code;
};

// Reads a shader's code, and the descriptions in it, which are lines such as "//! switch TEXTURED".
Source read(const std::string& file) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error("cannot read " + file);
  Source source;
  std::string line;
  while (std::getline(stream, line)) {
    std::istringstream words(line);
    std::string mark, kind;
    words >> mark >> kind;
    const bool isDescription = mark == "//!" && !kind.empty();
    if (!isDescription) {
      source.code += line + "\n";
    } else if (kind == "entry") {
      words >> source.entry;
    } else if (kind == "switch") {
      source.switches.clear();
      std::string name;
      while (words >> name) source.switches.push_back(name);
    } else {
      const std::string binding = line.substr(4);  // without "//! "
      source.bindings.push_back(binding);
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
  std::string definitions;
  for (const std::string& name : source.switches) {
    if (switches.contains(name)) definitions += "#define " + name + "\n";
  }
  std::string code = source.code;
  const std::size_t secondLine = code.find('\n') + 1;
  code.insert(secondLine, definitions);
  return code;
}

// What a variant binds, in the form of the package
struct PackedBindings {
  Entries uniforms;
  std::string attributes;  // 3 bytes each
  std::string stages;      // two numbers each
};

// Adds a binding to those of a variant, unless its condition isn't met.
void addBinding(const std::string& binding, const std::set<std::string>& switches, PackedBindings& packed) {
  constexpr std::uint32_t uniformMark = 1;  // each uniform begins with it
  constexpr std::uint32_t unusedType = 0;   // parts of the format that programs skip
  constexpr std::uint32_t unusedOffset = 0;
  std::istringstream words(binding);
  std::string kind, content, condition;
  std::uint32_t key = 0;  // a uniform's hash, or the index of an attribute or stage
  words >> kind >> key;
  if (kind == "uniform") {  // such as "uniform 3697949316 MAT2X3 0 2 mproj", whose name isn't packed
    std::uint32_t firstRegister = 0;
    std::uint32_t numRegisters = 0;
    words >> content >> firstRegister >> numRegisters;
    const std::string uniform =
        number(uniformMark) + number(typeNumber(content)) + number(firstRegister) + number(numRegisters);
    packed.uniforms.emplace_back(key, uniform);
  } else if (kind == "attribute") {  // such as "attribute 1 NORMAL !MORPHED"
    words >> content >> condition;
    if (!isMet(condition, switches)) return;
    packed.attributes += {static_cast<char>(key), semanticNumber(content), unusedType};
  } else if (kind == "stage") {  // such as "stage 0 TEXTURED"
    words >> condition;
    if (!isMet(condition, switches)) return;
    packed.stages += number(key) + number(unusedOffset);
  } else {
    throw std::runtime_error("unknown note: " + binding);
  }
}

// Packs a variant: the number of uniforms, and then five sections, each after its size in bytes. They contain
// the uniforms, the code, constants, the attributes and the stages.
std::string packVariant(const Source& source, std::uint32_t variant) {
  const std::set<std::string> switches = switchesOf(source, variant);
  PackedBindings bindings;
  for (const std::string& binding : source.bindings) addBinding(binding, switches, bindings);

  const std::string constants;  // none, because the code contains its own
  std::string packed = number(static_cast<std::uint32_t>(bindings.uniforms.size()));
  packed += section(table(bindings.uniforms));
  packed += section(codeWith(switches, source));
  packed += section(constants);
  packed += section(bindings.attributes);
  packed += section(bindings.stages);
  return packed;
}

// Returns the whole package. Nested tables lead from an entry to a profile, and from there to a variant.
std::string pack(const Source& source, std::uint32_t profile) {
  const std::uint32_t numVariants = 1u << source.switches.size();  // one for each set of switches
  Entries variants;
  for (std::uint32_t variant = 0; variant < numVariants; ++variant) {
    variants.emplace_back(variant, packVariant(source, variant));
  }
  const std::string profiles = tableWithCount({{profile, tableWithCount(variants)}});
  constexpr std::uint32_t formatMark = 100;
  return number(formatMark) + tableWithCount({{source.entry, profiles}});
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("usage: pack_shader SOURCE PACKAGE\n", stderr);
    return 2;
  }
  try {
    const std::string sourceFile = arguments[1];
    const std::string packageFile = arguments[2];
    const bool isVertexShader = sourceFile.ends_with(".vert");
    const std::uint32_t profile =
        isVertexShader ? gpu::PreShader3D::PROFILE_VP : gpu::PreShader3D::PROFILE_FP;
    const std::string package = pack(read(sourceFile), profile);

    std::ofstream stream(packageFile, std::ios::binary);
    stream << package;
    stream.flush();
    if (!stream) throw std::runtime_error("cannot write " + packageFile);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1], error.what());
    return 1;
  }
}
