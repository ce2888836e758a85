// Every input is a message for the kalto scanner, and a hoster file whose last line is a URL to check.

#include <cstdlib>

#include "engine/kalto/domains/dns_label.h"
#include "engine/kalto/domains/hoster_language.h"
#include "engine/kalto/domains/url_scanner.h"
#include "engine/kalto/scanner/kalto.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  const std::string_view input(reinterpret_cast<const char*>(data), size);

  static const auto context = kalto_init(1, 1);
  kalto_scanner& scanner = *kalto_start_process_message(*context, input);
  kalto_scan_message(scanner);
  for (const kalto_hit* hit : kalto_hits(scanner)) {
    if (hit->text.size() < 2 || hit->text.size() > 1023) std::abort();
  }
  kalto_end_process_message(scanner);

  const std::string_view url = input.substr(input.rfind('\n') + 1);
  kaltodom_parse_url(url);
  int type;
  dns_label_unescape(url, type);
  kaltodom_error error;
  if (const auto hosters = kaltodom_create_from_text(input.substr(0, size - url.size()), error)) {
    const std::string domain = kaltodom_check_url(*hosters, url).domain;
    for (const std::string_view label : splitViews(domain, ".")) {
      if (label.size() > 60) std::abort();
    }
  }
  return 0;
}
