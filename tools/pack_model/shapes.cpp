#include "shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <sstream>
#include <stdexcept>
#include <tuple>

#include "core/numbers.h"
#include "models/bezier_spline3d.h"

namespace packing {

namespace {

constexpr double defaultCrease = 40;

Vector3 at(const std::vector<double>& values, std::size_t first) {
  if (values.size() < first + 3) throw std::runtime_error("three numbers are needed");
  return {values[first], values[first + 1], values[first + 2]};
}

struct Corner {
  Vector3 pos;
  std::array<double, 2> uv{};
  std::array<int, 2> bones{};
  double weight = 1;
};

// Triangles whose normals are computed from their faces
class Soup {
 public:
  void triangle(const Corner& a, const Corner& b, const Corner& c) {
    const Vector3 normal = CrossProduct(b.pos - a.pos, c.pos - a.pos);
    if (normal.length() < 1e-12) return;  // the triangle has no area, as at a tip
    for (const Corner& corner : {a, b, c}) {
      corners_.push_back(corner);
      normals_.push_back(normal);
    }
  }
  void quad(const Corner& a, const Corner& b, const Corner& c, const Corner& d) {
    triangle(a, b, c);
    triangle(a, c, d);
  }

  // Faces share a normal if the angle between them is smaller than the crease.
  void addTo(Triangles& triangles, double crease) const {
    const auto key = [](Vector3 v) {
      const auto round = [](double value) { return std::llround(value * 1e5); };
      return std::tuple(round(v.x), round(v.y), round(v.z));
    };
    std::map<decltype(key({})), std::vector<std::size_t>> meeting;
    for (std::size_t i = 0; i < corners_.size(); ++i) meeting[key(corners_[i].pos)].push_back(i);
    const double limit = std::cos(core::radians(crease));
    std::map<std::tuple<decltype(key({})), decltype(key({})), double, double>, std::uint32_t> known;
    for (std::size_t i = 0; i < corners_.size(); ++i) {
      const auto& [pos, uv, bones, weight] = corners_[i];
      Vector3 normal;
      for (const std::size_t other : meeting[key(pos)]) {
        const Vector3 face = normals_[other];
        if (DotProduct(face.normalized(), normals_[i].normalized()) > limit) normal = normal + face;
      }
      normal = normal.normalized();
      const auto [place, isNew] = known.emplace(std::tuple(key(pos), key(normal), uv[0], uv[1]),
                                                static_cast<std::uint32_t>(triangles.vertices.size()));
      if (isNew) triangles.vertices.push_back({pos, normal, uv, bones, weight});
      triangles.indices.push_back(place->second);
    }
  }

