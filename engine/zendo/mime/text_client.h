// What the decoder and the HTML scanner tell and ask the scanner they work for.
#pragma once

#include <cstddef>
#include <string_view>

namespace Quellex {

class zendo_text_client {
 public:
  // A piece of a body, freed of its transfer encoding, in the part's charset.
  // These return 0 or a code that ends the message.
  virtual int bodyChunk(std::string_view /*data*/) { return 0; }
  // A piece of a header field's value, as UTF-8.
  virtual int fieldChunk(std::string_view /*text*/) { return 0; }
  // Whether the encoded word that comes next in the field is decoded; else it stays as it is.
  virtual bool decodesWord() { return true; }
  // The charset that an encoded word names, in upper case.
  virtual int fieldCharset(std::string_view /*charset*/) { return 0; }
  // The field holds an encoded word whose text is UTF-8 from here on.
  virtual void decodedFieldText() {}
  // A part or an encoded word can't be decoded; its rest is left out.
  virtual void decoderError(std::string_view /*charset*/, int /*encoding*/, int /*code*/) {}

  // See zendo_html_tag_callback and zendo_html_attr_callback.
  virtual int htmlTag(int /*tag*/, std::string_view /*name*/, size_t /*matchLength*/, bool /*endTag*/) {
    return 0;
  }
  virtual int htmlAttribute(int /*attribute*/, std::string_view /*name*/) { return 0; }
  // See zendo_hidden_text_callback.
  virtual void hiddenText(size_t /*letters*/) {}
  // The page names its charset: its text is UTF-8 from here on.
  virtual void utf8Body() {}
  // Where the registrable part of a host name starts; non-zero when it has none.
  virtual int registeredDomain(std::string_view host, size_t& offset) = 0;

 protected:
  ~zendo_text_client() = default;
};

}  // namespace Quellex
