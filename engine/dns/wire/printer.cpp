/*
 * Prints a DNS message as text, in the manner of dig. dns_print_message takes the header and then
 * the four sections in order, with one iterator for all of them; each record's data is split up by
 * a form, a row of letters that data() hands to field() one by one. The verbosity decides how much
 * comes out: 0 gives bare data, 1 adds owner and type, and from 2 on there are also the header,
 * the headings, the question, TTL, class and EDNS options. Output is appended, so what was printed
 * before an error stays.
 */
#include "engine/dns/wire/printer.h"

#include <algorithm>
#include <ctime>

#include "engine/base/address_text.h"
#include "engine/base/base_encoding.h"
#include "engine/dns/wire/reader.h"

namespace Quellex {
namespace {

constexpr int kUpdateOpcode = 5;
constexpr std::string_view kParseError = "<parse error>";

// The data of a type as a row of letters, one for each field; anything else is printed as it is.
//   1 2 4  a number of so many bytes      a A  an IPv4, IPv6 address    n  a name       t  a time
//   s      a string                       S    strings to the end       M  a MAC address
//   x b    the rest in hex, Base64        B    the same behind a blank, if there is any
//   p T    a bitmap of ports, of types    z h  the salt, the hash of NSEC3
struct Form {
  int type;
  std::string_view fields;
};

// Blanks in a form are printed too, which is why MINFO ends with one. No blank stands before p, B
// and T, since these bring their own.
constexpr Form kForms[] = {
    {DNS_A, "a"},
    {DNS_SOA, "n n 4 4 4 4 4"},
    {DNS_WKS, "a 1p"},
    {DNS_HINFO, "s s"},
    {DNS_MINFO, "n n "},
    {DNS_MX, "2 n"},
    {DNS_TXT, "S"},
    {DNS_SIG, "2 1 1 4 t t 2 n b"},
    {DNS_RRSIG, "2 1 1 4 t t 2 n b"},
    {DNS_KEY, "2 1 1B"},
    {DNS_DNSKEY, "2 1 1B"},
    {DNS_AAAA, "A"},
    {DNS_SRV, "2 2 2 n"},
    {DNS_NAPTR, "2 2 s s s n"},
    {DNS_DS, "2 1 1 x"},
    {DNS_NSEC, "nT"},
    {DNS_NSEC3, "1 1 2 z hT"},
};

std::string_view formOf(int type) {
  const auto found = std::ranges::find(kForms, type, &Form::type);
  if (found != std::end(kForms)) return found->fields;
  // A type that isn't in the table is printed as one name if its layout says so, and otherwise in
  // hex: type 65 with the bytes be ef gives "beef".
  return dns_layout_of(type).names == 1 ? "n" : "x";
}

// Empty when the length is wrong.
std::string_view formOf(const dns_edns_option& option) {
  constexpr int kLongLivedQuery = 1, kLease = 2, kOwner = 4;
  const size_t size = option.data.size();
  // The length isn't checked here; data() reports an option that is not 4 bytes long.
  if (option.code == kLease) return "4";
  if (option.code != kLongLivedQuery && option.code != kOwner) return "x";
  // Below, the first two bytes are read to tell the version.
  if (size < 2) return {};
  if (option.code == kLongLivedQuery) return dns_read_u16(option.data) == 1 ? "2 2 2 2 4" : "x";
  if (option.data[0] != 0) return "x";
  // Two numbers and one MAC address take 8 bytes, a second address makes 14, and 4 or 6 bytes more
  // make 18 or 20. Other lengths get the shortest form, which data() then finds not to fit.
  return size == 18 || size == 20 ? "1 1 M M x" : size == 14 ? "1 1 M M" : "1 1 M";
}

std::string addressText(int family, std::string_view bytes) {
  // The converter gets a pointer without a length, so it must not be called when there were too
  // few bytes.
  return bytes.empty() ? "" : dns_addr_to_text(family, reinterpret_cast<const uint8_t*>(bytes.data()));
}

std::string timeDigits(std::time_t seconds) {
  std::tm time = {};
  // In UTC, so the text doesn't depend on the local time zone: 86400 gives 19700102000000.
  gmtime_r(&seconds, &time);
  return formatString("%04d%02d%02d%02d%02d%02d", time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,
                      time.tm_hour, time.tm_min, time.tm_sec);
}

std::string macText(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) text += formatString(text.empty() ? "%x" : ":%x", static_cast<uint8_t>(byte));
  return text;
}

// With the alphabet that keeps the order, and without filling.
std::string base32Hex(std::string_view bytes) {
  std::string text = base32Encode(bytes);
  // The filling has to go before the loop, where '=' would give an index outside the alphabet.
  std::erase(text, '=');
  // A to Z stand for 0 to 25 and 2 to 7 for 26 to 31; each is replaced by the character of the
  // same value. "foo" goes from MZXW6 to CPNMU.
  for (char& c : text) c = "0123456789ABCDEFGHIJKLMNOPQRSTUV"[isDigit(c) ? c - '2' + 26 : upperCase(c) - 'A'];
  return text;
}

std::string bitNames(std::string_view bitmap, int first, std::string (*nameOf)(int)) {
  std::string text;
  for (size_t bit = 0; bit < bitmap.size() * 8; ++bit) {
    // The highest bit of a byte comes first: 0x40 in the byte at index 3 is 3 * 8 + 1 = 25.
    if (bitmap[bit / 8] & 0x80 >> bit % 8) text += ' ' + nameOf(first + static_cast<int>(bit));
  }
  return text;
}

std::string typeBitmap(dns_bytes& in) {
  std::string text;
  while (!in.rest().empty()) {
    const int window = in.u8();
    // Each window covers 256 types, so the first bit of window 1 is type 256.
    text += bitNames(in.counted(), window * 256, dns_type_name);
  }
  return text;
}

// To the column of so many tab stops, with one tab at the least.
std::string padded(const std::string& text, size_t stops) {
  // With 3 stops, 7 characters get three tabs and 8 get two. The limit of stops - 1 keeps the
  // count from falling below one.
  return text + std::string(stops - std::min(text.size() / 8, stops - 1), '\t');
}

// Keeps a reference to the output and a view of the message, so both must outlive it.
class Printer {
 public:
  Printer(std::string& out, int verbosity, std::string_view message)
      : out_(out), verbosity_(verbosity), message_(message), header_(dns_msg_iter(message).header()) {}

