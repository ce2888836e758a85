#pragma once

#include <cstdint>
#include <string>

namespace Quellex {

// What a system tells of itself.
struct SystemVersion {
  enum class Family { win32s, windows9x, windowsNT, other };
  enum class Product { unknown, workstation, domainController, server };

  Family family = Family::other;
  int major = 0;
  int minor = 0;
  std::string servicePack = {};
  Product product = Product::unknown;
  std::string productType = {};  // counts where `product` is unknown: "WINNT", "LANMANNT" or "SERVERNT"
  uint16_t suite = 0;
  bool secondRelease = false;
  bool amd64 = false;
  // Only for the family `other`.
  std::string kernel = {};
  std::string release = {};
};

SystemVersion thisSystem();

// Either text is empty where it isn't known.
struct OSName {
  std::string name;
  std::string edition;
};

OSName GetOSName(const SystemVersion& system = thisSystem());

}  // namespace Quellex
