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

Vector3 vectorFrom(const std::vector<double>& values, std::size_t first) {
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
    const bool hasArea = normal.length() >= 1e-12;  // not at a tip, where corners are in the same place
    if (!hasArea) return;
    for (const Corner& corner : {a, b, c}) corners_.push_back({corner, normal});
  }
  void quad(const Corner& a, const Corner& b, const Corner& c, const Corner& d) {
    triangle(a, b, c);
    triangle(a, c, d);
  }

  // Edges look sharp if the angle between their faces is larger than the crease, in degrees. Faces that meet
  // at smaller angles share a normal. Equal vertices are only added once.
  void addTo(Triangles& triangles, double crease) const {
    std::map<Key, std::vector<TriangleCorner>> cornersByPlace;
    for (const TriangleCorner& corner : corners_) cornersByPlace[keyOf(corner.pos)].push_back(corner);

    const double creaseCosine = std::cos(core::radians(crease));
    // By place, normal and texture. Corners of a shape that share a place also follow the same bones.
    std::map<std::tuple<Key, Key, std::array<double, 2>>, std::uint32_t> vertexIndices;
    for (const TriangleCorner& corner : corners_) {
      const Vector3 normal = smoothNormal(corner, cornersByPlace[keyOf(corner.pos)], creaseCosine);
      const auto nextIndex = static_cast<std::uint32_t>(triangles.vertices.size());
      const auto [entry, isNew] =
          vertexIndices.emplace(std::tuple(keyOf(corner.pos), keyOf(normal), corner.uv), nextIndex);
      if (isNew) triangles.vertices.push_back({corner.pos, normal, corner.uv, corner.bones, corner.weight});
      triangles.indices.push_back(entry->second);
    }
  }

 private:
  struct TriangleCorner : Corner {
    Vector3 faceNormal;  // of its triangle; longer for larger triangles, which therefore count more
  };

  // Returns the mean normal of the faces that meet in a corner, without those behind a sharp edge.
  static Vector3 smoothNormal(const TriangleCorner& corner, const std::vector<TriangleCorner>& inSamePlace,
                              double creaseCosine) {
    Vector3 sum;
    for (const TriangleCorner& other : inSamePlace) {
      const double cosine = DotProduct(other.faceNormal.normalized(), corner.faceNormal.normalized());
      const bool isSmooth = cosine > creaseCosine;  // the angle is smaller than the crease
      if (isSmooth) sum = sum + other.faceNormal;
    }
    return sum.normalized();
  }

  // Vectors with the same key count as equal, in spite of rounding errors.
  using Key = std::tuple<long long, long long, long long>;
  static Key keyOf(Vector3 v) {
    const auto round = [](double value) { return std::llround(value * 1e5); };
    return {round(v.x), round(v.y), round(v.z)};
  }

  std::vector<TriangleCorner> corners_;  // three for each triangle
};

struct Region {  // the part of the texture that covers a shape
  explicit Region(const pugi::xml_node& shape) {
    const std::vector<double> given = numbers(shape.attribute("uv").value());
    if (given.size() == 4) std::ranges::copy(given, edges.begin());
  }
  // Returns texture coordinates. `u` and `v` are coordinates within the region, from 0 to 1.
  std::array<double, 2> at(double u, double v) const {
    const auto& [left, top, right, bottom] = edges;
    return {std::lerp(left, right, u), std::lerp(top, bottom, v)};
  }
  std::array<double, 4> edges{0, 0, 1, 1};
};

const Bone& boneOf(const Skeleton& skeleton, const std::string& name) {
  const auto bone = skeleton.find(name);
  if (bone == skeleton.end()) throw std::runtime_error("there is no bone " + name);
  return bone->second;
}

// A box is a stack of rectangular layers. The bevel cuts off its corners and edges.
class Box {
 public:
  Box(const pugi::xml_node& shape, const Skeleton& skeleton)
      : center_(vectorOf(shape, "center")),
        half_(vectorOf(shape, "size", {1, 1, 1}) * 0.5),
        bevel_(shape.attribute("bevel").as_double()),
        rotation_(rotationOf(shape)),
        region_(shape) {
    const std::string bone = shape.attribute("bone").value();
    if (!bone.empty()) bone_ = boneOf(skeleton, bone).index;
  }

