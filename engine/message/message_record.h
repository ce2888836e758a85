#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// Where in a message a token stands.
enum class TokenPlace : uint8_t { subject, body, headerField, link };

struct HeaderField {
  std::string name;   // as written
  std::string value;  // unfolded, encoded words decoded, UTF-8
};

// One leaf of the message's tree of parts.
struct MessagePart {
  std::string type;     // "text/html", lower case; empty when the message doesn't say
  std::string charset;  // upper case, as the scanner gives it
  std::string name;     // file name
  std::string text;     // what a reader sees; empty for parts that hold no text
  uint64_t size = 0;    // decoded bytes
  bool isText = false;
};

// One message as the scanner read it, once. Its checks read nothing else.
class MessageRecord {
 public:
  struct Token {
    uint16_t code;  // feature type
    TokenPlace place;
    uint16_t field;  // index of the header field, for tokens of one
    uint32_t offset;
    uint32_t length;
  };

  void addToken(uint16_t code, TokenPlace place, std::string_view text);
  std::string_view text(const Token& token) const {
    return {tokenTexts_.data() + token.offset, token.length};
  }
  const std::vector<Token>& tokens() const { return tokens_; }

  // The value of the first field with this name (any letter case), empty when there is none.
  std::string_view header(std::string_view name) const;
  bool hasHeader(std::string_view name) const;

  std::vector<HeaderField> headers;
  std::vector<MessagePart> parts;
  std::vector<std::string> tags;              // names of the HTML tags, in order, lower case
  std::vector<std::string> charsets;          // all that are named anywhere, lower case, each once
  std::vector<std::string> sendingAddresses;  // IP addresses on the way here, the last sender first
  bool brokeOff = false;                      // the scanner gave up before the end

 private:
  std::string tokenTexts_;
  std::vector<Token> tokens_;
};

}  // namespace Quellex
