// How fast the decoder and the HTML scanner read. A folder of messages named by
// QUELLEX_MAIL is read too.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "engine/base/base_encoding.h"
#include "engine/zendo/html/test_reader.h"

namespace Quellex {
namespace {

// Appends whole copies until the size is reached, so the result may be up to one copy longer. The
// text must not be empty, or the loop would never end.
std::string repeated(std::string_view text, size_t size = 1 << 20) {
  std::string result;
  while (result.size() < size) result += text;
  return result;
}

void readMessages(benchmark::State& state, const std::vector<std::string>& messages) {
  // One reader serves all rounds, so setting it up is not measured.
  TestReader reader;
  reader.readsHtml = reader.options.as_mail_programs = reader.charsets.as_mail_programs = true;
  size_t bytes = 0;
  for (auto _ : state) {
    for (const std::string& message : messages) {
      reader.read(message);
      // Counts the message as it came, so for encoded mail the speed is that of the encoded bytes.
      bytes += message.size();
    }
  }
  state.SetBytesProcessed(static_cast<int64_t>(bytes));
}

const std::string kLine = "A line of plain text, as long as most lines in mail are, and a bit.\r\n";
const std::string kMixed = "Content-Type: multipart/mixed; boundary=abc\r\n\r\n--abc\r\n";

// The empty line in front ends a header without fields, and all the rest is body.
void plain(benchmark::State& state) { readMessages(state, {"\r\n" + repeated(kLine)}); }
// The same text inside a multipart message, to show what looking for the boundary costs. The
// closing boundary never comes.
void plainPart(benchmark::State& state) { readMessages(state, {kMixed + "\r\n" + repeated(kLine)}); }
void latin(benchmark::State& state) {
  readMessages(state,
               {"Content-Type: text/plain; charset=iso-8859-1\r\n\r\n" + repeated("caf\xe9 au lait\r\n")});
}
// The "=" at the end of each line is a soft break, so the decoded text is one single long line.
void quotedPrintable(benchmark::State& state) {
  readMessages(state,
               {"Content-Transfer-Encoding: quoted-printable\r\n\r\n" + repeated("caf=C3=A9 au lait=\r\n")});
}
void base64(benchmark::State& state) {
  std::string encoded = base64Encode(repeated(kLine));
  // Breaks the text into lines of 76 characters. The step is 78 because the inserted line end
  // counts too: the first goes in at 76, the next at 154.
  for (size_t i = 76; i < encoded.size(); i += 78) encoded.insert(i, "\r\n");
  readMessages(state, {"Content-Transfer-Encoding: base64\r\n\r\n" + encoded});
}
// A message in Base64, full of such messages.
void attached(benchmark::State& state) {
  const std::string type = "Content-Type: message/rfc822\r\nContent-Transfer-Encoding: base64\r\n\r\n";
  // Each part holds a small message in Base64, with an empty header and one line of text. The
  // whole is then encoded once more, so the reader has to decode twice.
  const std::string parts = repeated("--abc\r\n" + type + base64Encode("\r\n" + kLine) + "\r\n");
  readMessages(state, {type + base64Encode("Content-Type: multipart/mixed; boundary=abc\r\n\r\n" + parts)});
}
void headers(benchmark::State& state) {
  // Folded fields only. No empty line follows, so the message has no body.
  readMessages(state,
               {repeated("Received: from mail.example.com (mail.example.com [192.0.2.1])\r\n\tby x\r\n")});
}
void html(benchmark::State& state) {
  const std::string page = repeated(
      "<tr><td class=\"x\" width=100><p style='margin:0'>Some <b>bold</b> text &nbsp; and a "
      "<a href=\"http://www.example.com/path?x=1&amp;y=2\">link</a>.</p></td></tr>\r\n");
  readMessages(state, {"Content-Type: text/html; charset=utf-8\r\n\r\n<table>" + page});
}

void realMail(benchmark::State& state) {
  const char* folder = std::getenv("QUELLEX_MAIL");
  if (!folder) return state.SkipWithError("QUELLEX_MAIL names no folder");
  std::vector<std::string> messages;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    messages.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  }
  readMessages(state, messages);
}

BENCHMARK(plain);
BENCHMARK(plainPart);
BENCHMARK(latin);
BENCHMARK(quotedPrintable);
BENCHMARK(base64);
BENCHMARK(attached);
BENCHMARK(headers);
BENCHMARK(html);
BENCHMARK(realMail);

}  // namespace
}  // namespace Quellex
