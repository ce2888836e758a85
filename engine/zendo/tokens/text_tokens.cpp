#include "engine/zendo/tokens/text_tokens.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/mime/header_fields.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/text/look_alike.h"
#include "engine/zendo/text/utf8.h"
#include "engine/zendo/tokens/phone_number.h"

namespace Quellex {
namespace {

constexpr size_t kLongestUser = usualOrSmall(127, 15);
constexpr std::string_view kSignedMessage = "-----BEGIN PGP SIGNED MESSAGE-----";
constexpr std::string_view kSignature = "-----BEGIN PGP SIGNATURE-----";
constexpr std::string_view kSignatureEnd = "-----END PGP SIGNATURE-----";
constexpr size_t kLongestLine = usualOrSmall(1000, 60);
constexpr CharacterSet kSmall = CharacterSet("abcdefghijklmnopqrstuvwxyz").addDigits();

// [1.2.3.4] or 1.2.3.4 behind the @ of an address.
bool isAddressLiteral(std::string_view domain, zendo_ipv4& address) {
  if (domain.size() > 2 && domain.front() == '[' && domain.back() == ']')
    domain = domain.substr(1, domain.size() - 2);
  return !domain.empty() && zendo_ipv4_parse(domain, address) == domain.size();
}

// The first address of a mailto URL, without the subject that may follow it.
std::string mailtoAddress(const zendo_url& url) {
  std::string_view host = url.part(zendo_url::HOST);
  host = host.substr(0, host.find(','));
  if (url.kind != ZENDO_URL_MAILTO || host.empty() || url.part(zendo_url::USERINFO).empty()) return {};
  std::string address(url.part(zendo_url::USERINFO));
  address.append("@").append(host);
  toLower(address);
  return address;
}

}  // namespace

int zendo_ip_version(std::string_view text) {
  zendo_ipv4 ipv4;
  if (!text.empty() && zendo_ipv4_parse(text, ipv4) == text.size()) return 4;
  zendo_ipv6 ipv6;
  return !text.empty() && zendo_ipv6_parse(text, ipv6) == text.size() ? 6 : 0;
}

TextTokens::TextTokens(const zendo_token_options& options, TokenSink& sink, LineReader& lines)
    : options_(options), sink_(sink), lines_(lines) {
  text_.append('\n');
}

void TextTokens::startMessage() {
  signedMessages_ = 0;
  inSignature_ = false;
  start(false, false);
}

void TextTokens::start(bool body, bool scripts) {
  body_ = body;
  setScripts(scripts);
  lexer_.setLogDates(body);
  lexer_.restart();
  inSignature_ = false;
  begin_ = 1;
  side_ = heldSide_ = -1;
  line_.clear();
  shape_.reset();
  text_.cut(0);
  text_.append('\n');
}

TextRoom TextTokens::room() {
  // The character before the text tells whether it starts a line.
  if (text_.room() < kRoom) text_.erase(0, std::exchange(begin_, 1) - 1);
  return text_.rest();
}

void TextTokens::add(size_t length) {
  const size_t piece = text_.size();
  piece_ = text_.end();
  text_.grow(length);
  take(false);
  if (begin_ >= piece) heldSide_ = side_;
  piece_ = nullptr;
}

void TextTokens::take(bool last) {
  char* const end = text_.end();
  *end = '\0';
  lexer_.setText(text_.begin() + begin_, end, last);
  const char* line = lexer_.position();
  while (!sink_.halted()) {
    const char* p = lexer_.position();
    bool atMarker = body_ && (inSignature_ || (*p == '-' && p[-1] == '\n'));
    if (atMarker && skipSignature(end, last)) {
      if (lexer_.position() == p) break;
      line = lexer_.position();
      continue;
    }
    // Every other match is a blank between words, of which few want to hear.
    const bool isUnheard = *p == ' ' && !options_.skipped_bytes;
    if (isUnheard) lexer_.setPosition(p + 1);
    if (const int code = isUnheard ? ZENDO_SKIPPED_BYTE : lexer_.next()) {
      takeMatch(code);
      const std::string_view rest(line, lexer_.position());
      if (rest.ends_with('\n') || line_.size() + rest.size() > kRoom) {
        endLine(rest);
        line = lexer_.position();
      }
      continue;
    }
    // A word that fills half of the room ends here, for there may be no room for its rest.
    if (last || static_cast<size_t>(end - lexer_.position()) <= kCapacity / 2) break;
    last = true;
    lexer_.setText(lexer_.position(), end, last);
  }
  line_.append(line, lexer_.position());
  begin_ = static_cast<size_t>(lexer_.position() - text_.begin());
}

void TextTokens::endLine(std::string_view rest) {
  if (!line_.empty()) rest = line_.append(rest);
  if (body_ && options_.line_shape && !rest.empty()) seeShape(rest);
  if (rest.size() > 1) lines_.readLine(rest);
  line_.clear();
}

void TextTokens::seeShape(std::string_view line) {
  for (std::string column : shape_.see(line)) {
    if (options_.lowercase) column = zendo_utf8_strdown_dup(column);
    sink_.insert({ZENDO_COLUMN, column, column});
  }
}

bool TextTokens::skipSignature(const char* end, bool last) {
  const char* p = lexer_.position();
  if (p == end) return true;
  const char* lineEnd = static_cast<const char*>(std::memchr(p, '\n', static_cast<size_t>(end - p)));
  std::string_view line(p, static_cast<size_t>((lineEnd ? lineEnd : end) - p));
  const size_t longest = inSignature_ ? kLongestLine : kSignedMessage.size();
  if (!lineEnd && !last && line.size() <= longest) return true;  // wait for the rest
  while (!line.empty() && (line.back() == ' ' || line.back() == '\r')) line.remove_suffix(1);
  if (!inSignature_) {
    if (line == kSignedMessage && signedMessages_ == 0) signedMessages_ = 1;
    if (line != kSignature || signedMessages_ != 1) return false;
    inSignature_ = true;
    signatureHeaders_ = true;
    signedMessages_ = 2;
  } else if (line == kSignatureEnd) {
    inSignature_ = false;
  } else if (line.empty()) {
    signatureHeaders_ = false;
  } else if (line.find(' ') != line.npos && !(signatureHeaders_ && line.find(": ") != line.npos)) {
    // A line with blanks is none of a signature, but text that somebody wants to hide in one.
    inSignature_ = false;
    return false;
  }
  lexer_.setPosition(lineEnd ? lineEnd + 1 : end);
  return true;
}

void TextTokens::takeWhole(std::string_view text) {
  whole_.assign(text);
  lexer_.restart();
  lexer_.setText(whole_.data(), whole_.data() + whole_.size(), true);
  while (!sink_.halted()) {
    int code = lexer_.next();
    if (code == 0) break;
    takeMatch(code);
  }
}

void TextTokens::takeMatch(int code) {
  std::string_view text = lexer_.text();
  switch (code) {
    case ZENDO_SKIPPED_BYTE:
      if (options_.skipped_bytes) sink_.postCharacter(code, text);
      return;
    case ZENDO_SKIPPED_CHAR:
    case ZENDO_SUSPECT:
    case ZENDO_BODYCVSDATE:
      sink_.post({code, text, text});
      return;
    case ZENDO_DOMAIN:
    case ZENDO_RAW_INTERNATIONAL_DOMAIN:
      return takeDomain(code, text);
    case ZENDO_EMAIL:
      return takeEmail(text);
    case ZENDO_IPTEXT:
      return takeIpText(text);
    case ZENDO_PHONE:
      return takePhone(text);
    case ZENDO_RAW_LINK:
      link_ = {.side = piece_ && text.data() >= piece_ ? side_ : heldSide_};
      return postLink(text, ZENDO_EMAIL, ZENDO_URL, &link_);
    case ZENDO_RAW_MIXED_WORD:
      return takeMixedWord(text);
    default:
      return takeWord(code, text);
  }
}

void TextTokens::takeWord(int code, std::string_view text) {
  if (noWords_) return;
  if (text.size() == 1) return sink_.postCharacter(code, text);
  if (!options_.lowercase || kSmall.countIn(text) == text.size()) {
    sink_.post({code, text, text});
    return;
  }
  std::array<char, ZENDO_LONGEST_TOKEN> lower;
  sink_.post({code, {lower.data(), zendo_utf8_strdown(text, lower.data(), lower.size())}, text});
}

void TextTokens::takeMixedWord(std::string_view text) {
  rebuilt_ = zendo_unmixed(text);
  takeWord(ZENDO_LatinBasic, rebuilt_);
}

void TextTokens::takeDomain(int code, std::string_view raw) {
  if (raw.size() > ZENDO_LONGEST_TOKEN) {
    ZENDO_LOG_INFO("domain %.*s is too long", static_cast<int>(ZENDO_LONGEST_TOKEN), raw.data());
    return;
  }
  if (code == ZENDO_DOMAIN)
    rebuilt_.assign(raw);
  else
    rebuilt_ = process_international_symbol_domain(raw);
  size_t offset = 0;
  if (!zendo_normalise_host(rebuilt_) || zendo_registered_domain(options_, rebuilt_, offset) != 0)
    return lexer_.split();
  std::string_view domain = rebuilt_;
  if (options_.registered_domain_only) domain.remove_prefix(offset);
  sink_.post({ZENDO_DOMAIN, domain, raw});
}

void TextTokens::takeEmail(std::string_view raw) {
  size_t at = raw.rfind('@');
  if (raw.size() > ZENDO_LONGEST_TOKEN) {
    ZENDO_LOG_INFO("email %.*s is too long", static_cast<int>(ZENDO_LONGEST_TOKEN), raw.data());
    return;
  }
  if (at > kLongestUser) return lexer_.split();
  zendo_ipv4 address;
  std::string domain(raw.substr(at + 1));
  if (isAddressLiteral(domain, address)) {
    if (zendo_ipv4_is_special(address)) return;
  } else {
    size_t offset = 0;
    if (!zendo_normalise_host(domain) || zendo_registered_domain(options_, domain, offset) != 0)
      return lexer_.split();
  }
  rebuilt_.assign(raw.substr(0, at + 1));
  toLower(rebuilt_);
  rebuilt_ += domain;
  postEmail(ZENDO_EMAIL, rebuilt_, raw);
}

void TextTokens::takeIpText(std::string_view text) {
  zendo_ipv4 address;
  if (zendo_ipv4_parse(text, address) != text.size()) return lexer_.split();
  if (zendo_ipv4_is_special(address)) return;
  rebuilt_ = zendo_ipv4_to_text(address);
  sink_.post({ZENDO_IPTEXT, rebuilt_, text});
}

void TextTokens::takePhone(std::string_view text) {
  zendo_token token;
  zendo_phone_info phone;
  token.raw = text;
  if (zendo_recognise_phone(text, rebuilt_, phone)) {
    token.code = ZENDO_PHONE;
    token.text = rebuilt_;
    token.phone = &phone;
  } else {
    if (noWords_) return;
    token.code = ZENDO_NumbersSeq;
    token.text = text.substr(std::min(text.find_first_of("0123456789(["), text.size()));
  }
  sink_.post(token);
}

void TextTokens::postEmail(int code, std::string_view address, std::string_view raw,
                           const zendo_link_info* link) {
  if (!sink_.post({code, address, raw, nullptr, link})) return;
  const FollowUps* next = zendo_find_follow_ups(code);
  size_t at = address.rfind('@');
  if (!next || at == std::string_view::npos) return;
  if (next->user && !sink_.post(next->user, address.substr(0, at))) return;
  std::string_view domain = address.substr(at + 1);
  if (domain.size() > 2 && domain.front() == '[') domain = domain.substr(1, domain.size() - 2);
  sink_.post(zendo_ip_version(domain) ? next->ip : next->domain, domain);
}

void TextTokens::postLink(std::string_view text, int emailCode, int urlCode, const zendo_link_info* link) {
  const int result =
      zendo_url_parse(url_, text, options_.registered_domain_callback, options_.registered_domain_data);
  // Of a URL that is too long the beginning is kept.
  const bool isRead = result == ZENDO_OK || result == ZENDO_URL_TOO_LONG;
  if (std::string address = mailtoAddress(url_); isRead && !address.empty()) {
    if (emailCode) postEmail(emailCode, address, text, link);
    return;
  }
  // An invalid URL is posted as far as it could be read, or else as it is written.
  rebuilt_.assign(isRead ? url_.text() : text);
  if (!isRead || !zendo_url_finish(url_)) {
    sink_.post({ZENDO_INVURL, rebuilt_, text, nullptr, link});
  } else if (urlCode && sink_.post({urlCode, rebuilt_, text, nullptr, link})) {
    postHost(urlCode, url_);
  }
}

void TextTokens::postHtmlLink(const zendo_url& url, std::string_view text, std::string_view raw,
                              const zendo_link_info& link) {
  link_ = link;
  const bool scheme = url.has(zendo_url::SCHEME);
  const bool host = !url.part(zendo_url::HOST).empty();
  if (std::string address = mailtoAddress(url); !address.empty()) {
    postEmail(ZENDO_EMAIL, address, raw, &link);
  } else if (!scheme || !host) {
    if (!sink_.post({ZENDO_RELPATH, text, raw, nullptr, &link})) return;
    if (scheme || host) return postHost(ZENDO_RELPATH, url);
    // www.example.com/x is written for a URL, though it is a path.
    constexpr std::string_view kScheme = "http://";
    rebuilt_ = kScheme;
    rebuilt_ += text.substr(0, zendo_url::CAPACITY - kScheme.size());
    if (zendo_url_parse(url_, rebuilt_, options_.registered_domain_callback,
                        options_.registered_domain_data) != ZENDO_BAD_PARAMETER)
      postHost(ZENDO_RELPATH, url_);
  } else if (sink_.post({url.valid ? ZENDO_URL : ZENDO_INVURL, text, raw, nullptr, &link}) && url.valid) {
    postHost(ZENDO_URL, url);
  }
}

void TextTokens::postHost(int code, const zendo_url& url) {
  const FollowUps* next = zendo_find_follow_ups(code);
  std::string_view host = url.part(zendo_url::HOST);
  if (!next || host.empty()) return;
  if (url.host_type == ZENDO_HOST_IPV4) {
    sink_.post(next->ip, host);
  } else if (url.host_type == ZENDO_HOST_IPV6) {
    if (host.front() == '[') host = host.substr(1, host.size() - 2);
    sink_.post(next->ip6, host);
  } else {
    size_t offset = 0;
    if (options_.registered_domain_only && zendo_registered_domain(options_, host, offset) == 0)
      host.remove_prefix(offset);
    sink_.post({next->domain, host, url.part(zendo_url::HOST)});
  }
}

}  // namespace Quellex