  void header();
  bool section(dns_msg_iter& records, int section);

 private:
  std::string sectionName(int section) const {
    // In an update the sections before the additional one have names of their own, 9 places
    // further on.
    return dns_section_name(header_.opcode() == kUpdateOpcode && section < DNS_ADDITIONAL ? section + 9
                                                                                          : section);
  }
  int status() const;
  void record(const dns_parsed_rr& record);
  void options(const dns_parsed_rr& record);
  void data(std::string_view form, std::string_view bytes);
  std::string field(char kind, dns_bytes& in) const;
  std::string string(std::string_view bytes) const;

  std::string& out_;
  const int verbosity_;
  const std::string_view message_;
  const dns_header header_;
};

int Printer::status() const {
  // An iterator of its own, so that looking ahead for the OPT record doesn't move the one that
  // prints.
  dns_msg_iter records(message_);
  dns_edns edns;
  for (dns_parsed_rr read; records.next(read, DNS_ADDITIONAL);) {
    // The OPT record holds the bits above the four of the header: 1 there and 3 in the header give
    // 19. Without a readable one, the header's code stands alone.
    if (dns_edns_parse(edns, read) == DNS_OK) return edns.extended_rcode << 4 | header_.rcode();
  }
  return header_.rcode();
}

void Printer::header() {
  constexpr dns_code_name kFlags[] = {{DNS_FLAG_QR, " qr"}, {DNS_FLAG_RD, " rd"}, {DNS_FLAG_RA, " ra"},
                                      {DNS_FLAG_AA, " aa"}, {DNS_FLAG_TC, " tc"}, {DNS_FLAG_AD, " ad"},
                                      {DNS_FLAG_CD, " cd"}};
  const int code = status();
  out_ += formatString(";; ->>HEADER<<- opcode: %s, status: %s%s, id: %d, size: %zu\n;; flags:",
                       dns_opcode_name(header_.opcode()).c_str(), dns_rcode_name(code).c_str(),
                       code > 15 ? " (x)" : "", header_.id, message_.size());
  for (const dns_code_name& flag : kFlags) {
    if (header_.flags & flag.code) out_ += flag.name;
  }
  for (int i = DNS_QUESTION; i <= DNS_ADDITIONAL; ++i) {
    out_ += (i == DNS_QUESTION ? ";; " : ", ") + sectionName(i) + ": " + intToString(header_.counts[i]);
  }
  out_ += '\n';
  // A server that couldn't read or doesn't support the query may leave the question out, so these
  // two codes give no warning.
  if (header_.counts[DNS_QUESTION] != 1 && code != DNS_FORMERR && code != DNS_NOTIMPL) {
    out_ += formatString(";; unexpected number of entries in %s section: %d\n",
                         sectionName(DNS_QUESTION).c_str(), header_.counts[DNS_QUESTION]);
  }
}

bool Printer::section(dns_msg_iter& records, int section) {
  if (verbosity_ > 1 && header_.counts[section] > 0) {
    out_ += formatString("\n;; %s section (%d):\n", sectionName(section).c_str(), header_.counts[section]);
  }
  for (dns_parsed_rr read; records.next(read, section);) {
    // OPT uses the class and TTL fields for other things, so it can't be printed like a record.
    if (read.type != DNS_OPT) {
      record(read);
    } else if (section == DNS_ADDITIONAL) {
      options(read);
    } else {
      out_ += ";; OPT RR is in " + sectionName(section) + " section, skipped\n";
    }
  }
  // The loop ends both at the end of the section and at a malformed record; ok() tells which it
  // was.
  if (!records.ok()) out_ += "<<ERROR>>\n";
  return records.ok();
}

void Printer::record(const dns_parsed_rr& record) {
  const std::string owner = dns_name_to_text(record.owner) + '.';
  const std::string kind = dns_class_name(record.record_class) + '\t' + dns_type_name(record.type);
  if (record.section == DNS_QUESTION) {
    // Four stops instead of three, to fill the column of the TTL that a question lacks.
    if (verbosity_ > 1) out_ += padded(';' + owner, 4) + kind + '\n';
    return;
  }
  if (verbosity_ > 1) out_ += padded(owner, 3) + intToString(record.ttl) + '\t' + kind + '\t';
  if (verbosity_ == 1) out_ += owner + ' ' + dns_type_name(record.type) + ' ';
  // A record without data gets an empty form, so that its line just ends instead of showing a
  // parse error.
  data(record.data.empty() ? "" : formOf(record.type), record.data);
}

void Printer::options(const dns_parsed_rr& record) {
  if (verbosity_ < 2) {
    out_ += verbosity_ == 1 ? ";; OPT PSEUDOSECTION;\n" : "\n";
    return;
  }
  dns_edns edns;
  const int result = dns_edns_parse(edns, record);
  if (result == DNS_E_PROTOCOL) out_ += ";; invalid OPT RR: DN is not '.'\n";
  if (result == DNS_E_UNSUPPORTED) out_ += formatString("EDNS version %d is not supported\n", edns.version);
  // After a format error the options that were read are still printed, and the error is marked
  // behind them.
  if (result != DNS_OK && result != DNS_E_FORMAT) return;

  out_ += formatString(";; OPT PSEUDOSECTION:\n; EDNS: version: %d, UDP: %d, flags:%s; size: %zu\n",
                       edns.version, edns.payload_size, edns.flags ? " do" : "", record.data.size());
  for (const dns_edns_option& option : edns.options) {
    const std::string_view form = formOf(option);
    out_ += "; " + dns_ednsopt_name(option.code) + '\t';
    if (option.data.empty() && form == "x") out_ += "<QUERY>";
    // An empty form would accept an empty option without a word. The form "2" fails on fewer than
    // two bytes, so the parse error appears.
    data(form.empty() ? "2" : form, option.data);
  }
  if (result != DNS_OK) out_ += kParseError;
  out_ += '\n';
}

void Printer::data(std::string_view form, std::string_view bytes) {
  dns_bytes in(bytes);
  std::string text;
  for (const char kind : form) text += field(kind, in);
  // The form must use up the bytes exactly. Five bytes for an IPv4 address leave one over, and the
  // error replaces the whole text, not just the last field.
  out_ += in.usedUp() ? text : kParseError;
  out_ += '\n';
}

std::string Printer::field(char kind, dns_bytes& in) const {
  const auto rest = [&in] { return in.take(in.rest().size()); };
  std::string text;
  switch (kind) {
    case '1':
      return std::to_string(in.u8());
    case '2':
      return std::to_string(in.u16());
    case '4':
      return std::to_string(in.u32());
    case 'a':
      return addressText(kAddressIpv4, in.take(4));
    case 'A':
      return addressText(kAddressIpv6, in.take(16));
    case 'n':
      // A name may point back into the message, so its own bytes are not enough.
      return dns_name_to_text(dns_msg_get_name(message_, in)) + '.';
    case 't':
      return timeDigits(in.u32());
    case 's':
      return string(in.counted());
    case 'M':
      return macText(in.take(6));
    case 'x':
      return hexFromBytes(rest());
    case 'b':
      return base64Encode(rest());
    case 'B':
      return in.rest().empty() ? "" : ' ' + base64Encode(rest());
    case 'p':
      return bitNames(rest(), 0, intToString);
    case 'T':
      return typeBitmap(in);
    // From verbosity 1 on, each string is quoted and set apart by a blank; at 0 the pieces are
    // joined without a gap.
    case 'S':
      while (!in.rest().empty()) text += (text.empty() || verbosity_ < 1 ? "" : " ") + string(in.counted());
      return text;
    case 'z':
      text = hexFromBytes(in.counted());
      return text.empty() ? "-" : text;
    case 'h':
      text = base32Hex(in.counted());
      // An empty hash is read without trouble, so it has to be made an error here.
      if (text.empty()) in.fail();
      return text;
    default:
      return {kind};
  }
}

std::string Printer::string(std::string_view bytes) const {
  if (verbosity_ < 1) return std::string(bytes);
  std::string text = "\"";
  for (const char c : bytes) {
    const bool printable = c >= ' ' && c < 127;
    // A quote or backslash keeps its character behind the backslash, while an unprintable byte
    // becomes two hex digits: 7 gives \07.
    if (!printable || c == '"' || c == '\\') text += '\\';
    text += printable ? std::string(1, c) : byteToHex(static_cast<uint8_t>(c));
  }
  return text + '"';
}

}  // namespace

int dns_print_message(std::string& out, int verbosity, std::string_view message) {
  // Too short for a header: nothing is printed, and that counts as success.
  if (message.size() < kDnsHeaderSize) return DNS_OK;
  Printer printer(out, verbosity, message);
  if (verbosity > 1) printer.header();
  // Shared by the sections, which therefore have to be printed in the order of the message.
  dns_msg_iter records(message);
  for (int section = DNS_QUESTION; section <= DNS_ADDITIONAL; ++section) {
    if (!printer.section(records, section)) return DNS_E_PROTOCOL;
  }
  return DNS_OK;
}

}  // namespace Quellex
