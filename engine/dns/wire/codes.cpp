#include "engine/dns/wire/codes.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// From 0 downwards.
constexpr const char* kErrorTexts[] = {
    "successeful completion",
    "internal error",
    "temporary failure in name resolution",
    "protocol error",
    "domain name does not exist",
    "valid domain but no data of requested type",
    "out of memory",
    "malformed query",
    "invalid argument",
    "file read error",
    "file write error",
    "file seek error",
    "file tell error",
    "call would block or try again",
    "resource is busy",
    "permission error",
    "resource deadlock would occur",
    "format error",
    "too many arguments",
    "address family is not supported",
    "functionality is not supported",
    "protocol is not supported",
    "no buffer space available",
};

constexpr const char* kServiceTexts[] = {
    "ORVEL call is finished with success",
    "ORVEL failed with unspecified reason",
    "ORVEL failed because can't allocate enough memory",
    "ORVEL failed because of error while work with file",
    "ORVEL failed because of multi-threading error",
    "ORVEL failed because of DNS library error",
    "ORVEL failed because of incorrect parameter value",
    "ORVEL action timed out",
    "ORVEL failed because of server thread error",
    "ORVEL NXDOMAIN answer for this query",
    "ORVEL no zones defined for specified query type",
    "ORVEL no data in specified location",
};

constexpr dns_code_name kTypes[] = {
    {0, "INVALID"},  {1, "A"},       {2, "NS"},      {3, "MD"},          {4, "MF"},      {5, "CNAME"},
    {6, "SOA"},      {7, "MB"},      {8, "MG"},      {9, "MR"},          {10, "NULL"},   {11, "WKS"},
    {12, "PTR"},     {13, "HINFO"},  {14, "MINFO"},  {15, "MX"},         {16, "TXT"},    {17, "RP"},
    {18, "AFSDB"},   {19, "X25"},    {20, "ISDN"},   {21, "RT"},         {22, "NSAP"},   {23, "NSAP_PTR"},
    {24, "SIG"},     {25, "KEY"},    {26, "PX"},     {27, "GPOS"},       {28, "AAAA"},   {29, "LOC"},
    {30, "NXT"},     {31, "EID"},    {32, "NIMLOC"}, {33, "SRV"},        {34, "ATMA"},   {35, "NAPTR"},
    {36, "KX"},      {37, "CERT"},   {38, "A6"},     {39, "DNAME"},      {40, "SINK"},   {41, "OPT"},
    {42, "APL"},     {43, "DS"},     {44, "SSHFP"},  {45, "IPSECKEY"},   {46, "RRSIG"},  {47, "NSEC"},
    {48, "DNSKEY"},  {49, "DHCID"},  {50, "NSEC3"},  {51, "NSEC3PARAM"}, {55, "HIP"},    {56, "NINFO"},
    {57, "RKEY"},    {58, "TALINK"}, {99, "SPF"},    {100, "UINFO"},     {101, "UID"},   {102, "GID"},
    {103, "UNSPEC"}, {249, "TKEY"},  {250, "TSIG"},  {251, "IXFR"},      {252, "AXFR"},  {253, "MAILB"},
    {254, "MAILA"},  {255, "ANY"},   {256, "URI"},   {32768, "TA"},      {32769, "DLV"}, {65536, "MAX"},
};
constexpr dns_code_name kClasses[] = {{0, "INVALID"}, {1, "IN"},     {3, "CH"},
                                      {4, "HS"},      {254, "NONE"}, {255, "ANY"}};
constexpr dns_code_name kRcodes[] = {
    {0, "NOERROR"},  {1, "FORMERR"},  {2, "SERVFAIL"},  {3, "NXDOMAIN"},  {4, "NOTIMPL"},
    {5, "REFUSED"},  {6, "YXDOMAIN"}, {7, "YXRRSET"},   {8, "NXRRSET"},   {9, "NOTAUTH"},
    {10, "NOTZONE"}, {16, "BADSIG"},  {17, "BADKEY"},   {18, "BADTIME"},  {19, "BADMODE"},
    {20, "BADNAME"}, {21, "BADALG"},  {22, "BADTRUNC"}, {4095, "DCFAIL"},
};
constexpr dns_code_name kOpcodes[] = {{0, "QUERY"},  {1, "IQUERY"}, {2, "STATUS"},
                                      {4, "NOTIFY"}, {5, "UPDATE"}, {15, "DCACHE"}};
constexpr dns_code_name kEdnsOptions[] = {{0, "INVALID"}, {1, "LLQ"},   {2, "UL"},
                                          {3, "NSID"},    {4, "OWNER"}, {65535, "ANY"}};
constexpr dns_code_name kSections[] = {{0, "QUERY"},      {1, "ANSWER"}, {2, "AUTHORITY"},
                                       {3, "ADDITIONAL"}, {9, "ZONE"},   {10, "PREREQUISITES"},
                                       {11, "UPDATE"}};

std::string nameOf(std::span<const dns_code_name> table, std::string_view word, int code) {
  const auto found = std::ranges::find(table, code, &dns_code_name::code);
  return found == table.end() ? dns_code_unknown_name(word, code) : std::string(found->name);
}

}  // namespace

const char* dns_error_text(int result) {
  return result > -std::ssize(kErrorTexts) ? kErrorTexts[-std::min(result, 0)] : "unknown error";
}

const char* orvel_strerror(int result) {
  return result >= 0 && result < std::ssize(kServiceTexts) ? kServiceTexts[result] : nullptr;
}

int orvel_dns_error(int resolverResult) {
  constexpr struct {
    int lowest, highest, result;
  } kRanges[] = {
      {0, 0, ORVEL_OK},
      {-2, -2, ORVEL_TIMED_OUT},
      {-4, -4, ORVEL_NXDOMAIN},
      {-5, -5, ORVEL_NO_DATA},
      {-6, -6, ORVEL_NO_MEMORY},
      {-8, -7, ORVEL_BAD_PARAMETER},
      {-12, -9, ORVEL_FILE_ERROR},
      {-16, -13, ORVEL_THREAD_ERROR},
  };
  for (const auto& range : kRanges) {
    if (resolverResult >= range.lowest && resolverResult <= range.highest) return range.result;
  }
  return ORVEL_DNS_ERROR;
}

std::span<const dns_code_name> dns_type_names() { return kTypes; }

int dns_code_by_name(std::span<const dns_code_name> table, std::string_view name) {
  const auto found =
      std::ranges::find_if(table, [name](const auto& row) { return equalNoCase(row.name, name); });
  return found == table.end() ? -1 : found->code;
}

std::string dns_code_unknown_name(std::string_view word, int code) {
  std::string name(word);
  toUpper(name);
  return name + '#' + intToString(code);
}

std::string dns_type_name(int type) { return nameOf(kTypes, "type", type); }
std::string dns_class_name(int recordClass) { return nameOf(kClasses, "class", recordClass); }
std::string dns_rcode_name(int rcode) { return nameOf(kRcodes, "rcode", rcode); }
std::string dns_opcode_name(int opcode) { return nameOf(kOpcodes, "opcode", opcode); }
std::string dns_ednsopt_name(int option) { return nameOf(kEdnsOptions, "xopt", option); }
std::string dns_section_name(int section) { return nameOf(kSections, "section", section); }

}  // namespace Quellex
