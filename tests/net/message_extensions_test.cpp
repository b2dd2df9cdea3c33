#include "net/message_extensions.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using runtime::Record;

// The signature is the FNV-1a hash of all names and values, sorted by name. Servers compute it, too, so it
// mustn't change.
TEST(SignatureExtension, SignatureCoversStringsAndWholeNumbersAsUtf16) {
  const auto sign = net::SignatureExtension::signRequest;
  EXPECT_EQ(sign({{"t", "Я"}}), "37656420");
  EXPECT_EQ(sign({{"__cmd", "time.sync"}, {"__cbid", 0}}), "3543222485");
  EXPECT_EQ(sign(Record::object()), "2166136261") << "the hash of an empty text";
  const std::pair<Record, Record> equallySigned[] = {
      {{{"b", 12.0}, {"a", "x"}}, {{"a", "x"}, {"b", 12}}},
      // Only texts and whole numbers are signed.
      {{{"a", "x"}, {"real", 1.5}, {"yes", true}, {"none", nullptr}, {"list", {1}}}, {{"a", "x"}}},
      // Numbers that need more than 32 bits aren't signed.
      {{{"a", 4294967296}}, Record::object()},
      {{{"a", -2147483649}}, Record::object()},
      {{{"a", 4294967295}}, {{"a", "4294967295"}}},
      {{{"a", -2147483648}}, {{"a", "-2147483648"}}},
      {{{"B", "1"}, {"_", "2"}, {"a", "3"}}, {{"B1_2a3", ""}}},
  };
  for (const auto& [one, other] : equallySigned) EXPECT_EQ(sign(one), sign(other)) << one << other;
}
