// Packs a shader with all of its variants:  pack_shader SOURCE.vert PACKAGE
//
// The source begins with lines that describe it:
//   //! entry 3584231070                          the number by which programs request it
//   //! switch USE_DIFFUSE USE_TEX2               macros; there is a variant for each set of defined ones
//   //! uniform 3697949316 MAT2X3 0 2 mproj       the name's hash, type, first register, their number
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

std::string number(std::uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

std::string section(const std::string& bytes) {
  return number(static_cast<std::uint32_t>(bytes.size())) + bytes;
}

// Returns a list of keys with the offsets of their data, followed by the data.
std::string table(const std::vector<std::pair<std::uint32_t, std::string>>& entries) {
  std::string head, body;
  for (const auto& [key, bytes] : entries) {
    head += number(key) + number(static_cast<std::uint32_t>(body.size()));
    body += bytes;
  }
  return head + body;
}

std::string counted(const std::vector<std::pair<std::uint32_t, std::string>>& entries) {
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
  std::vector<std::string> switches, notes;
  std::string code;
};

Source read(const std::string& file) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error("cannot read " + file);
  Source source;
  for (std::string line; std::getline(stream, line);) {
    std::istringstream words(line);
    std::string mark, kind;
    if (words >> mark >> kind && mark == "//!") {
      if (kind == "entry") {
        words >> source.entry;
      } else if (kind == "switch") {
        source.switches.assign(std::istream_iterator<std::string>(words), {});
      } else {
        source.notes.push_back(line.substr(4));
      }
    } else {
      source.code += line + "\n";
    }
  }
  return source;
}

std::string variant(const Source& source, std::uint32_t hash) {
  std::set<std::string> defined;
  std::string defines;
  for (std::size_t i = 0; i < source.switches.size(); ++i) {
    if (!(hash >> i & 1)) continue;
    defined.insert(source.switches[i]);
    defines += "#define " + source.switches[i] + "\n";
  }
  const auto holds = [&defined](const std::string& condition) {
    return condition.empty() ||
           (condition[0] == '!' ? !defined.contains(condition.substr(1)) : defined.contains(condition));
  };
  std::vector<std::pair<std::uint32_t, std::string>> bindings;
  std::string attributes, stages;
  for (const std::string& note : source.notes) {
    std::istringstream words(note);
    std::string kind, name, condition;
    std::uint32_t first = 0, index = 0, count = 0;
    words >> kind >> first;
    if (kind == "uniform") {
      words >> name >> index >> count;
      bindings.emplace_back(first, number(1) + number(typeNumber(name)) + number(index) + number(count));
    } else if (kind == "attribute") {
      words >> name >> condition;
      if (holds(condition)) attributes += {static_cast<char>(first), semanticNumber(name), 0};
    } else if (kind == "stage") {
      words >> condition;
      if (holds(condition)) stages += number(first) + number(0);
    } else {
      throw std::runtime_error("unknown note: " + note);
    }
  }
  std::string code = source.code;
  code.insert(code.find('\n') + 1, defines);  // after the #version line
  return number(static_cast<std::uint32_t>(bindings.size())) + section(table(bindings)) + section(code) +
         section("") + section(attributes) + section(stages);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) return std::fputs("usage: pack_shader SOURCE PACKAGE\n", stderr), 2;
  try {
    const std::string file = arguments[1];
    const Source source = read(file);
    std::vector<std::pair<std::uint32_t, std::string>> variants;
    for (std::uint32_t hash = 0; hash < 1u << source.switches.size(); ++hash) {
      variants.emplace_back(hash, variant(source, hash));
    }
    using gpu::PreShader3D;
    const std::uint32_t profile = file.ends_with(".vert") ? PreShader3D::PROFILE_VP : PreShader3D::PROFILE_FP;
    std::ofstream package(arguments[2], std::ios::binary);
    package << number(100) << counted({{source.entry, counted({{profile, counted(variants)}})}});
    if (!package.flush()) throw std::runtime_error("cannot write " + std::string(arguments[2]));
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "%s: %s\n", arguments[1], error.what()), 1;
  }
}
