/*
 * Takes field types from text to packed bytes and back, then packs and walks whole values, and
 * feeds damaged ones to the unpacker. Expected bytes are written in hex, so the cases also pin
 * down the stored format, which existing databases depend on.
 */
#include "engine/kalto/lexemes/value_pack.h"

#include <gtest/gtest.h>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Takes the result without a check, so the text must be valid hex.
std::string bytes(std::string_view hex) { return *bytesFromHex(hex); }

std::string parsed(int field, std::string_view text) {
  std::string unpacked;
  size_t used;
  return LEXPK_FIELD_INFO[field].parse(text, unpacked, used) == LEX_OK ? unpacked : "refused";
}

TEST(FieldTypes, GoFromTextToBytesAndBack) {
  // The packed bytes can be read by hand. In the SDK case, 02 is the first number, 0201 the third,
  // and 8a joins the second, 10, with 0x80 for a fourth that isn't zero; hence 7 is printed as 1.
  // In the first NCLASS case, 05 counts the bytes behind it, 0105 is the first class, and 810007
  // is 0x010007 with the top bit set to mark three bytes. NCLASS and LANGDETECT texts are hex
  // without a prefix, while BOUNCE takes "010" as octal 8.
  const struct {
    int field;
    const char *text, *packed, *printed;
  } cases[] = {
      {LEXPK_RAW, "414243", "03414243", "414243"},
      {LEXPK_RAW, "0x41, 0x42 ,43\n", "03414243", "414243"},
      {LEXPK_SDK, "2, 10 ,0x201,7\n", "0202018a", "2,10,513,1"},
      {LEXPK_BOUNCE, ",,7 x", "07", "7"},
      {LEXPK_BOUNCE, "010", "08", "8"},
      {LEXPK_NCLASS, "105,10007\n", "050105810007", "0x0105,0x010007"},
      {LEXPK_NCLASS, "5", "020005", "0x05"},
      {LEXPK_LANGDETECT, "c05", "010c05", "0x0c05"},
  };
  for (const auto& [field, text, packedHex, printed] : cases) {
    SCOPED_TRACE(text);
    const lexpk_field_info& type = LEXPK_FIELD_INFO[field];
    std::string packed, unpacked, shown;
    size_t used = 0;
    ASSERT_EQ(type.pack(parsed(field, text), packed), LEX_OK);
    EXPECT_EQ(hexFromBytes(packed), packedHex);
    // The bytes behind must be left alone: used has to end where the field does, since
    // enterSection finds the next field by it.
    ASSERT_EQ(type.unpack(packed + "behind", &unpacked, used), LEX_OK);
    EXPECT_EQ(used, packed.size());
    ASSERT_EQ(type.print(unpacked, shown), LEX_OK);
    EXPECT_EQ(shown, printed);
    // One byte less must be refused and not read as a shorter field.
    EXPECT_EQ(type.unpack(packed.substr(0, packed.size() - 1), &unpacked, used), LEX_INVALID);
    EXPECT_EQ(lexpk_field_id(lexpk_field_caption(field)), field);
  }
}

TEST(FieldTypes, RefuseWhatIsNoneOfThem) {
  // Several cases are just out of range: 128 needs an eighth bit where SDK has seven, 256 exceeds
  // a byte, and hex 10000 exceeds two. The first SDK text differs from a valid one only by its
  // missing line end.
  const std::pair<int, const char*> cases[] = {
      {LEXPK_RAW, "4g"},           {LEXPK_SDK, "2,10,513,1"}, {LEXPK_SDK, "2,128,513,1\n"},
      {LEXPK_SDK, "2 10,513,1\n"}, {LEXPK_BOUNCE, "256"},     {LEXPK_BOUNCE, "7x"},
      {LEXPK_NCLASS, "0x1000000"}, {LEXPK_NCLASS, "105\r\n"}, {LEXPK_LANGDETECT, "10000"}};
  for (const auto& [field, text] : cases) EXPECT_EQ(parsed(field, text), "refused") << text;

  std::string both;
  const auto merge = LEXPK_FIELD_INFO[LEXPK_NCLASS].merge;
  // 203 and 209 share the upper byte 2 and are refused together, while 105 and 209 differ in it
  // and merge.
  EXPECT_EQ(merge(parsed(LEXPK_NCLASS, "105,203"), parsed(LEXPK_NCLASS, "209"), both), LEX_INVALID);
  EXPECT_EQ(merge(parsed(LEXPK_NCLASS, "105"), parsed(LEXPK_NCLASS, "209"), both), LEX_OK);
  EXPECT_EQ(both, parsed(LEXPK_NCLASS, "105,209"));
}

