/*
 * Checks both searches on short texts, among them an element that is never closed.
 */
#include "apps/common/xml_elements.h"

#include "gmock/gmock.h"

namespace Quellex {
namespace {

TEST(XmlElements, ByName) {
  const std::string xml = "<r><D:href>one</D:href><D:href a='1'>no</D:href><D:href><b>two</b></D:href></r>";
  for (const char* path : {"D:href", "//D:href", ".D:href"}) {
    std::vector<XmlRange> ranges;
    ASSERT_TRUE(xml_select(xml, path, ranges));
    // The element with an attribute is passed over, so ranges[1] is the third one, with
    // "<b>two</b>" inside.
    ASSERT_EQ(ranges.size(), 2u);
    EXPECT_EQ(xml_value(xml, "b", ranges[1]), "two");
    EXPECT_EQ(xml_value(xml, "b", ranges[0]), "");
  }
  std::vector<XmlRange> none;
  EXPECT_FALSE(xml_select("<a>not closed", "a", none));
  EXPECT_EQ(xml_value(xml, "D:href"), "one");
}

}  // namespace
}  // namespace Quellex
