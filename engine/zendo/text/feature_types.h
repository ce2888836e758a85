#pragma once

#include <cstddef>
#include <string_view>

#include "engine/base/limit.h"

namespace Quellex {

// Every kind of feature the kit extracts, counts and stores: number and name.
// The numbers are written to statistics files and are never reassigned.
// clang-format off
#define ZENDO_FEATURE_TYPES(X) \
  X(1, URL) X(2, DOMAIN) X(3, EMAIL) X(4, PHONE) X(5, IP) X(6, SUSPECT) X(7, WORD) X(8, XWORD) \
  X(9, NoneSpNum) X(10, CHARSET) X(11, MONEY) X(12, NUMBER) X(13, TIME) X(14, HTML) X(15, LatinNum) \
  X(16, LatinENum) X(17, CyrLatNum) X(18, LetterNum) X(19, LatinBasic) X(20, Latin) X(21, LatinE) \
  X(22, Armenian) X(23, Greek) X(24, Coptic) X(25, Cyrillic) X(26, CyrLat) X(27, Georgian) \
  X(28, Phonetic) X(29, Ethiopic) X(30, NKo) X(31, Tifinagh) X(32, Arabic) X(33, Hebrew) X(34, Syriac) \
  X(35, Thaana) X(36, Cherokee) X(37, CanadAboriglSyl) X(38, Deseret) X(39, Glagolitic) X(40, Shavian) \
  X(41, Osmanya) X(42, Bengali) X(43, Devanagari) X(44, Gujarati) X(45, Gurmukhi) X(46, Kannada) \
  X(47, Limbu) X(48, Malayalam) X(49, Oriya) X(50, Sinhala) X(51, SylotiNagri) X(52, Tamil) \
  X(53, Telugu) X(54, Buhid) X(55, Hanunoo) X(56, Tagalog) X(57, Tagbanwa) X(58, Buginese) X(59, Khmer) \
  X(60, Lao) X(61, Myanmar) X(62, NewTaiLue) X(63, TaiLe) X(64, Thai) X(65, HanIdeograph) \
  X(66, RadicalsStroke) X(67, Bopomofo) X(68, Hiragana) X(69, Katakana) X(70, Hangul) X(71, Yi) \
  X(72, Kharoshthi) X(73, Mongolian) X(74, Phags_pa) X(75, Tibetan) X(76, Ancient) X(77, Currency) \
  X(78, Math) X(79, SupSubscript) X(80, LetterlikeSym) X(81, NumbForm) X(82, EncldAlphanum) \
  X(83, LatinDigit) X(84, IPDOMAIN) X(85, RFDOMAIN1) X(86, RFDOMAIN2) X(87, FROMEMAIL) X(88, RULE) \
  X(89, HEADERTOEMAIL) X(90, HEADERTOUSER) X(91, FROMUSER) X(92, RCPTTOUSER) X(93, RCPTTOEMAIL) \
  X(94, SMTPFROMUSER) X(95, SMTPFROMEMAIL) X(96, RELPATH) X(97, SUMMARY) X(98, ERROR) X(99, PHRASE) \
  X(100, PHRASEID) X(101, IPRANGEID) X(102, OTHERID) X(103, SMTPFROMDOMAIN) X(104, SMTPFROMIP) \
  X(105, HELO) X(106, RAW) X(107, KALTODOMAIN) X(108, HTMLCHARSET) X(109, FIELDCHARSET) \
  X(110, RFDOMAINX1) X(111, RFDOMAINX2) X(112, XNUMBER) X(113, IPTEXT) X(114, NumbersSeq) \
  X(115, INVURL) X(116, SENDEREMAIL) X(117, SENDERUSER) X(118, RCPTTOIP) X(119, RCPTTODOMAIN) \
  X(120, HFROMIP) X(121, HFROMDOMAIN) X(122, HTOIP) X(123, HTODOMAIN) X(124, HSENDERIP) \
  X(125, HSENDERDOMAIN) X(126, HRSENDEREMAIL) X(127, HRSENDERUSER) X(128, HRSENDERIP) \
  X(129, HRSENDERDOMAIN) X(130, HRFROMEMAIL) X(131, HRFROMUSER) X(132, HRFROMIP) X(133, HRFROMDOMAIN) \
  X(134, HRTOEMAIL) X(135, HRTOUSER) X(136, HRTOIP) X(137, HRTODOMAIN) X(138, HENVFROMEMAIL) \
  X(139, HENVFROMUSER) X(140, HENVFROMIP) X(141, HENVFROMDOMAIN) X(142, HENVSENDEREMAIL) \
  X(143, HENVSENDERUSER) X(144, HENVSENDERIP) X(145, HENVSENDERDOMAIN) X(146, HRETPATHEMAIL) \
  X(147, HRETPATHUSER) X(148, HRETPATHIP) X(149, HRETPATHDOMAIN) X(150, HDELVTOEMAIL) \
  X(151, HDELVTOUSER) X(152, HDELVTOIP) X(153, HDELVTODOMAIN) X(154, HREPLYTOEMAIL) \
  X(155, HREPLYTOUSER) X(156, HREPLYTOIP) X(157, HREPLYTODOMAIN) X(158, HLUNSUBSCREMAIL) \
  X(159, HLUNSUBSCRUSER) X(160, HLUNSUBSCRIP) X(161, HLUNSUBSCRDOMAIN) X(162, HLUNSUBSCRURL) \
  X(163, HLSUBSCREMAIL) X(164, HLSUBSCRURL) X(165, HLPOSTEMAIL) X(166, HLPOSTURL) X(167, HLHELPEMAIL) \
  X(168, HLHELPURL) X(169, HLOWNEREMAIL) X(170, HLOWNERURL) X(171, HLARCHIVEURL) X(172, HMLISTEMAIL) \
  X(173, HMLISTURL) X(174, HAPPARTOEMAIL) X(175, HENVRCPTSEMAIL) X(176, HAPPARRTOEMAIL) \
  X(177, HENVTOEMAIL) X(178, HXORIGTOEMAIL) X(179, HXRCPTOEMAIL) X(180, HXREALTOEMAIL) \
  X(181, HERRORSTOEMAIL) X(182, HXLOOPEMAIL) X(183, ORIGIP) X(184, XSENDERIP) X(185, HLID) \
  X(186, XSENDEREMAIL) X(187, XSENDERUSER) X(188, HXSENDERIP) X(189, HXSENDERDOMAIN) X(190, DOMAINSEQ) \
  X(191, IPDOMAINSEQ) X(192, IP6DOMAIN) X(193, IP6) X(194, COLUMN) X(195, BODYCVSDATE)
// clang-format on

// The token codes of features: 4096 plus the type (ZENDO_URL is 4097).
enum zendo_feature_code : int {
#define ZENDO_FEATURE_CODE(number, name) ZENDO_##name = 4096 + number,
  ZENDO_FEATURE_TYPES(ZENDO_FEATURE_CODE)
#undef ZENDO_FEATURE_CODE
};

constexpr int ZENDO_FEATURE_BASE = 4096;
constexpr int ZENDO_FEATURE_TYPE_COUNT = 195;

// Words of letters: phrases and digests are made of them.
constexpr bool zendo_is_word(int code) {
  return code == ZENDO_WORD || (code >= ZENDO_LatinBasic && code <= ZENDO_Ancient) ||
         code == ZENDO_LatinDigit;
}

// The type's text form in log lines, exports and lookups. Only the low byte of
// the code counts, so a bare type will do. Null when there is no such type.
const char* zendo_feature_type_name(int code);

// The type whose name is exactly this text, 0 when there is none.
int zendo_feature_type_by_name(std::string_view name);

// Bytes of a feature's text, and of any other token's.
constexpr size_t ZENDO_LONGEST_TOKEN = usualOrSmall(1023, 63);

}  // namespace Quellex
