#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Elements of the XML that the web-mail servers send.
namespace Quellex {

// Start and length of a part of a text; {0, 0} stands for the whole.
using XmlRange = std::pair<size_t, size_t>;

// Appends the content of every element with this name, such as "D:href" or "//D:href", to
// `ranges`. Only start tags without attributes count, and the first end tag ends an element.
// True when `ranges` holds something afterwards.
bool xml_select(std::string_view text, std::string_view path, std::vector<XmlRange>& ranges);

// The content of the first such element inside the range; empty when there is none.
std::string xml_value(std::string_view text, std::string_view path, XmlRange range = {0, 0});

}  // namespace Quellex
