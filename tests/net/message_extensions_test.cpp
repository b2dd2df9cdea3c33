/*
 * Checks request signatures in two steps: fixed hashes first pin down the algorithm, then pairs of
 * records that must be signed alike show which values count. The pairs rely on the fixed hashes,
 * since equality alone would also hold for a wrong hash.
 */
#include "net/message_extensions.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using runtime::Record;

// The signature is the FNV-1a hash of all names and values, in UTF-16. Servers compute it, too, so it mustn't
// change.
TEST(SignatureExtension, SignatureIsTheHashOfTheSortedNamesAndTheirValues) {
  const auto sign = net::SignatureExtension::signRequest;
  // Я is one unit in UTF-16 (0x042F) but two bytes in UTF-8, so hashing the raw bytes would fail
  // here.
  EXPECT_EQ(sign({{"t", "Я"}}), "37656420") << "the hash of \"tЯ\" in UTF-16";
  EXPECT_EQ(sign({{"__cmd", "time.sync"}, {"__cbid", 0}}), "3543222485")
      << "the hash of \"__cbid0__cmdtime.sync\"";
  EXPECT_EQ(sign(Record::object()), "2166136261") << "the hash of an empty text";
  EXPECT_EQ(sign({{"a", "3"}, {"_", "2"}, {"B", "1"}}), "1530124313")
      << "the hash of \"B1_2a3\", since names are sorted as in ASCII: B, _, a";
  // Record keeps the order of insertion, so these two differ until the names are sorted.
  EXPECT_EQ(sign({{"b", 12}, {"a", "x"}}), sign({{"a", "x"}, {"b", 12}})) << "the order doesn't matter";
}

TEST(SignatureExtension, SignatureOnlyCoversTextsAndWholeNumbers) {
  // Signed numbers range from -2147483648 to 4294967295, which covers both signed and unsigned
  // 32-bit integers.
  const struct {
    const char* reason;
    Record one, other;
  } equallySigned[] = {
      {"12.0 is a whole number", {{"b", 12.0}}, {{"b", 12}}},
      {"only texts and whole numbers are signed",
       {{"a", "x"}, {"real", 1.5}, {"yes", true}, {"none", nullptr}, {"list", {1}}},
       {{"a", "x"}}},
      {"numbers of more than 32 bits aren't signed", {{"a", 4294967296}}, Record::object()},
      {"numbers of more than 32 bits aren't signed", {{"a", -2147483649}}, Record::object()},
      {"the largest number of 32 bits is signed like a text", {{"a", 4294967295}}, {{"a", "4294967295"}}},
      {"the smallest number of 32 bits is signed like a text", {{"a", -2147483648}}, {{"a", "-2147483648"}}},
  };
  const auto sign = net::SignatureExtension::signRequest;
  for (const auto& [reason, one, other] : equallySigned) EXPECT_EQ(sign(one), sign(other)) << reason;
}
