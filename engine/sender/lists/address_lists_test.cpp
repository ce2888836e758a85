#include "engine/sender/lists/address_lists.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

TEST(AddressLists, TheFirstListedPartOfAnAddressDecides) {
  const TestFolder folder;
  std::ofstream(folder / "approvedsenders")
      << "# friends\n  Anna@Good.example  a remark\n@b.c\r\n.com.example\n@.never.example\n\n";
  std::ofstream(folder / "blockedsenders") << "bob@b.c\na.b.c\nanna@good.example\nzz";
  QXAddressLists lists;
  lists.load(folder.path());

  const struct {
    std::vector<std::string> senders;
    SenderListing listing;
  } cases[] = {
      {{"ANNA@good.example"}, SenderListing::approved},  // approved beats the same entry blocked
      {{"bob@b.c"}, SenderListing::blocked},
      {{"eve@b.c"}, SenderListing::approved},
      {{"eve@a.b.c"}, SenderListing::blocked},
      {{"eve@x.a.b.c"}, SenderListing::blocked},
      {{"b.c@other.example"}, SenderListing::none},  // only domains have parents
      {{"eve@shop.com.example"}, SenderListing::approved},
      {{"eve@never.example"}, SenderListing::none},
      {{"eve@tld.zz"}, SenderListing::blocked},
      {{"eve@other.example", "bob@b.c"}, SenderListing::blocked},
      {{"postmaster", "bob@b.c"}, SenderListing::none},  // no address, no further search
      {{}, SenderListing::none},
  };
  for (const auto& test : cases) EXPECT_EQ(lists.checkSenders(test.senders), test.listing);
}

TEST(AddressLists, LoadReplacesWhatWasHeld) {
  const TestFolder folder;
  std::ofstream(folder / "quellexme.txt") << "me@home.example\nm\xFCller.example\xA0\n";
  std::ofstream(folder / "approvedrcpt") << "list.example\n";
  QXAddressLists lists;
  lists.load(folder.path());
  EXPECT_TRUE(lists.isMyAddress({"you@home.example", "me@home.example"}));
  EXPECT_FALSE(lists.isMyAddress({"you@home.example"}));
  EXPECT_TRUE(lists.isMyAddress({"jo@xn--mller-kva.example"}));
  EXPECT_TRUE(lists.isApprovedRecipient({"all@list.example"}));

  std::filesystem::remove(folder / "quellexme.txt");
  lists.load(folder.path());
  EXPECT_FALSE(lists.isMyAddress({"me@home.example"}));
  EXPECT_TRUE(lists.isApprovedRecipient({"all@list.example"}));
}

}  // namespace
}  // namespace Quellex
