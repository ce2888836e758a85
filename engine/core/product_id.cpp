/*
 * Returns the id kept in the folder; when the file is missing or blank, makes a random one and
 * stores it for later calls.
 */
#include "engine/core/product_id.h"

#include <random>

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

std::string makeProductId() {
  std::random_device random("/dev/urandom");
  std::string id;
  // Padding keeps the length fixed: 0xabc becomes 00000abc, and four such numbers give 32 digits.
  for (int i = 0; i < 4; ++i) id += formatString("%08x", random());
  return id;
}

}  // namespace

std::string getProductId(const std::filesystem::path& folder) {
  const std::filesystem::path file = folder / "productid";
  std::string id(trimmed(readFile(file).value_or("")));
  if (!id.empty()) return id;
  id = makeProductId();
  writeStringToFile(id, file);
  return id;
}

}  // namespace Quellex
