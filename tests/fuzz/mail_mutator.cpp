// Changes of a mail that lead to the limits of its readers: half of them put in some structure, or a piece of
// the mail itself, many times over.

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <random>
#include <string>
#include <string_view>

namespace {

// clang-format off
constexpr std::string_view kBeginnings[] = {
    "Subject: a\nContent-Type: text/plain\n\n",
    "Subject: a\nContent-Type: text/html\n\n",
    "Subject: a\nContent-Type: multipart/mixed; boundary=x\n\n--x\nContent-Type: text/html\n\n"
    "<p>a</p><iframe srcdoc=b></iframe>c\n--x--\n",
};

constexpr std::string_view kLetters[] = {"a", "b", " "};
constexpr std::string_view kTexts[] = {
    "a", "b", "c", "d", "e", "é", "я", "中", "\u00A0", "\u200B", "\u00AD", "\u202E", "\u202C", "\uFF21", "\u0301", "\xE9", "\xFF",
    " ", " ", " ", "\n", "\r\n", "\t", {"\0", 1}, "1", "23", "-", ".", ",", ":", ";", "=", "@", "/", "\"", "'", "<", ">", "&", "\x1B$B",
    "\x1B(B", "\x1B(I", "$3$s", "word", "v i a g r a", "a@b.example", "http://a.example/", "www.b.com", "+44 20 7946 0958",
    "1.2.3.4", " dot ", "[at]", "&amp;", "&nbsp;", "&#8203;",
};

constexpr std::string_view kTags[] = {
    "<p>", "<p>", "<div>", "<div>", "</div>", "</div>", "<td>", "<tr>", "<table>", "</table>", "<li>", "<h1>", "</h1>", "<br>",
    "<b>", "</b>", "<span>", "</span>", "<!--", "-->", "<!x", "</", "<a href=", "</a>", "<a href=http://c.example/>",
    "<img alt='x'>", "<img alt='", "<input value=\"", "'>", "\">", "<iframe srcdoc=\"", "<iframe srcdoc=x>", "<style>", "</style>",
    "<script>", "</script>", "<title>", "</title>", "<textarea>", "<select>", "<option>", "<svg>", "<![CDATA[", "]]>",
    "<plaintext>", "<body>", "<base href=http://d.example/>", "<span style=\"", "<div style='", "display:none",
    "display:inline-block", "font-size:0", "p{", "}", "content:'x'", "attr(title)", "direction:rtl;unicode-bidi:bidi-override",
    "<meta charset=big5>", "<meta charset=iso-2022-jp>",
};

constexpr std::string_view kFields[] = {
    "\n\n", "\n ", "Subject: ", "From: ", "To: ", "Received: from a.example (b.example [1.2.3.4]) by c.example; ",
    "List-Id: <a.b>", "Message-ID: <a@b>\n", "Content-Type: text/html\n", "Content-Type: text/html\n\n",
    "Content-Type: text/html; charset=", "Content-Type: text/plain; format=flowed; delsp=yes\n\n",
    "Content-Type: message/rfc822\n\n", "Content-Type: multipart/mixed; boundary=x\n\n", "iso-2022-jp\n", "gb18030\n", "big5\n",
    "windows-1258\n", "\n--x\n", "\n--x--\n", "boundary=", "name=", ".html", "Content-Transfer-Encoding: base64\n",
    "Content-Transfer-Encoding: quoted-printable\n", "Content-Transfer-Encoding: x-uuencode\n", "=?utf-8?q?", "=?utf-8?b?",
    "=?big5?b?", "?=", "YWJj", "PGI+", "=41", "=\n", "begin 644 a\n", "#86)C\n", "end\n", "-----BEGIN PGP SIGNED MESSAGE-----\n",
    "-----BEGIN PGP SIGNATURE-----\n", "-----END PGP SIGNATURE-----\n",
};
// clang-format on

}  // namespace

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned seed) {
  std::mt19937 random(seed);
  const auto below = [&random](size_t end) { return random() % end; };
  const auto oneOf = [&](const auto& pieces) { return pieces[below(std::size(pieces))]; };
  // Short mails are read ten times as fast, and are long enough for nearly all limits.
  if (below(10) > 0) room = std::min<size_t>(room, 500);
  size = std::min(size, room);
  if (below(2) == 0) return LLVMFuzzerMutate(data, size, room);

  std::string mail(reinterpret_cast<const char*>(data), size);
  if (below(8) == 0 || mail.empty()) mail = oneOf(kBeginnings);
  for (size_t changes = 1 + below(4); changes > 0; --changes) {
    std::string piece;
    if (below(10) == 0) piece = mail.substr(below(mail.size()), 1 + below(60));
    if (below(10) == 0) piece += oneOf(kFields);
    if (below(2) == 0) piece += below(2) ? "<p>" : oneOf(kTags);
    if (below(4) > 0 || piece.empty()) piece += below(3) ? oneOf(kLetters) : oneOf(kTexts);
    // The piece comes once, or as many times as it takes to fill a buffer, or nearly.
    const size_t length = below(3) ? (size_t{8} << below(7)) + below(9) - 4 : 1;
    std::string pieces;
    while (pieces.size() < length) pieces += piece;
    if (below(4) == 0) pieces += oneOf(kTags);
    // The pieces go anywhere, in front of some structure, or to the end of the last part.
    size_t place = below(mail.size() + 1);
    if (below(3) > 0) place = below(2) ? mail.find_first_of("<\n", place) : mail.rfind("\n--");
    mail.insert(std::min(place, mail.size()), pieces);
  }
  return mail.copy(reinterpret_cast<char*>(data), room);
}