  // Stacks layers, and joins them by walls. A bevel makes the lowest and the highest layer smaller.
  void addTo(Soup& soup) const {
    const double top = half_.y, bottom = -half_.y;
    std::vector<Polygon> layers{layer(bottom, /*inset=*/bevel_)};
    if (bevel_ > 0) {
      layers.push_back(layer(bottom + bevel_, /*inset=*/0));
      layers.push_back(layer(top - bevel_, /*inset=*/0));
    }
    layers.push_back(layer(top, /*inset=*/bevel_));

    for (std::size_t i = 1; i < layers.size(); ++i) {
      const Polygon &below = layers[i - 1], &above = layers[i];
      for (std::size_t side = 0; side < below.size(); ++side) {
        const std::size_t next = (side + 1) % below.size();
        addPolygon(soup, {below[side], below[next], above[next], above[side]});
      }
    }
    const Polygon &lowest = layers.front(), &highest = layers.back();
    addPolygon(soup, highest);
    addPolygon(soup, {lowest.rbegin(), lowest.rend()});  // reversed, since it is seen from below
  }

 private:
  using Polygon = std::vector<Vector3>;  // counter-clockwise as seen from outside

  // Returns a horizontal layer at the height `y`, smaller than the box by `inset` on each side. Its corners
  // are counter-clockwise as seen from above.
  Polygon layer(double y, double inset) const {
    const double x = half_.x - inset, z = half_.z - inset;
    if (bevel_ <= 0) return {{x, y, z}, {x, y, -z}, {-x, y, -z}, {-x, y, z}};
    // The bevel cuts off the rectangle's corners, so each of its sides ends before them.
    const double left = bevel_ - x, right = x - bevel_, back = bevel_ - z, front = z - bevel_;
    return {{x, y, front}, {x, y, back},   {right, y, -z}, {left, y, -z},
            {-x, y, back}, {-x, y, front}, {left, y, z},   {right, y, z}};
  }

  void addPolygon(Soup& soup, const Polygon& points) const {
    const Vector3 normal = CrossProduct(points[1] - points[0], points[2] - points[0]).normalized();
    for (std::size_t i = 2; i < points.size(); ++i)
      soup.triangle(corner(points[0], normal), corner(points[i - 1], normal), corner(points[i], normal));
  }

  // Each side of the box shows the texture's whole region. A polygon belongs to the side that it faces most.
  Corner corner(Vector3 point, Vector3 normal) const {
    const double x = point.x / half_.x / 2 + 0.5, y = 0.5 - point.y / half_.y / 2,
                 z = point.z / half_.z / 2 + 0.5;
    const double ax = std::abs(normal.x), ay = std::abs(normal.y), az = std::abs(normal.z);
    std::array<double, 2> uv;
    if (ay > ax && ay > az) {
      uv = region_.at(x, z);
    } else if (ax > az) {
      uv = region_.at(normal.x > 0 ? 1 - z : z, y);
    } else {
      uv = region_.at(normal.z > 0 ? x : 1 - x, y);
    }
    const std::array bones{bone_, bone_};  // vertices have two, but a box only follows one
    return {Quaternion3D::RotatePoint(rotation_, point) + center_, uv, bones};
  }

  const Vector3 center_, half_;  // half the size
  const double bevel_;
  const Quaternion3D rotation_;
  const Region region_;
  int bone_ = 0;
};

struct Ring {
  double place, sideRadius, frontRadius;  // the place on the line: see `Tube`
};

// Reads rings such as "0:1 0.5:1.2/0.8 1:0". If a ring has only one radius, it is used for both.
std::vector<Ring> ringsOf(const std::string& text) {
  std::vector<Ring> rings;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    const std::vector<double> values = numbers(word);
    if (values.size() < 2) throw std::runtime_error("a ring has to be place:radius or place:side/front");
    rings.push_back({.place = values[0], .sideRadius = values[1], .frontRadius = values.back()});
  }
  if (rings.size() < 2) throw std::runtime_error("at least two rings are needed");
  return rings;
}

// Rings around a line, joined to a tube with closed ends. Places on the line are numbers: 1.5 is halfway
// between the second point and the third.
class Tube {
 public:
  // `shape` is an element such as <rings points="0 0 0, 0 2 0" radii="0:1 1:0.5" sides="8" edge="0.8"/>.
  Tube(const pugi::xml_node& shape, const Skeleton& skeleton)
      : shape_(shape),
        isSmooth_(shape.attribute("smooth").as_bool()),
        sides_(shape.attribute("sides").as_int(16)),
        // An arc has a corner at each end, but a full ring ends at its first corner.
        numCorners_(shape.attribute("arc") ? sides_ + 1 : sides_),
        arcAngle_(core::radians(shape.attribute("arc").as_double(360))),
        roundness_(shape.attribute("edge").as_double(1)),     // 1 for ellipses, less for squarer rings
        bendLength_(shape.attribute("soft").as_double(0.3)),  // how far from a joint the tube bends
        rotation_(rotationOf(shape)),
        textureRegion_(shape) {
    readLine(skeleton);
    rings_ = ringsOf(shape.attribute("radii").value());
  }