TEST(CountedBytes, TakeTheShortestPrefix) {
  // The lengths come in pairs around each limit: one, two and three prefix bytes have room for 6,
  // 14 and 22 bits of length.
  const std::pair<size_t, size_t> cases[] = {{63, 1},     {64, 2},       {0x3FFF, 2},
                                             {0x4000, 3}, {0x3FFFFF, 3}, {0x400000, 4}};
  for (const auto& [length, prefix] : cases) {
    std::string counted;
    appendCounted(counted, std::string(length, 'x'));
    std::string_view data;
    EXPECT_EQ(readCounted(counted, data), length + prefix);
    EXPECT_EQ(data.size(), length);
  }
}

TEST(ValuePack, IsOrderedWhateverTheOrderOfAdding) {
  lexpk_packer packer;
  ASSERT_EQ(lexpk_packer_add(packer, {2, 5}, LEXPK_RAW, "ab"), LEX_OK);
  ASSERT_EQ(lexpk_packer_add(packer, {0, 0}, LEXPK_LANGDETECT, "\x0c\x05"), LEX_OK);
  ASSERT_EQ(lexpk_packer_add(packer, {0, 0}, LEXPK_BOUNCE, "\x07"), LEX_OK);
  // Refused fields leave neither a bit nor a section.
  EXPECT_EQ(lexpk_packer_add(packer, {0, 0}, LEXPK_BOUNCE, "\x08"), LEX_FAILED);
  EXPECT_EQ(lexpk_packer_add(packer, {0, 0}, LEXPK_SDK, "short"), LEX_INVALID);
  EXPECT_EQ(lexpk_packer_add(packer, {1, 0}, LEXPK_SDK, "short"), LEX_INVALID);
  const std::string value = lexpk_packer_pack(packer);
  // Section (0, 0) has the bits 0x20 | 0x08 = 0x28, then 07 and 010c05. Section (2, 5) has 0x80,
  // then the length 02 and "ab".
  EXPECT_EQ(hexFromBytes(value), "00002807010c05020580026162");

  lexpk_unpacker unpacker;
  std::string unpacked;
  std::string_view raw;
  ASSERT_EQ(lexpk_unpacker_set_data(unpacker, value), LEX_OK);
  EXPECT_EQ(unpacker.field, LEXPK_BOUNCE);
  EXPECT_EQ(lexpk_unpacker_get(unpacker, raw), LEX_WRONG_USE);
  EXPECT_EQ(lexpk_unpacker_next_field(unpacker), LEXPK_LANGDETECT);
  EXPECT_EQ(lexpk_unpacker_next_field(unpacker), LEXPK_NO_FIELD);
  EXPECT_EQ(lexpk_unpacker_unpack(unpacker, unpacked), LEX_WRONG_USE);
  EXPECT_EQ(lexpk_unpacker_set_section(unpacker, {1, 0}), 0);
  EXPECT_EQ(lexpk_unpacker_get(unpacker, raw), LEX_OK);  // it stands on (2, 5)
  EXPECT_EQ(raw, "ab");
  EXPECT_EQ(lexpk_unpacker_next_section(unpacker), 0);
  // Goes back from (2, 5), which makes the unpacker start again from the whole value.
  EXPECT_EQ(lexpk_unpacker_set_section(unpacker, {0, 0}), 1);
  EXPECT_EQ(lexpk_unpacker_set_field(unpacker, LEXPK_SDK), 0);
  EXPECT_EQ(lexpk_unpacker_set_field(unpacker, LEXPK_LANGDETECT), 1);
  EXPECT_EQ(lexpk_unpacker_unpack(unpacker, unpacked), LEX_OK);
  EXPECT_EQ(unpacked, "\x0c\x05");
}

TEST(ValuePack, TellsDamage) {
  // In turn: shorter than a header, no field bits, a field bit without data, the bit 0x01 that no
  // field has, and a RAW length of 5 with one byte behind it.
  const std::pair<const char*, int> cases[] = {{"0000", LEX_INVALID},
                                               {"00000007", LEX_INVALID},
                                               {"000040", LEX_FAILED},
                                               {"00002107", LEX_FAILED},
                                               {"0000800541", LEX_INVALID}};
  for (const auto& [hex, result] : cases) {
    lexpk_unpacker unpacker;
    EXPECT_EQ(lexpk_unpacker_set_data(unpacker, bytes(hex)), result) << hex;
  }
}

}  // namespace
}  // namespace Quellex
