#include "net/message_extensions.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using runtime::Record;

TEST(SignatureExtension, SignatureCoversStringsAndWholeNumbersAsUtf16) {
  const auto sign = net::SignatureExtension::signRequest;
  EXPECT_EQ(sign({{"t", "Я"}}), "37656420");
  EXPECT_EQ(sign({{"__cmd", "time.sync"}, {"__cbid", 0}}), "3543222485");
  EXPECT_EQ(sign(Record::object()), "2166136261");
  const std::pair<Record, Record> same[] = {
      {{{"b", 12.0}, {"a", "x"}}, {{"a", "x"}, {"b", 12}}},
      {{{"a", "x"}, {"real", 1.5}, {"yes", true}, {"none", nullptr}, {"list", {1}}}, {{"a", "x"}}},
      {{{"a", 4294967296}}, Record::object()},
      {{{"a", -2147483649}}, Record::object()},
      {{{"a", 4294967295}}, {{"a", "4294967295"}}},
      {{{"a", -2147483648}}, {{"a", "-2147483648"}}},
      {{{"B", "1"}, {"_", "2"}, {"a", "3"}}, {{"B1_2a3", ""}}},
  };
  for (const auto& [one, other] : same) EXPECT_EQ(sign(one), sign(other)) << one << other;
}