  void addTo(Soup& soup) const {
    for (std::size_t ring = 1; ring < rings_.size(); ++ring) {
      for (int step = 0; step < numCorners_; ++step) {
        soup.quad(corner(ring - 1, step), corner(ring - 1, step + 1), corner(ring, step + 1),
                  corner(ring, step));
      }
    }
    // Triangles are counter-clockwise as seen from outside, so the two ends need opposite orders.
    const std::size_t last = rings_.size() - 1;
    closeEnd(0, [&](const auto& middle, const auto& a, const auto& b) { soup.triangle(middle, b, a); });
    closeEnd(last, [&](const auto& middle, const auto& a, const auto& b) { soup.triangle(middle, a, b); });
  }

 private:
  // The line goes through the bones, then through the given points, and ends at the tip.
  void readLine(const Skeleton& skeleton) {
    std::istringstream boneNames(shape_.attribute("bones").value());
    for (std::string name; boneNames >> name;) {
      const Bone& bone = boneOf(skeleton, name);
      linePoints_.push_back(bone.tm.extractTranslation());
      bones_.push_back(bone.index);
    }
    // With the attribute "bone", the whole tube follows this bone, even if its line goes through others.
    if (shape_.attribute("bone")) bones_ = {boneOf(skeleton, shape_.attribute("bone").value()).index};
    const std::vector<double> points = numbers(shape_.attribute("points").value());
    for (std::size_t i = 0; i + 3 <= points.size(); i += 3) linePoints_.push_back(vectorFrom(points, i));
    if (shape_.attribute("tip")) linePoints_.push_back(linePoints_.back() + vectorOf(shape_, "tip"));
    if (linePoints_.size() < 2) throw std::runtime_error("rings need a line");
  }

  // Returns a corner of a ring, counted from 0. After the last one, the first one follows again.
  Corner corner(std::size_t ring, int number) const {
    const double place = rings_[ring].place, firstPlace = rings_.front().place,
                 lastPlace = rings_.back().place;
    // In the model, but before the tube is rotated about the beginning of its line
    const Vector3 unrotated = pointOnLine(place) + offsetFromLine(rings_[ring], number % numCorners_);
    const Vector3 pivot = linePoints_[0];
    // The texture is wrapped around the tube once. Its bottom is at the first ring.
    const double u = double(number) / numCorners_, v = (lastPlace - place) / (lastPlace - firstPlace);
    Corner result{Quaternion3D::RotatePoint(rotation_, unrotated - pivot) + pivot, textureRegion_.at(u, v)};
    bindToBones(result, place);
    return result;
  }

  // Returns where a corner is, relative to the middle of its ring. As seen from the front, four corners are
  // at the back, left, front and right. An arc has its middle in front.
  Vector3 offsetFromLine(const Ring& ring, int corner) const {
    const Vector3 along = lineDirection(ring.place);
    const Vector3 defaultFront = std::abs(along.z) > 0.9 ? Vector3{0, 1, 0} : Vector3{0, 0, 1};
    const Vector3 front = core::ProjectToPlane(vectorOf(shape_, "front", defaultFront), along).normalized();
    const Vector3 right = CrossProduct(along, front);
    const double angle = arcAngle_ * (double(corner) / sides_ - 0.5);  // 0 in front, negative at the left
    // The ring is a superellipse: an ellipse if the exponent is 1, and squarer if it is less.
    const auto signedPower = [this](double value) {
      return std::copysign(std::pow(std::abs(value), roundness_), value);
    };
    return right * (ring.sideRadius * signedPower(std::sin(angle))) +
           front * (ring.frontRadius * signedPower(std::cos(angle)));
  }

  // Measured over a short distance, so that a ring at a bend faces halfway between both directions.
  Vector3 lineDirection(double place) const {
    constexpr double distance = 1e-3;
    return (pointOnLine(place + distance) - pointOnLine(place - distance)).normalized();
  }