 private:
  std::vector<Corner> corners_;
  std::vector<Vector3> normals_;
};

struct Region {  // the part of the texture that covers a shape
  explicit Region(const pugi::xml_node& shape) {
    const std::vector<double> given = numbers(shape.attribute("uv").value());
    if (given.size() == 4) std::ranges::copy(given, edges.begin());
  }
  std::array<double, 2> at(double u, double v) const {
    return {std::lerp(edges[0], edges[2], u), std::lerp(edges[1], edges[3], v)};
  }
  std::array<double, 4> edges{0, 0, 1, 1};
};

const Bone& boneOf(const Skeleton& skeleton, const std::string& name) {
  const auto bone = skeleton.find(name);
  if (bone == skeleton.end()) throw std::runtime_error("there is no bone " + name);
  return bone->second;
}

// Builds a box as a stack of rectangles. The bevel cuts off its corners and edges.
void addBox(const pugi::xml_node& shape, const Skeleton& skeleton, Soup& soup) {
  const Vector3 center = vectorOf(shape, "center"), half = vectorOf(shape, "size", {1, 1, 1}) * 0.5;
  const double bevel = shape.attribute("bevel").as_double();
  const std::string bone = shape.attribute("bone").value();
  const int hangsOn = bone.empty() ? 0 : boneOf(skeleton, bone).index;
  const Quaternion3D turn = rotationOf(shape);
  const Region region(shape);

  const auto corner = [&](Vector3 p, Vector3 facing) {
    const double x = p.x / half.x / 2 + 0.5, y = 0.5 - p.y / half.y / 2, z = p.z / half.z / 2 + 0.5;
    const double ax = std::abs(facing.x), ay = std::abs(facing.y), az = std::abs(facing.z);
    const auto uv = ay > ax && ay > az ? region.at(x, z)
                    : ax > az          ? region.at(facing.x > 0 ? 1 - z : z, y)
                                       : region.at(facing.z > 0 ? x : 1 - x, y);
    return Corner{Quaternion3D::RotatePoint(turn, p) + center, uv, {hangsOn, hangsOn}};
  };
  const auto polygon = [&](const std::vector<Vector3>& points) {
    const Vector3 facing = CrossProduct(points[1] - points[0], points[2] - points[0]).normalized();
    for (std::size_t i = 2; i < points.size(); ++i)
      soup.triangle(corner(points[0], facing), corner(points[i - 1], facing), corner(points[i], facing));
  };
  const auto ring = [&](double y, double inset) {  // the corners, counter-clockwise as seen from above
    const double x = half.x - inset, z = half.z - inset, cut = bevel;
    if (bevel <= 0) return std::vector<Vector3>{{x, y, z}, {x, y, -z}, {-x, y, -z}, {-x, y, z}};
    return std::vector<Vector3>{{x, y, z - cut},  {x, y, cut - z},  {x - cut, y, -z}, {cut - x, y, -z},
                                {-x, y, cut - z}, {-x, y, z - cut}, {cut - x, y, z},  {x - cut, y, z}};
  };
  std::vector<std::vector<Vector3>> rings{ring(-half.y, bevel), ring(half.y, bevel)};
  if (bevel > 0) rings.insert(rings.begin() + 1, {ring(bevel - half.y, 0), ring(half.y - bevel, 0)});
  for (std::size_t i = 1; i < rings.size(); ++i) {
    const auto &below = rings[i - 1], &above = rings[i];
    for (std::size_t k = 0; k < below.size(); ++k) {
      const std::size_t next = (k + 1) % below.size();
      polygon({below[k], below[next], above[next], above[k]});
    }
  }
  polygon(rings.back());
  polygon({rings.front().rbegin(), rings.front().rend()});
}

struct Ring {
  double place, side, front;
};

std::vector<Ring> ringsOf(const std::string& text) {
  std::vector<Ring> rings;
  std::size_t begin = 0;
  while ((begin = text.find_first_not_of(" \n", begin)) != text.npos) {
    const std::size_t end = std::min(text.find_first_of(" \n", begin), text.size());
    const std::vector<double> values = numbers(text.substr(begin, end - begin));
    if (values.size() < 2) throw std::runtime_error("a ring has to be place:radius or place:side/front");
    rings.push_back({values[0], values[1], values.back()});
    begin = end;
  }
  if (rings.size() < 2) throw std::runtime_error("at least two rings are needed");
  return rings;
}

void addRings(const pugi::xml_node& shape, const Skeleton& skeleton, Soup& soup) {
  std::vector<Vector3> line;
  std::vector<int> bones;
  std::istringstream names(shape.attribute("bones").value());
  for (std::string name; names >> name;) {
    const Bone& bone = boneOf(skeleton, name);
    line.push_back(bone.tm.extractTranslation());
    bones.push_back(bone.index);
  }
  if (shape.attribute("bone")) bones = {boneOf(skeleton, shape.attribute("bone").value()).index};
  const std::vector<double> points = numbers(shape.attribute("points").value());
  for (std::size_t i = 0; i + 3 <= points.size(); i += 3) line.push_back(at(points, i));
  if (shape.attribute("tip")) line.push_back(line.back() + vectorOf(shape, "tip"));
  if (line.size() < 2) throw std::runtime_error("rings need a line");

  const int sides = shape.attribute("sides").as_int(16);
  const double edge = shape.attribute("edge").as_double(1), soft = shape.attribute("soft").as_double(0.3);
  const double arc = core::radians(shape.attribute("arc").as_double(360));
  const int corners = shape.attribute("arc") ? sides + 1 : sides;  // a full ring ends at its first corner
  const Quaternion3D turn = rotationOf(shape);
  const Region region(shape);
  const std::vector<Ring> rings = ringsOf(shape.attribute("radii").value());

  const bool smooth = shape.attribute("smooth").as_bool();
  const auto centerAt = [&](double place) {
    const int last = static_cast<int>(line.size()) - 1,
              here = std::clamp(static_cast<int>(std::floor(place)), 0, last - 1);
    const Vector3 a = line[here], b = line[here + 1];
    const double t = place - here;
    if (!smooth) return core::Lerp(a, b, t);
    models::BezierFunction3D curve;
    curve.setFromEnds(a, (b - line[std::max(0, here - 1)]) * 0.5, b,
                      (line[std::min(last, here + 2)] - a) * 0.5);
    return curve.getValue(t);
  };
  const auto hang = [&](Corner& corner, double place) {
    if (bones.empty()) return;
    const int last = static_cast<int>(bones.size()) - 1;
    const int joint = std::clamp(static_cast<int>(std::lround(place)), 0, last);
    corner.bones = {bones[joint], bones[std::max(0, joint - 1)]};
    corner.weight = core::scurve(std::clamp(0.5 + (place - joint) / soft / 2, 0., 1.));
  };
  // Returns a corner of a ring. Its steps go around the line: from the back along one side to the front, and
  // along the other side to the back again.
  const auto corner = [&](std::size_t i, int step) {
    const auto& [place, side, front] = rings[i];
    // The line's direction is measured over a short distance, so that a ring at a bend faces halfway between
    // both directions.
    constexpr double little = 1e-3;
    const Vector3 along = (centerAt(place + little) - centerAt(place - little)).normalized();
    const Vector3 ahead =
        vectorOf(shape, "front", std::abs(along.z) > 0.9 ? Vector3{0, 1, 0} : Vector3{0, 0, 1});
    const Vector3 b = core::ProjectToPlane(ahead, along).normalized(), a = CrossProduct(along, b);
    const double angle = arc * (double(step % corners) / sides - 0.5);
    const auto squared = [edge](double value) {
      return std::copysign(std::pow(std::abs(value), edge), value);
    };
    const Vector3 out = a * (side * squared(std::sin(angle))) + b * (front * squared(std::cos(angle)));
    const double v = (rings.back().place - place) / (rings.back().place - rings.front().place);
    Corner made{Quaternion3D::RotatePoint(turn, centerAt(place) + out - line[0]) + line[0],
                region.at(double(step) / corners, v)};
    hang(made, place);
    return made;
  };
  for (std::size_t i = 1; i < rings.size(); ++i) {
    for (int k = 0; k < corners; ++k)
      soup.quad(corner(i - 1, k), corner(i - 1, k + 1), corner(i, k + 1), corner(i, k));
  }
  const auto close = [&](std::size_t i, bool top) {
    Corner middle = corner(i, 0);
    middle.pos = {};
    for (int k = 0; k < corners; ++k) middle.pos = middle.pos + corner(i, k).pos * (1. / corners);
    for (int k = 0; k < corners; ++k) {
      const Corner first = corner(i, k), second = corner(i, k + 1);
      top ? soup.triangle(middle, first, second) : soup.triangle(middle, second, first);
    }
  };
  close(0, false);
  close(rings.size() - 1, true);
}

void addSheet(const pugi::xml_node& shape, Soup& soup) {
  const Vector3 corner = vectorOf(shape, "corner"), across = vectorOf(shape, "across"),
                down = vectorOf(shape, "down");
  const std::vector<double> cells = numbers(shape.attribute("cells").as_string("1 1"));
  const int columns = static_cast<int>(cells.at(0)), rows = static_cast<int>(cells.at(1));
  const Region region(shape);
  const auto at = [&](int column, int row) {
    const double u = double(column) / columns, v = double(row) / rows;
    return Corner{corner + across * u + down * v, region.at(u, v)};
  };
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column)
      soup.quad(at(column, row), at(column, row + 1), at(column + 1, row + 1), at(column + 1, row));
  }
}

}  // namespace

