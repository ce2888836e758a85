/*
 * Loads folders of raw messages into labelled lists and derives further lists from them by
 * selecting, sorting or rewriting. The functions that give existing messages new headers or parts
 * split each text with Pieces, then join the parts again with some fields left out, moved or
 * added. Lists to be changed are taken by value and returned, so the caller's own stay as they
 * were and calls can be nested. The rewriting leaves isSpam alone.
 */
#include "bench/accuracy_mail.h"

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/message/reading/mail_reader.h"

namespace Quellex {
namespace {

const std::string kOneSender = "From: Ann Miller <ann.miller@provider.example>\r\n";

using Names = std::initializer_list<std::string_view>;

// A raw message, with the fields whose names begin in certain ways set apart.
struct Pieces {
  // Sorts whole header lines by prefix, ignoring case. With the name "Content-", the text
  // "Content-Type: a\r\n\tb\r\nTo: c\r\n\r\nhi" gives the first two lines to `named`, "To: c\r\n"
  // to `others` and "hi" to `body`.
  Pieces(std::string_view text, Names names) {
    std::string* field = &others;
    while (!text.empty()) {
      // The line keeps its newline. Without one, find gives npos and the minimum takes all that is
      // left; the text is not empty here, so size() - 1 cannot wrap.
      const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
      text.remove_prefix(line.size());
      // The blank line is dropped, so whoever joins the pieces must put one back before the body.
      if (line == "\r\n" || line == "\n") break;
      // A line that begins with a blank or tab continues the field above and must follow it into
      // the same string.
      if (!isBlankOrTab(line.front())) {
        const bool isNamed =
            std::ranges::any_of(names, [&](auto name) { return startsWithNoCase(line, name); });
        field = isNamed ? &named : &others;
      }
      *field += line;
    }
    body = text;
  }

