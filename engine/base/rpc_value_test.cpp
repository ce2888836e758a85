#include "engine/base/rpc_value.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

TEST(RpcValue, AFreshValueTakesTheKindAskedFor) {
  EXPECT_EQ(QXRpcValue().asBool(), false);
  EXPECT_EQ(QXRpcValue().asInt(), 0);
  EXPECT_EQ(QXRpcValue().asDouble(), 0.0);
  EXPECT_EQ(QXRpcValue().asString(), "");

  for (int type = QXRpcValue::Invalid; type <= QXRpcValue::Struct; type++) {
    QXRpcValue value;
    EXPECT_TRUE(value.setType(static_cast<QXRpcValue::Type>(type)));
    EXPECT_EQ(value.getType(), type);
    EXPECT_EQ(value.size(), 0u);
    EXPECT_EQ(value.setType(QXRpcValue::Int), type == QXRpcValue::Invalid);
  }
}

TEST(RpcValue, AskedForAnotherKindItYieldsTheMarker) {
  const QXRpcValue text = "17";
  const auto mistyped = [&text] { return QXRpcValue(text); };
  EXPECT_EQ(mistyped().asInt(), -134217727);
  EXPECT_EQ(mistyped().asDouble(), -0.123456789);
  EXPECT_EQ(mistyped().asBool(), false);
  EXPECT_EQ(QXRpcValue(17).asString(), "");
  EXPECT_EQ(mistyped().asDateTime(), QXRpcDateTime());
  EXPECT_EQ(mistyped().asBytes().size(), 0u);

  QXRpcValue value = text;
  value.asInt();
  EXPECT_EQ(value.getType(), QXRpcValue::Int);
  value.element(0);
  EXPECT_EQ(value.size(), 1u);
  value.member("x");
  EXPECT_EQ(value.getType(), QXRpcValue::Struct);
  EXPECT_EQ(value.size(), 1u);
}

TEST(RpcValue, ContainersGrowAsTheyAreUsed) {
  QXRpcValue array;
  array.element(3) = 5;
  array.element(1);
  EXPECT_EQ(array.size(), 4u);
  EXPECT_EQ(array.element(2).getType(), QXRpcValue::Invalid);
  EXPECT_FALSE(array.hasMember("x"));

  QXRpcValue record;
  for (const char* name : {"b", "a", "alpha", "Zeta", "\xE4", "A"}) record.member(name);
  std::string names;
  for (const auto& [name, value] : *record.peek<QXRpcValue::Members>()) names += name + " ";
  EXPECT_EQ(names, "A Zeta a alpha b \xE4 ");
  EXPECT_TRUE(record.hasMember("a"));
  EXPECT_FALSE(record.hasMember("B"));
}

TEST(RpcValue, CopiesAreDeepAndMayBePartsOfTheirTarget) {
  QXRpcValue value;
  value.member("list").element(0).member("name") = "first";
  QXRpcValue copy = value;
  copy.member("list").element(0).member("name") = "changed";
  EXPECT_EQ(value.member("list").element(0).member("name").asString(), "first");

  value = value.member("list").element(0);
  EXPECT_EQ(value.member("name").asString(), "first");
  value = std::move(value.member("name"));
  EXPECT_EQ(value.asString(), "first");
  value.setComplete();
  value.invalidate();
  EXPECT_EQ(value.getType(), QXRpcValue::Invalid);
  EXPECT_FALSE(value.isComplete());
}

}  // namespace
}  // namespace Quellex
