#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "apps/qxrelay/line_splitter.h"
#include "apps/qxrelay/marks_place.h"

namespace Quellex {

// Reads a message's header as it goes by and keeps the little that marking it needs. Long lines
// and folded fields count as one, however they arrive. A line is read without its leading dot, which
// the receiver will remove, too.
class HeaderFields {
 public:
  enum class Line {
    header,   // belongs to the header
    oldMark,  // of a mark from an earlier pass through the proxy; to be left out
    body,     // the first line behind the header
  };

  // `position` is where the piece will stand in the header, old marks not counted. Ends with the
  // first answer `body`.
  Line add(LinePiece piece, uint64_t position);

  // The address by which the user's sender lists know the message, in lower case: that of the last
  // Reply-To field that has one, else of the first such From field. Empty when there is none.
  std::string extract_senders() const;
  // The address of the first author in the From fields, in lower case; empty when there is none.
  std::string first_author() const;
  // What the first Date line says, without blanks around it.
  std::string date() const;
  // Where the texts of all Subject fields begin.
  const std::vector<uint64_t>& subjectStarts() const { return subjectStarts_; }
  const MarksPlace& marksPlace() const { return marksPlace_; }

 private:
  enum class Field { other, oldMark, sender, date };

  Field beginField(std::string_view line, uint64_t position);

  Field field_ = Field::other;
  std::vector<std::string> senderFields_;
  size_t senderBytes_ = 0;
  std::string dateLine_;
  std::vector<uint64_t> subjectStarts_;
  MarksPlace marksPlace_;
};

}  // namespace Quellex
