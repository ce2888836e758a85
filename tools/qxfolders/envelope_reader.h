#pragma once

#include <memory>
#include <string_view>

#include "engine/zendo/zendo.h"
#include "tools/qxfolders/store_writer.h"

namespace Quellex {

// Finds what a mail program notes of a message beside its text.
class EnvelopeReader {
 public:
  EnvelopeReader();

  // `fileTime` counts where the header has no date.
  StoreWriter::Envelope read(std::string_view message, int64_t fileTime) const;

 private:
  std::unique_ptr<zendo_context, decltype(&zendo_free)> kit_;
};

}  // namespace Quellex
