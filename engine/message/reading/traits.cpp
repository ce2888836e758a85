#include "engine/message/reading/traits.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/rules/word_set.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

constexpr size_t kLongestName = usualOrSmall(100, 12);
constexpr size_t kShortestLabel = 4;                 // shorter ones stand in others by chance
constexpr size_t kMostTraits = usualOrSmall(40, 4);  // a message can't flood the history with them

bool isLetterOrDigit(char c) { return isLetter(c) || isDigit(c); }
bool holds(std::string_view text, std::string_view piece) { return text.find(piece) != text.npos; }

template <class Belongs>
std::string_view leading(std::string_view text, Belongs belongs) {
  return {text.begin(), std::ranges::find_if_not(text, belongs)};
}

// The letters and digits of a text alone, in lower case.
std::string lettersAndDigits(std::string_view text) {
  std::string kept;
  for (const char c : text.substr(0, kLongestName)) {
    if (isLetterOrDigit(c)) kept += lowerCase(c);
  }
  return kept;
}

// The address in a field such as From, without the name in front of it.
std::string_view addressIn(std::string_view field) {
  field.remove_prefix(field.rfind('<') + 1);
  return trimmed(field.substr(0, field.find('>')));
}

// A name that somebody has registered: "example" and the ending "co.uk".
class Domain {
 public:
  // The domain of the host that the text begins with. Empty when there is none.
  explicit Domain(std::string_view text)
      : name_(leading(text, [](char c) {
          return isLetterOrDigit(c) || holds(".-_", {&c, 1});
        })) {
    toLower(name_);
    if (name_.ends_with('.')) name_.pop_back();
    size_t start = 0;
    if (zendo_get_registered_domain(name_, start) != 0) {
      const size_t dot = name_.rfind('.');  // an unknown ending is one label
      start = dot == name_.npos || dot == 0 ? name_.size() : name_.rfind('.', dot - 1) + 1;
    }
    name_.erase(0, start);
  }

  // The domain of the address in a field, which may be a bare domain.
  static Domain ofAddress(std::string_view field) {
    const std::string_view address = addressIn(field);
    return Domain(address.substr(address.rfind('@') + 1));
  }

  bool empty() const { return name_.empty(); }
  std::string_view label() const { return std::string_view(name_).substr(0, name_.find('.')); }
  std::string_view ending() const {
    return isDigit(name_.back()) ? "number" : std::string_view(name_).substr(name_.find('.') + 1);
  }

  // A firm has its name under several endings, and with additions such as "mail".
  bool isRelatedTo(const Domain& other) const {
    const auto lends = [](std::string_view a, std::string_view b) {
      return a.size() >= kShortestLabel && (b.starts_with(a) || b.ends_with(a));
    };
    return !empty() &&
           (label() == other.label() || lends(label(), other.label()) || lends(other.label(), label()));
  }

 private:
  std::string name_;
};

// How the domains that a message names in one place stand to the sender's.
class Kinship {
 public:
  explicit Kinship(const Domain& sender) : sender_(sender) {}

  Kinship& add(const Domain& domain) {
    if (!domain.empty()) (sender_.isRelatedTo(domain) ? own_ : foreign_) = true;
    return *this;
  }
  // "own", "foreign" or "mixed"; empty when the place names no domain.
  std::string_view name() const { return own_ ? (foreign_ ? "mixed" : "own") : foreign_ ? "foreign" : ""; }

 private:
  const Domain& sender_;
  bool own_ = false;
  bool foreign_ = false;
};

// Whether a word of the name or its initials stand in the text, or the text in the name.
bool echoes(std::string_view name, std::string_view text) {
  constexpr size_t kShortestWord = 3;
  const std::string letters = lettersAndDigits(text);
  if (letters.size() >= 2 && holds(lettersAndDigits(name), letters)) return true;
  std::string initials;
  for (const std::string_view piece : splitViews(name.substr(0, kLongestName), " ,.-_@")) {
    const std::string word = lettersAndDigits(piece);
    if (word.size() >= kShortestWord && holds(letters, word)) return true;
    initials += word.substr(0, 1);
  }
  return initials.size() >= 2 && letters.starts_with(initials);
}

// Where the sender's address bears out his name: firms are called as their domain is, people as their
// mailbox. Empty without a name.
std::string_view placeOfName(std::string_view from, const Domain& sender) {
  const size_t open = from.rfind('<');
  const std::string_view name = from.substr(0, open);
  if (open == from.npos || std::ranges::none_of(name, isLetter)) return {};
  if (echoes(name, sender.label())) return "in_domain";
  const std::string_view address = addressIn(from);
  return echoes(name, address.substr(0, address.find('@'))) ? "in_mailbox" : "foreign";
}

