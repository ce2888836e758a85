#include "gui/qxfetch/os_name.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

TEST(OSName, TheFirstRowThatAppliesCounts) {
  using enum SystemVersion::Family;
  using enum SystemVersion::Product;
  const std::pair<SystemVersion, std::string> cases[] = {
      {{windows9x, 4, 10, " A"}, "Microsoft Windows 98/SE"},
      {{windowsNT, 4, 0, "", unknown, "ServerNT"}, "Microsoft Windows NT/Advanced Server"},
      {{windowsNT, 5, 1, "", workstation, "", 0x200}, "Microsoft Windows XP/Personal"},
      {{windowsNT, 5, 2, "", server, "", 0x82, true},
       "Microsoft Windows Server 2003 \"R2\"/DataCenter Server"},
      {{windowsNT, 6, 0, "", domainController}, "Microsoft Windows Server 2008/"},
      {{windowsNT, 6, 2, "", workstation}, "/Professional"},
      {thisSystem(), "Linux/" + thisSystem().release},
  };
  for (const auto& [system, text] : cases)
    EXPECT_EQ(GetOSName(system).name + '/' + GetOSName(system).edition, text);
}

}  // namespace
}  // namespace Quellex
