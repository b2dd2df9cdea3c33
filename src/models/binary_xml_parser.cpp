#include "models/binary_xml_parser.h"

#include "runtime/bytes.h"
#include "runtime/log.h"

namespace models {

std::string_view BinaryXMLParser::take(std::size_t size) {
  runtime::ByteReader rest(stream_.substr(position_));
  const std::string_view bytes = rest.take(size);  // throws if fewer are left
  position_ += size;
  return bytes;
}

template <class Number>
Number BinaryXMLParser::read() {
  const std::string_view bytes = take(sizeof(Number));
  return runtime::ByteReader(bytes).read<Number>();
}

template <std::size_t count>
std::array<double, count> BinaryXMLParser::readFloats() {
  std::array<double, count> values;
  for (double& value : values) value = read<float>();
  return values;
}

// Reads the outermost element, with all elements in it.
void BinaryXMLParser::parse(std::string_view file) {
  stream_ = file;
  position_ = 0;
  std::vector<Tag> open_elements;  // the innermost one last
  do {
    const Tag tag{read<std::uint8_t>()};
    const Tag innermost = open_elements.empty() ? TAG_INVALID : open_elements.back();
    const bool is_end_of_element = tag == TAG_TERMINAL;
    if (is_end_of_element) {
      if (!open_elements.empty()) open_elements.pop_back();  // empty if a broken file begins with an end
      onScopeClosed(innermost);
    } else {
      open_elements.push_back(tag);
      onScopeOpened(tag, /*parent_tag=*/innermost);  // reads the element's attributes
    }
  } while (!open_elements.empty());
}

void BinaryXMLParser::verifyAttributesNumber(int expected_num) {
  const int number = read<std::uint8_t>();
  ASSERT(number == expected_num, "an element has another number of attributes");
}

// Reads how many attributes the element has. Throws if there are fewer than `minimum`.
int BinaryXMLParser::verifyAttributesNumberAtleast(int minimum) {
  const int number = read<std::uint8_t>();
  ASSERT(number >= minimum, "an element lacks attributes");
  return number;
}

// Reads the code that precedes an attribute's value.
void BinaryXMLParser::readCode(Attribute expected) {
  const int found = read<std::uint8_t>();
  if (found == expected) return;
  const std::string message =
      "attribute " + std::to_string(found) + " stands where " + std::to_string(expected) + " is expected";
  ASSERT(false, message.c_str());
}

std::string BinaryXMLParser::readString(Attribute expected_attrib) {
  readCode(expected_attrib);
  const std::size_t length = read<std::uint8_t>();
  return std::string(take(length));
}

std::int32_t BinaryXMLParser::readInteger(Attribute expected_attrib) {
  readCode(expected_attrib);
  return read<std::int32_t>();
}

float BinaryXMLParser::readFloat(Attribute expected_attrib) {
  readCode(expected_attrib);
  return read<float>();
}

Vector3 BinaryXMLParser::readVector3(Attribute expected_attrib) {
  readCode(expected_attrib);
  const auto [x, y, z] = readFloats<3>();
  return {x, y, z};
}

XForm3D BinaryXMLParser::readXForm() {
  read<std::uint8_t>();  // skips the attribute's code
  XForm3D xform;
  const auto [x, y, z] = readFloats<3>();
  xform.pos = {x, y, z};
  const auto [rot_x, rot_y, rot_z, rot_w] = readFloats<4>();
  xform.rot = {rot_x, rot_y, rot_z, rot_w};
  for (int column = 0; column < 3; ++column) {
    const auto [row0, row1, row2] = readFloats<3>();
    Matrix4::SetColumn3(xform.scale, {row0, row1, row2}, column);
  }
  xform.dsign = read<float>();  // -1 if the transform also mirrors, otherwise 1
  return xform;
}

Matrix4 BinaryXMLParser::readRawMatrix() {
  read<std::uint8_t>();  // skips the attribute's code
  Matrix4 tm = Matrix4().setIdentity();
  for (int i = 0; i < 12; ++i) tm.column_major[i] = read<float>();  // the last column is always (0, 0, 0, 1)
  return tm;
}

}  // namespace models