  std::string named;
  std::string others;
  std::string body;
};

}  // namespace

Mails readFolder(const std::filesystem::path& folder, bool isSpam) {
  // A directory is listed in no certain order; the set sorts the paths, which keeps runs
  // repeatable. A file that yields no content still becomes a message, with empty text.
  const std::set<std::filesystem::path> files(std::filesystem::directory_iterator(folder), {});
  Mails mails;
  for (const auto& file : files) mails.push_back({readFile(file).value_or(""), isSpam});
  return mails;
}

Mails operator+(Mails first, const Mails& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

Mails shuffled(Mails mails, unsigned seed) {
  std::ranges::shuffle(mails, std::mt19937(seed));
  return mails;
}

Mails slice(const Mails& mails, size_t begin, size_t count) {
  Mails part;
  // Counting what was taken, not computing begin + count, avoids overflow with the default
  // SIZE_MAX. A `begin` past the end gives an empty list.
  for (size_t i = begin; i < mails.size() && part.size() < count; ++i) part.push_back(mails[i]);
  return part;
}

// Starts of 0 and 1 split a list into halves without overlap: of five messages, 0, 2, 4 and 1, 3.
Mails everyOther(const Mails& mails, size_t begin) {
  Mails half;
  for (size_t i = begin; i < mails.size(); i += 2) half.push_back(mails[i]);
  return half;
}

Mails inOrderOfArrival(const Mails& mails) {
  QXLog log;
  const MailReader reader(1, log);
  // A multimap keeps messages with equal times, in the order they came in. The pointers refer to
  // `mails`, which must not change meanwhile.
  std::multimap<int64_t, const Mail*> byTime;
  for (const Mail& mail : mails) {
    const MessageRecord record = reader.read({mail.text, {}, {}});
    // A negative time of receipt is passed over in favour of the message's own date.
    byTime.emplace(record.received >= 0 ? record.received : record.date, &mail);
  }
  Mails ordered;
  for (const auto& [time, mail] : byTime) ordered.push_back(*mail);
  return ordered;
}

Mails underSignedHeaders(Mails bodies) {
  constexpr const char* kSubjects[] = {"Your receipt", "Welcome", "Your password", "News for December",
                                       "An invitation"};
  for (size_t i = 0; i < bodies.size(); ++i) {
    // Six vowels times 26 letters give 156 names before they repeat: message 8 has 8 % 6 = 2 and 8
    // / 6 = 1, hence "firmib".
    const std::string firm = std::string("firm") + "aeiouy"[i % 6] + static_cast<char>('a' + i / 6 % 26);
    const std::string domain = firm + ".com";
    bodies[i].text = "Return-Path: <bounce@" + domain + ">\r\n" +                                          //
                     "Received: from mail." + domain + " (mail." + domain + " [198.51.100.7])\r\n" +       //
                     "\tby mx1.provider.example; Tue, 15 Dec 2026 09:12:46 +0000\r\n" +                    //
                     "DKIM-Signature: v=1; a=rsa-sha256; d=" + domain + "; s=s; h=from; bh=x; b=y\r\n" +   //
                     "From: " + firm + " <hello@" + domain + ">\r\nTo: ann.miller@provider.example\r\n" +  //
                     "Subject: " + kSubjects[i % std::size(kSubjects)] + "\r\n" +                          //
                     "Date: Tue, 15 Dec 2026 09:12:44 +0000\r\nMessage-ID: <1.2@" + domain + ">\r\n" +     //
                     "MIME-Version: 1.0\r\nContent-Type: text/html; charset=utf-8\r\n\r\n" + bodies[i].text;
  }
  return bodies;
}

Mails fromOneSender(Mails mails) {
  for (Mail& mail : mails) {
    const Pieces pieces(mail.text, {"From:"});
    // `named` is left out, which removes every old From field, continuation lines included.
    mail.text = pieces.others + kOneSender + "\r\n" + pieces.body;
  }
  return mails;
}

Mails asSent(Mails mails, size_t people) {
  for (size_t i = 0; i < mails.size(); ++i) {
    // Only these fields survive. Received, the old From and others not listed are lost; "MIME-"
    // and "Content-" are prefixes that cover whole families.
    const Pieces pieces(mails[i].text, {"To:", "Cc:", "Subject:", "Date:", "Message-ID:", "In-Reply-To:",
                                        "References:", "MIME-", "Content-", "User-Agent:", "X-Mailer:"});
    // `people` must not be zero. With three people, message 4 comes from person1.
    mails[i].text = "From: <person" + std::to_string(i % people) + "@provider.example>\r\n" + pieces.named +
                    "\r\n" + pieces.body;
  }
  return mails;
}

std::vector<std::pair<Mails, Mails>> byList(const Mails& mails, size_t least) {
  std::map<std::string, Mails> lists;
  // The key is the raw List-Id field, so the same list written in two ways counts as two. Mail
  // without the field gathers under the empty key.
  for (const Mail& mail : mails) lists[Pieces(mail.text, {"List-Id:"}).named].push_back(mail);
  std::vector<std::pair<Mails, Mails>> large;
  for (const auto& [list, sent] : lists) {
    // Mail without a list gets no pair of its own but stays among the others. With least = 2,
    // three messages of list a, one of b and four without, the result is one pair: three and five.
    if (list.empty() || sent.size() < least) continue;
    Mails others;
    for (const auto& [name, rest] : lists) others = others + (name == list ? Mails() : rest);
    large.emplace_back(sent, others);
  }
  return large;
}

Mails withCopiedText(Mails spam, const Mails& wanted) {
  constexpr size_t kOwn = 12'000, kCopied = 3'000;  // both are within what the engine reads
  for (size_t i = 0; i < spam.size(); ++i) {
    // The Content- fields describe the spam's own body, so they move with it into the first part.
    // The copied part has no fields, which in MIME means plain text.
    const Pieces own(spam[i].text, {"Content-"});
    // `wanted` must not be empty if there is any spam; it is reused from the start when it is
    // shorter.
    const Pieces copied(wanted[i % wanted.size()].text, {});
    spam[i].text = own.others + "Content-Type: multipart/mixed; boundary=copy\r\n\r\n--copy\r\n" + own.named +
                   "\r\n" + own.body.substr(0, kOwn) + "\r\n--copy\r\n\r\n" + copied.body.substr(0, kCopied) +
                   "\r\n--copy--\r\n";
  }
  return spam;
}

Mails withCopiedFields(Mails spam, const Mails& wanted) {
  for (size_t i = 0; i < spam.size(); ++i) {
    // Without names the whole header lands in `others`, so the spam keeps all its fields, and
    // those copied follow them.
    const Pieces own(spam[i].text, {});
    const Pieces copied(wanted[i % wanted.size()].text,
                        {"From:", "To:", "Subject:", "Date:", "Reply-To:", "Message-ID:", "MIME-", "Content-",
                         "Received:", "Return-Path:", "Delivered-To:"});
    spam[i].text = own.others + copied.others + "\r\n" + own.body;
  }
  return spam;
}

}  // namespace Quellex
