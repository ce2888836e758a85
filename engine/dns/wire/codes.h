#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// The numbers that the resolver and the look-up service speak in, and their names.
namespace Quellex {

// Results of the resolver. Success is 0 or a count.
enum dns_result : int {
  DNS_OK = 0,
  DNS_E_INTERNAL = -1,
  DNS_E_TEMPFAIL = -2,
  DNS_E_PROTOCOL = -3,
  DNS_E_NXDOMAIN = -4,
  DNS_E_NODATA = -5,
  DNS_E_NOMEM = -6,
  DNS_E_BADQUERY = -7,
  DNS_E_INVALID = -8,
  DNS_E_READ = -9,
  DNS_E_WRITE = -10,
  DNS_E_FORMAT = -17,
  DNS_E_TOOMANY = -18,
  DNS_E_UNSUPPORTED = -20,
  DNS_E_NOBUFS = -22,
};
const char* dns_error_text(int result);

constexpr const char* dns_version_text() { return "6.6.1-8"; }
constexpr int dns_version_number() { return 0x06060108; }
constexpr int dns_version_code() { return 10883; }

// Results of the look-up service.
enum orvel_result : int {
  ORVEL_OK = 0,
  ORVEL_FAILED = 1,
  ORVEL_NO_MEMORY = 2,
  ORVEL_FILE_ERROR = 3,
  ORVEL_THREAD_ERROR = 4,
  ORVEL_DNS_ERROR = 5,
  ORVEL_BAD_PARAMETER = 6,
  ORVEL_TIMED_OUT = 7,
  ORVEL_SERVER_ERROR = 8,
  ORVEL_NXDOMAIN = 9,
  ORVEL_NO_ZONES = 10,
  ORVEL_NO_DATA = 11,
  ORVEL_NO_PARSER = 12,
};
const char* orvel_strerror(int result);  // null where there is no text
int orvel_dns_error(int resolverResult);

// Record types, and behind them the query types that only the look-up service has.
enum dns_type : int {
  DNS_A = 1,
  DNS_NS = 2,
  DNS_CNAME = 5,
  DNS_SOA = 6,
  DNS_WKS = 11,
  DNS_PTR = 12,
  DNS_HINFO = 13,
  DNS_MINFO = 14,
  DNS_MX = 15,
  DNS_TXT = 16,
  DNS_SIG = 24,
  DNS_KEY = 25,
  DNS_AAAA = 28,
  DNS_SRV = 33,
  DNS_NAPTR = 35,
  DNS_A6 = 38,
  DNS_OPT = 41,
  DNS_DS = 43,
  DNS_RRSIG = 46,
  DNS_NSEC = 47,
  DNS_DNSKEY = 48,
  DNS_NSEC3 = 50,
  DNS_IXFR = 251,
  DNS_AXFR = 252,
  DNS_ANY = 255,
  DNS_LAST_TYPE = 65535,

  // Asked once under each zone of their list.
  BL_IP = 65537,
  BL_DOM,
  BL_IP_TXT,
  BL_DOM_TXT,
  BL_A6,
  BL_MX,
  BL_SRV,
  BL_CNAME,
  BL_NS,

  DNS_ETXT = 0x20001,    // texts with their length bytes
  ORVEL_SYNC = 0x20002,  // a node that asks nothing
  DNS_PKT = 0x20003,     // an answer that is the whole message
};

enum dns_class : int { DNS_CLASS_IN = 1, DNS_CLASS_ANY = 255 };

enum dns_rcode : int {
  DNS_NOERROR = 0,
  DNS_FORMERR = 1,
  DNS_SERVFAIL = 2,
  DNS_NXDOMAIN = 3,
  DNS_NOTIMPL = 4,
  DNS_REFUSED = 5,
};

struct dns_code_name {
  int code;
  std::string_view name;
};
std::span<const dns_code_name> dns_type_names();
// In either case of letters; -1 for an unknown name.
int dns_code_by_name(std::span<const dns_code_name> table, std::string_view name);
std::string dns_code_unknown_name(std::string_view word, int code);  // "TYPE#65"

// A code without a name gets the form above.
std::string dns_type_name(int type);
std::string dns_class_name(int recordClass);
std::string dns_rcode_name(int rcode);
std::string dns_opcode_name(int opcode);
std::string dns_ednsopt_name(int option);
std::string dns_section_name(int section);

}  // namespace Quellex