// Visits the names and values of a list such as "a=1; b=2".
template <class Visit>
void forEachSetting(std::string_view list, Visit visit) {
  for (const std::string_view item : splitViews(list, ";")) {
    const size_t sign = item.find('=');
    if (sign != item.npos) visit(trimmed(item.substr(0, sign)), trimmed(item.substr(sign + 1)));
  }
}

class TraitReader {
 public:
  explicit TraitReader(const MessageRecord& record)
      : record_(record), sender_(Domain::ofAddress(field("From"))) {}

  std::vector<std::string> read() {
    addOrNone("ending", sender_.empty() ? "" : sender_.ending());
    addOrNone("name", placeOfName(field("From"), sender_));
    addOrNone("return_path", kinshipOf(returnPath()));
    addOrNone("reply_to", repliesGoToSender() ? "" : kinshipOf(field("Reply-To")));
    addOrNone("message_id", kinshipOf(field("Message-ID")));
    readSigners();
    readResults();
    readLinks();
    return std::move(traits_);
  }

 private:
  std::string_view field(std::string_view name) const {
    const std::string* value = record_.header(name);
    return value ? std::string_view(*value) : std::string_view();
  }

  std::string_view kinshipOf(std::string_view address) const {
    return Kinship(sender_).add(Domain::ofAddress(address)).name();
  }

  // The address to which errors go. Some providers name it only among the results of their checks.
  std::string_view returnPath() const {
    if (!record_.envelope.sender.empty()) return record_.envelope.sender;
    const std::string_view results = field("Authentication-Results");
    const size_t start = std::min(findNoCase(results, "smtp.mailfrom="), results.size());
    return leading(results.substr(start), [](char c) { return c != ';' && !isSpace(c); });
  }

  bool repliesGoToSender() const {
    return equalNoCase(addressIn(field("Reply-To")), addressIn(field("From")));
  }

  void add(std::string_view what, std::string_view how) {
    constexpr size_t kLongestValue = 20;
    std::string trait(what);
    trait.append("_").append(how.substr(0, kLongestValue));
    toLower(trait);
    if (traits_.size() < kMostTraits && std::ranges::find(traits_, trait) == traits_.end()) {
      traits_.push_back(std::move(trait));
    }
  }

  // Adds a trait such as "signer_own", or "signer_none" where nothing was found. But a header that goes on
  // behind what was read may hold it there: then the message gets no such trait.
  void addOrNone(std::string_view what, std::string_view how) {
    if (!how.empty()) return add(what, how);
    if (!record_.headerGoesOn) add(what, "none");
  }

  void readSigners() {
    Kinship signers(sender_);
    for (const HeaderField& field : record_.headers) {
      if (!equalNoCase(field.name, "DKIM-Signature")) continue;
      forEachSetting(field.value, [&](std::string_view tag, std::string_view domain) {
        if (tag == "d") signers.add(Domain(domain));
      });
    }
    addOrNone("signer", signers.name());
  }

  // Adds what the reader's own provider says of SPF, DKIM and DMARC. Where it says so, its field is the
  // topmost.
  void readResults() {
    forEachSetting(field("Authentication-Results"), [&](std::string_view method, std::string_view result) {
      for (const std::string_view known : kChecksOfProvider) {
        if (equalNoCase(method, known)) add(known, leading(result, isLetter));
      }
    });
  }

  void readLinks() {
    Kinship links(sender_);
    std::vector<Domain> domains;
    std::string_view last;
    for (const std::string_view link : linksOf(record_)) {
      const std::string_view host = parseUrl(link).host;
      if (host != std::exchange(last, host)) links.add(domains.emplace_back(host));
    }
    addOrNone("links", links.name());
    for (const Domain& domain : domains) {
      if (!domain.empty()) add("link_ending", domain.ending());
    }
  }

  const MessageRecord& record_;
  const Domain sender_;
  std::vector<std::string> traits_;
};

}  // namespace

std::vector<std::string> traitsOf(const MessageRecord& record) { return TraitReader(record).read(); }

std::vector<std::string_view> linksOf(const MessageRecord& record) {
  std::vector<std::string_view> links;
  for (const auto& token : record.tokens) {
    if (token.code != ZENDO_URL || token.place != MessageRecord::Place::body) continue;
    // A plain text has no anchors, so all its addresses count. In HTML the others are those of images and
    // styles.
    const auto isItsPage = [&](const MessagePart& part) {
      return part.number == token.part && part.kind == ZENDO_KIND_HTML;
    };
    if (token.isAnchor || std::ranges::none_of(record.parts, isItsPage)) links.push_back(record.text(token));
  }
  return links;
}

}  // namespace Quellex
