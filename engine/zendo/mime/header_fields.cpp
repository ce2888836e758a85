/*
 * Two lookups in constant tables. A header field's name leads to the kind of its value and the
 * feature codes for what is found in it; such a code then leads to the codes for the parts of the
 * address or link, such as its user and domain. Both return pointers or references into the
 * tables, which live as long as the program, so nobody has to free them.
 */
#include "engine/zendo/mime/header_fields.h"

#include <array>

#include "engine/kit/name_table.h"
#include "engine/zendo/text/token.h"

namespace Quellex {
namespace {

using enum FieldValue;

// The first code is for the value or the mail address in it, the second for a link; 0 or none
// means that nothing is reported under it. Several names may share a code, as "to", "cc" and "bcc"
// do. Case does not matter in the lookup.
constexpr KnownField kFields[] = {
    {"subject", text},
    {"from", mailboxes, ZENDO_FROMEMAIL},
    {"to", mailboxes, ZENDO_RCPTTOEMAIL},
    {"cc", mailboxes, ZENDO_RCPTTOEMAIL},
    {"bcc", mailboxes, ZENDO_RCPTTOEMAIL},
    {"received", received},
    {"x-received", received, ZENDO_XRECEIVED_HAS_IP},
    {"content-type", contentType},
    {"content-disposition", disposition},
    {"content-transfer-encoding", encoding},
    {"date", date},
    {"message-id", messageId, ZENDO_MESSAGE_ID},
    {"sender", mailboxes, ZENDO_SENDEREMAIL},
    {"x-sender", mailboxes, ZENDO_XSENDEREMAIL},
    {"reply-to", mailboxes, ZENDO_HREPLYTOEMAIL},
    {"resent-sender", mailboxes, ZENDO_HRSENDEREMAIL},
    {"resent-from", mailboxes, ZENDO_HRFROMEMAIL},
    {"resent-to", mailboxes, ZENDO_HRTOEMAIL},
    {"resent-cc", mailboxes, ZENDO_HRTOEMAIL},
    {"resent-bcc", mailboxes, ZENDO_HRTOEMAIL},
    {"envelopefrom", mailboxes, ZENDO_HENVFROMEMAIL},
    {"x-envelope-from", mailboxes, ZENDO_HENVFROMEMAIL},
    {"envelope-sender", address, ZENDO_HENVSENDEREMAIL},
    {"return-path", address, ZENDO_HRETPATHEMAIL},
    {"delivered-to", address, ZENDO_HDELVTOEMAIL},
    {"x-delivered-to", address, ZENDO_HDELVTOEMAIL},
    {"apparently-to", address, ZENDO_HAPPARTOEMAIL},
    {"x-apparently-to", address, ZENDO_HAPPARTOEMAIL},
    {"apparently-resent-to", address, ZENDO_HAPPARRTOEMAIL},
    {"envelope-recipients", address, ZENDO_HENVRCPTSEMAIL},
    {"envelope-to", address, ZENDO_HENVTOEMAIL},
    {"x-envelope-to", address, ZENDO_HENVTOEMAIL},
    {"x-original-to", address, ZENDO_HXORIGTOEMAIL},
    {"x-rcpt-to", address, ZENDO_HXRCPTOEMAIL},
    {"x-real-to", address, ZENDO_HXREALTOEMAIL},
    {"errors-to", address, ZENDO_HERRORSTOEMAIL},
    {"x-loop", address, ZENDO_HXLOOPEMAIL},
    {"x-beenthere", address, ZENDO_BEEN_THERE},
    {"list-unsubscribe", links, ZENDO_HLUNSUBSCREMAIL, ZENDO_HLUNSUBSCRURL},
    {"list-subscribe", links, ZENDO_HLSUBSCREMAIL, ZENDO_HLSUBSCRURL},
    {"list-post", links, ZENDO_HLPOSTEMAIL, ZENDO_HLPOSTURL},
    {"list-help", links, ZENDO_HLHELPEMAIL, ZENDO_HLHELPURL},
    {"list-owner", links, ZENDO_HLOWNEREMAIL, ZENDO_HLOWNERURL},
    {"list-archive", links, 0, ZENDO_HLARCHIVEURL},
    {"mailing-list", links, ZENDO_HMLISTEMAIL, ZENDO_HMLISTURL},
    {"x-mailing-list", links, ZENDO_HMLISTEMAIL, ZENDO_HMLISTURL},
    {"list-id", listId, ZENDO_HLID},
    {"x-originating-ip", ipAddress, ZENDO_ORIGIP},
    {"x-sender-ip", ipAddress, ZENDO_XSENDERIP},
};

// Stands for all names that are not in the table, so that a caller gets a valid reference in any
// case.
constexpr KnownField kOther{};

// In each row: the code found, then those for its user, domain, IPv4 and IPv6 address. A 0 means
// there is none. Only ZENDO_URL tells the two kinds of IP address apart; the other rows repeat the
// same code. A code may have one row only, since a later one would replace it in the table below.
constexpr FollowUps kFollowUps[] = {
    {ZENDO_EMAIL, 0, ZENDO_DOMAIN, ZENDO_IPDOMAIN, ZENDO_IPDOMAIN},
    {ZENDO_FROMEMAIL, ZENDO_FROMUSER, ZENDO_HFROMDOMAIN, ZENDO_HFROMIP, ZENDO_HFROMIP},
    {ZENDO_HEADERTOEMAIL, ZENDO_HEADERTOUSER, ZENDO_HTODOMAIN, ZENDO_HTOIP, ZENDO_HTOIP},
    {ZENDO_RCPTTOEMAIL, ZENDO_RCPTTOUSER, ZENDO_RCPTTODOMAIN, ZENDO_RCPTTOIP, ZENDO_RCPTTOIP},
    {ZENDO_SMTPFROMEMAIL, ZENDO_SMTPFROMUSER, ZENDO_SMTPFROMDOMAIN, ZENDO_SMTPFROMIP, ZENDO_SMTPFROMIP},
    {ZENDO_SENDEREMAIL, ZENDO_SENDERUSER, ZENDO_HSENDERDOMAIN, ZENDO_HSENDERIP, ZENDO_HSENDERIP},
    {ZENDO_HRSENDEREMAIL, ZENDO_HRSENDERUSER, ZENDO_HRSENDERDOMAIN, ZENDO_HRSENDERIP, ZENDO_HRSENDERIP},
    {ZENDO_HRFROMEMAIL, ZENDO_HRFROMUSER, ZENDO_HRFROMDOMAIN, ZENDO_HRFROMIP, ZENDO_HRFROMIP},
    {ZENDO_HRTOEMAIL, ZENDO_HRTOUSER, ZENDO_HRTODOMAIN, ZENDO_HRTOIP, ZENDO_HRTOIP},
    {ZENDO_HENVFROMEMAIL, ZENDO_HENVFROMUSER, ZENDO_HENVFROMDOMAIN, ZENDO_HENVFROMIP, ZENDO_HENVFROMIP},
    {ZENDO_HENVSENDEREMAIL, ZENDO_HENVSENDERUSER, ZENDO_HENVSENDERDOMAIN, ZENDO_HENVSENDERIP,
     ZENDO_HENVSENDERIP},
    {ZENDO_HRETPATHEMAIL, ZENDO_HRETPATHUSER, ZENDO_HRETPATHDOMAIN, ZENDO_HRETPATHIP, ZENDO_HRETPATHIP},
    {ZENDO_HDELVTOEMAIL, ZENDO_HDELVTOUSER, ZENDO_HDELVTODOMAIN, ZENDO_HDELVTOIP, ZENDO_HDELVTOIP},
    {ZENDO_HREPLYTOEMAIL, ZENDO_HREPLYTOUSER, ZENDO_HREPLYTODOMAIN, ZENDO_HREPLYTOIP, ZENDO_HREPLYTOIP},
    {ZENDO_HLUNSUBSCREMAIL, ZENDO_HLUNSUBSCRUSER, ZENDO_HLUNSUBSCRDOMAIN, ZENDO_HLUNSUBSCRIP,
     ZENDO_HLUNSUBSCRIP},
    {ZENDO_XSENDEREMAIL, ZENDO_XSENDERUSER, ZENDO_HXSENDERDOMAIN, ZENDO_HXSENDERIP, ZENDO_HXSENDERIP},
    {ZENDO_URL, 0, ZENDO_DOMAIN, ZENDO_IPDOMAIN, ZENDO_IP6DOMAIN},
    {ZENDO_RELPATH, 0, ZENDO_DOMAINSEQ, ZENDO_IPDOMAINSEQ, ZENDO_IPDOMAINSEQ},
    {ZENDO_HLUNSUBSCRURL, 0, ZENDO_HLUNSUBSCRDOMAIN, ZENDO_HLUNSUBSCRIP, ZENDO_HLUNSUBSCRIP},
};

// Built by the compiler, with a null pointer for codes that have no row. The one extra place makes
// ZENDO_FEATURE_TYPE_COUNT itself a valid index. A row whose code lies outside the table would not
// compile.
constexpr std::array<const FollowUps*, ZENDO_FEATURE_TYPE_COUNT + 1> kFollowUpsByType = [] {
  std::array<const FollowUps*, ZENDO_FEATURE_TYPE_COUNT + 1> table{};
  for (const FollowUps& row : kFollowUps) table[static_cast<size_t>(row.code - ZENDO_FEATURE_BASE)] = &row;
  return table;
}();

}  // namespace

const KnownField& zendo_find_field(std::string_view name) {
  // Built at the first call. Places in it are those of kFields, which is why the result can serve
  // as an index there.
  static const NameTable table(kFields);
  const int place = table.findNoCase(name);
  return place < 0 ? kOther : kFields[place];
}

// Null for codes that have nothing to follow, such as ZENDO_MESSAGE_ID, so callers must check.
const FollowUps* zendo_find_follow_ups(int code) {
  // A code below the base wraps to a huge number, so the one comparison turns away codes on both
  // sides.
  size_t type = static_cast<size_t>(code - ZENDO_FEATURE_BASE);
  return type < kFollowUpsByType.size() ? kFollowUpsByType[type] : nullptr;
}

}  // namespace Quellex
