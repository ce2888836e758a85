#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/base/rpc_value.h"

// XML-RPC as text. Tags are compared byte for byte and have no attributes. A position is an
// offset into the text; it moves behind what was read, and stays where nothing was.
//
// Any text may be handed to the readers: they take linear time and a bounded stack.
namespace Quellex {

// Arrays and structs inside each other; a text with more can't be read.
inline constexpr int kMostRpcLevels = 100;

// ---- Pieces of text

// The five named entities of XML. What is none of them stays as it is.
std::string escapeXmlText(std::string_view text);
std::string unescapeXmlText(std::string_view text);
// "&#13;" becomes the byte 13: one to three decimal digits, modulo 256.
std::string decodeCharRefs(std::string_view text);

// Whether the tag comes next, after white space.
bool nextTagEquals(std::string_view tag, std::string_view text, size_t& position);
// Whether it comes anywhere.
bool skipToTag(std::string_view tag, std::string_view text, size_t& position);
// The tag that comes next, after white space; empty when text does.
std::string_view readNextTag(std::string_view text, size_t& position);
// What stands between the next such tag and its closing tag; empty without both.
std::string_view readTagContent(std::string_view tag, std::string_view text, size_t& position);

// ---- Values

// Empty for a value without a kind.
std::string toXml(const QXRpcValue& value);
// Reads one "<value>" element; after a failure the value has no kind. An array ends before the
// first element that can't be read, a struct fails with its member; of two members with one name
// the first counts.
bool fromXml(QXRpcValue& value, std::string_view text, size_t& position);

// The scalar that the text between two tags stands for; without a kind when it is none of that type.
QXRpcValue readRpcScalar(QXRpcValue::Type type, std::string_view content);

// ---- Envelopes

// The elements of an array become a parameter each. It is valid XML whatever the values hold: bytes that
// are no UTF-8 are taken for Latin-1, and a "?" stands for a character that XML doesn't allow.
std::string buildMethodCall(std::string_view method, const QXRpcValue& parameter);
// Reads the first parameter. The text is emptied, unless it is a fault or no response at all.
bool parseMethodResponse(QXRpcValue& result, std::string& response);

}  // namespace Quellex