  // Returns the point at a place such as 1.5, which is halfway between the second point and the third.
  Vector3 pointOnLine(double place) const {
    const int last = static_cast<int>(linePoints_.size()) - 1;
    const int index = std::clamp(static_cast<int>(std::floor(place)), 0, last - 1);
    const Vector3 start = linePoints_[index], end = linePoints_[index + 1];
    const double t = place - index;  // 0 at the start, 1 at the end
    if (!isSmooth_) return core::Lerp(start, end, t);
    const Vector3 beforeStart = linePoints_[std::max(0, index - 1)],
                  afterEnd = linePoints_[std::min(last, index + 2)];
    const Vector3 startTangent = (end - beforeStart) * 0.5, endTangent = (afterEnd - start) * 0.5;
    models::BezierFunction3D curve;
    curve.setFromEnds(start, startTangent, end, endTangent);
    return curve.getValue(t);
  }

  // Near a joint, a corner follows both its bone and the previous one.
  void bindToBones(Corner& corner, double place) const {
    if (bones_.empty()) return;
    const int last = static_cast<int>(bones_.size()) - 1;
    const int joint = std::clamp(static_cast<int>(std::lround(place)), 0, last);
    corner.bones = {bones_[joint], bones_[std::max(0, joint - 1)]};
    const double distance = (place - joint) / bendLength_;  // -1 to 1 where both bones have an influence
    corner.weight = core::scurve(std::clamp(0.5 + distance / 2, 0., 1.));
  }

  // Calls `addTriangle` for triangles between the middle of a ring and its corners.
  template <class AddTriangle>
  void closeEnd(std::size_t ring, const AddTriangle& addTriangle) const {
    Corner middle = corner(ring, 0);
    middle.pos = {};
    for (int step = 0; step < numCorners_; ++step)
      middle.pos = middle.pos + corner(ring, step).pos * (1. / numCorners_);
    for (int step = 0; step < numCorners_; ++step)
      addTriangle(middle, corner(ring, step), corner(ring, step + 1));
  }

  const pugi::xml_node shape_;
  const bool isSmooth_;
  const int sides_, numCorners_;
  const double arcAngle_, roundness_, bendLength_;  // the angle is in radians
  const Quaternion3D rotation_;
  const Region textureRegion_;
  std::vector<Vector3> linePoints_;
  std::vector<int> bones_;  // those at the line's first points
  std::vector<Ring> rings_;
};

void addSheet(const pugi::xml_node& shape, Soup& soup) {
  const Vector3 corner = vectorOf(shape, "corner"), across = vectorOf(shape, "across"),
                down = vectorOf(shape, "down");
  const std::vector<double> cells = numbers(shape.attribute("cells").as_string("1 1"));
  const int columns = static_cast<int>(cells.at(0)), rows = static_cast<int>(cells.at(1));
  const Region region(shape);
  const auto cornerAt = [&](int column, int row) {
    const double u = double(column) / columns, v = double(row) / rows;
    return Corner{corner + across * u + down * v, region.at(u, v)};
  };
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column)
      soup.quad(cornerAt(column, row), cornerAt(column, row + 1), cornerAt(column + 1, row + 1),
                cornerAt(column + 1, row));
  }
}

}  // namespace

Triangles buildShapes(const pugi::xml_node& chunk, const Skeleton& skeleton) {
  Triangles triangles;
  for (const pugi::xml_node shape : chunk.children()) {
    const std::string kind = shape.name();
    Soup soup;
    if (kind == "box") {
      Box(shape, skeleton).addTo(soup);
    } else if (kind == "rings") {
      Tube(shape, skeleton).addTo(soup);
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
  const char* rest = text.c_str();
  while (*rest) {
    char* end = nullptr;
    const double value = std::strtod(rest, &end);
    const bool isNumber = end != rest;
    if (isNumber) values.push_back(value);
    rest = isNumber ? end : rest + 1;
  }
  return values;
}

Vector3 vectorOf(const pugi::xml_node& node, const char* attribute, Vector3 otherwise) {
  const pugi::xml_attribute given = node.attribute(attribute);
  return given ? vectorFrom(numbers(given.value()), 0) : otherwise;
}

Quaternion3D rotationOf(const pugi::xml_node& node) {
  return rotationFrom(vectorOf(node, node.attribute("ANGLES") ? "ANGLES" : "angles"));
}

Quaternion3D rotationFrom(Vector3 degrees) {
  const double aboutX = core::radians(degrees.x), aboutY = core::radians(degrees.y),
               aboutZ = core::radians(degrees.z);
  // `setFromEuler` takes the angles in this order, but rotates about X first, then about Y, then about Z.
  return Quaternion3D().setFromEuler(aboutY, aboutZ, aboutX);
}

}  // namespace packing