Triangles buildShapes(const pugi::xml_node& chunk, const Skeleton& skeleton) {
  Triangles triangles;
  for (const pugi::xml_node shape : chunk.children()) {
    const std::string kind = shape.name();
    Soup soup;
    if (kind == "box") {
      addBox(shape, skeleton, soup);
    } else if (kind == "rings") {
      addRings(shape, skeleton, soup);
    } else if (kind == "sheet") {
      addSheet(shape, soup);
    } else {
      throw std::runtime_error("there is no shape " + kind);
    }
    soup.addTo(triangles, shape.attribute("crease").as_double(defaultCrease));
  }
  return triangles;
}

std::vector<double> numbers(const std::string& text) {
  std::vector<double> values;
  for (const char* place = text.c_str(); *place;) {
    char* end = nullptr;
    const double value = std::strtod(place, &end);
    if (end == place) {
      ++place;
    } else {
      values.push_back(value);
      place = end;
    }
  }
  return values;
}

Vector3 vectorOf(const pugi::xml_node& node, const char* attribute, Vector3 otherwise) {
  const pugi::xml_attribute given = node.attribute(attribute);
  return given ? at(numbers(given.value()), 0) : otherwise;
}

Quaternion3D rotationOf(const pugi::xml_node& node) {
  const Vector3 angles = vectorOf(node, node.attribute("ANGLES") ? "ANGLES" : "angles");
  return Quaternion3D().setFromEuler(core::radians(angles.y), core::radians(angles.z),
                                     core::radians(angles.x));
}

}  // namespace packing
