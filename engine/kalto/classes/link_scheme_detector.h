#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine/kalto/classes/class_terms.h"

namespace Quellex {

// Tells links that look like those of phishing: some over HTTP and others over HTTPS, one to a bare IP
// address, one whose text names another place than its target.
class LinkSchemeDetector {
 public:
  // Of more hosts than this, those that sort last are kept.
  explicit LinkSchemeDetector(size_t capacity) : capacity_(capacity) {}
  void reset() { *this = LinkSchemeDetector(capacity_); }

  void token(const cnt_token& token);

  cnt_verdict verdict() const;
  int mismatches() const { return mismatches_; }

 private:
  void url(std::string_view text, const zendo_link_info& link);
  bool addHost(std::string_view host);

  size_t capacity_;
  std::map<std::string, unsigned, std::less<>> hosts_;  // with the schemes that they were seen with
  bool behindUrl_ = false;
  unsigned scheme_ = 0;     // of the last URL, when it leads somewhere
  bool isTarget_ = false;   // a reader can follow that URL
  std::string lastTarget_;  // the last such URL
  bool leadsToNumber_ = false;
  int mismatches_ = 0;
};

}  // namespace Quellex
