// Random input for the readers of SPF records and of signed mail.
#include <cstdlib>

#include "engine/base/text.h"
#include "engine/sender/dkim/test_key.h"
#include "engine/sender/dkim_glue.h"
#include "engine/sender/spf/spf_check.h"

namespace {

using namespace Quellex;

// The first line is the sender; every question gets some of the others as its records.
void evaluate(std::string_view input) {
  const std::vector<std::string> lines = splitString(input, "\n");
  QXSpfCheck check(0xc0000207, "mx.example.net", lines[0], input.size() % 2 ? 20 : INT32_MAX);
  size_t questions = 0;
  while (!check.spf_check_domain()) {
    const auto wanted = check.takeQuestions();
    if (wanted.empty() || (questions += wanted.size()) > 100) std::abort();
    for (const SpfQuestion& question : wanted) {
      const size_t line = (question.name.size() + static_cast<size_t>(question.type)) % lines.size();
      const auto records = question.type == SpfQuestion::txt ? std::vector{"v=spf1 " + lines[line]}
                                                             : splitString(lines[line], " ");
      check.answer(question, lines[line].starts_with('!') ? nullptr : &records);
    }
  }
}

// Checks the signatures of a mail. What the input has before a zero byte is put behind a good key record.
void verify(std::string_view input) {
  static const TestKey key(512);
  static const QXDkimGlue glue;
  const size_t split = input.find('\0');
  const std::string record = key.record + std::string(split == input.npos ? "" : input.substr(0, split));
  const auto findingsOf = [](std::string_view text, const std::string& keyRecord) {
    return glue.begin(text).verify([&](const dkim_sig& signature, std::string& found) {
      signature.dkim_ohdrs();
      found = keyRecord;
      return DKIM_OK;
    });
  };
  const std::string_view text = input.substr(split + 1);
  findingsOf(text, record);

  // Whatever can be signed must not turn out forged.
  const std::string mail = "From: a@example.org\r\n" + std::string(text);
  std::string field(10'000, '\0');
  int size = static_cast<int>(field.size());
  const auto form = static_cast<unsigned>(input.size());
  if (QXDkimGlue::sign(mail.data(), static_cast<unsigned>(mail.size()), key.pem.c_str(), "s", "example.org",
                       form & 1, form >> 1 & 1, 1, -1, field.data(), &size, {}) != 0) {
    return;
  }
  if (findingsOf(field.c_str() + ("\r\n" + mail), key.record).at(0).status == DKIM_BAD_SIGNATURE)
    std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
  data[0] % 2 ? verify(input) : evaluate(input);
  return 0;
}
