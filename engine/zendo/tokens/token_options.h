#pragma once

#include <cstddef>
#include <string_view>

#include "engine/zendo/text/address.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

// What a context's owner sets for the making of tokens; see the setters in zendo.h.
struct zendo_token_options {
  zendo_token_callback token_callback = nullptr;
  zendo_token_callback_ext token_callback_ext = nullptr;
  zendo_registered_domain_callback registered_domain_callback = nullptr;
  void* registered_domain_data = nullptr;

  bool lowercase = false;
  bool registered_domain_only = true;
  bool line_shape = true;
  bool skipped_bytes = true;

  int max_phrase_length = 0;
  int min_phrase_length = 2;
  bool phrase_end_on_skip = true;
};

// Where the registrable part of a host name starts: the options' callback, else
// zendo_get_registered_domain. Non-zero when the host has none.
inline int zendo_registered_domain(const zendo_token_options& options, std::string_view host,
                                   size_t& offset) {
  if (options.registered_domain_callback)
    return options.registered_domain_callback(options.registered_domain_data, host, offset);
  return zendo_get_registered_domain(host, offset);
}

}  // namespace Quellex
