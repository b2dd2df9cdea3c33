/*
 * Exercises the byte helpers for compression, digests, text encodings and binary numbers. Most
 * tests are round trips, in which a decoder must restore what its encoder was given. Fixed strings
 * pin down the exact encoded form, which a round trip alone can't check.
 */
#include "runtime/bytes.h"
#include "runtime/compression.h"
#include "runtime/crypto.h"
#include "runtime/encodings.h"

#include <gmock/gmock.h>

#include <stdexcept>

namespace runtime {

using namespace std::string_literals;

TEST(Bytes, inflateRestoresWhatDeflateHasPacked) {
  const std::string text(1'000'000, 'x');
  const std::string packed = deflate(text);
  EXPECT_LT(packed.size(), 2000u) << "a million equal letters should become very short";
  EXPECT_EQ(inflate(packed), text);

  // Even empty content gives a stream that isn't empty, since `inflate` rejects an empty string.
  EXPECT_EQ(inflate(deflate("")), "");
}

TEST(Bytes, inflateRejectsBrokenStreamsAndContentAboveTheLimit) {
  const std::string text(1'000'000, 'x');
  const std::string packed = deflate(text);
  // The limit is inclusive: a million bytes fit, and a limit one byte lower throws.
  EXPECT_EQ(inflate(packed, /*limit=*/1'000'000), text);
  EXPECT_THROW(inflate(packed, /*limit=*/999'999), std::runtime_error);

  const std::string truncated = packed.substr(0, packed.size() / 2);
  EXPECT_THROW(inflate(truncated), std::runtime_error);
  EXPECT_THROW(inflate("no packed data"), std::runtime_error);
  EXPECT_THROW(inflate(""), std::runtime_error);
}

// The expected digests are test vectors of the standards RFC 1321 and FIPS 180-2.
TEST(Bytes, digestsMatchKnownValues) {
  EXPECT_EQ(md5("abc"), "900150983cd24fb0d6963f7d28e17f72");
  EXPECT_EQ(sha256("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Bytes, base64IsEncodedAndDecoded) {
  // The suffix `s` keeps the zero byte, where a plain literal would end. These bytes encode to
  // both "/" and "+", the characters that `toBase64Url` replaces.
  const std::string binary = "\xFF\xFE\0\xFB"s;
  const std::pair<std::string, std::string> cases[] = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {binary, "//4A+w=="}};
  for (const auto& [bytes, encoded] : cases) {
    EXPECT_EQ(toBase64(bytes), encoded);
    EXPECT_EQ(fromBase64(encoded), bytes);
  }

  EXPECT_EQ(toBase64Url(binary), "__4A-w") << "URLs need other characters, and no padding";
  // Padding ends a group but not the text: "Zg==" gives "f", then "Zm8=" gives "fo".
  EXPECT_EQ(fromBase64("Zg==Zm8="), "ffo") << "padded texts may follow each other";
  EXPECT_EQ(fromBase64("Zm9v\nZm9v"), "foo") << "it stops at the first character that isn't Base64";
}

TEST(Bytes, encodeUriComponentEscapesReservedAndNonAsciiCharacters) {
  // Ж is escaped as its two UTF-8 bytes, D0 and 96.
  EXPECT_EQ(encodeUriComponent("a/b c=Ж&~"), "a%2Fb%20c%3D%D0%96%26~");
}

TEST(Bytes, base91IsEncodedAndDecoded) {
  // A pair of characters holds 13 bits, or 14 if the value of the lower 13 is at most 88. The FF
  // bytes need the first case, the leading zeros the second.
  const std::string sevenBytes(7, '\xFF'), binary = "\0\0\0\0 mixed \x80"s;
  for (const std::string& bytes : {""s, "f"s, "fo"s, sevenBytes, binary}) {
    std::string encoded = toBase91(bytes);
    if (!encoded.empty()) encoded.insert(1, " \n");  // blanks and line breaks should be ignored
    EXPECT_EQ(fromBase91(encoded), bytes);
  }

  EXPECT_EQ(toBase91("test"), "fPNKd") << "tables in the source code were encoded like this";
}

TEST(Bytes, numbersAreLittleEndianAndReadingPastTheEndThrows) {
  std::string bytes;
  // The argument's type decides the width: 2 + 4 + 4 + 1 = 11 bytes. No types are stored, so the
  // reader must ask for the same ones in the same order.
  put(bytes, std::int16_t{0x102});
  put(bytes, -1);
  put(bytes, 1.5f);
  put(bytes, '!');
  const std::string shortNumber = "\x02\x01", minusOne = "\xFF\xFF\xFF\xFF", oneAndAHalf = "\0\0\xC0\x3F"s;
  EXPECT_EQ(bytes, shortNumber + minusOne + oneAndAHalf + "!");

  ByteReader reader(bytes);
  EXPECT_EQ(reader.read<std::int16_t>(), 0x102);
  EXPECT_EQ(reader.read<std::int32_t>(), -1);
  EXPECT_EQ(reader.read<float>(), 1.5f);
  EXPECT_THROW(reader.read<std::uint16_t>(), std::runtime_error) << "only one byte is left";
  EXPECT_EQ(reader.take(reader.left()), "!") << "the failed attempt shouldn't have used it up";
}

}  // namespace runtime
