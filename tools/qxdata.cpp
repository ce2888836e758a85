#include <cstdio>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cdb_store.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "platform/file.h"
#include "platform/output.h"
#include "tools/qxdata_kalto.h"

// Makes and shows the files of the engine, under the keys of one installation.
namespace {

using namespace Quellex;

constexpr int kFailed = 1;
constexpr int kWrongUse = 2;

int showUsage() {
  std::fputs(
      "qxdata [--site site.conf] pack IN OUT       makes a data file\n"
      "qxdata [--site site.conf] print FILE        shows its content\n"
      "qxdata [--site site.conf] packtext IN OUT   makes a checksummed text\n"
      "qxdata [--site site.conf] printtext FILE    shows its body\n"
      "qxdata [--site site.conf] packcdb IN OUT    makes a constant database\n"
      "qxdata [--site site.conf] printcdb FILE     shows its records\n"
      "A database is shown and made of lines: key, tab, value.\n"
      "qxdata packlex IN FOLDER                    makes a lexeme database of lines key,SPAM,01,02,85\n"
      "qxdata printlex FOLDER                      shows its words, phrases and address ranges\n"
      "qxdata findlex FOLDER                       looks up each line of the input\n"
      "qxdata pseudodomain HOSTERFILE URL...       shows the result code and pseudo-domain of each URL\n",
      stderr);
  return kWrongUse;
}

bool makeDataFile(std::string_view content, const std::string& path, const SiteSettings& site) {
  gzbf file(site);
  return file.openWrite(path, {.cipher = true, .digest = true}) && file.write(content) && file.close();
}

// Editors put a mark in front of the first line, or no end behind the last; the engine would skip either.
bool makeText(std::string_view body, const std::string& path, const SiteSettings& site) {
  std::string lines(withoutByteOrderMark(body));
  if (!lines.ends_with('\n')) lines += '\n';
  return writeStringToFile(makeChecksummedText(lines, site), path);
}

bool makeDatabase(std::string_view lines, const std::string& path, const SiteSettings& site) {
  QXCdbWriter database(path, site);
  for (const std::string_view line : splitViews(lines, "\n")) {
    if (line.empty()) continue;
    const size_t tab = line.find('\t');
    if (tab == std::string_view::npos) {
      std::fprintf(stderr, "qxdata: no tab in \"%.*s\"\n", static_cast<int>(line.size()), line.data());
      return false;
    }
    if (!database.add(line.substr(0, tab), line.substr(tab + 1))) return false;
  }
  return database.commit();
}

std::optional<std::string> contentOfDataFile(const std::string& path, const SiteSettings& site) {
  const auto bytes = readFile(path);
  if (!bytes) return std::nullopt;
  // What was learnt from mail is not enciphered.
  auto content = openDataFile(*bytes, site);
  return content ? content : openDataFile(*bytes, site, false);
}

std::optional<std::string> bodyOfText(const std::string& path, const SiteSettings& site) {
  auto text = readFile(path);
  QXLog silent;
  if (text && !verifyChecksummedText(*text, true, silent, site)) text.reset();
  return text;
}

std::optional<std::string> linesOfDatabase(const std::string& path, const SiteSettings& site) {
  std::string lines;
  const bool whole = cdbForEach(path, site, [&lines](std::string_view key, std::string_view value) {
    lines.append(key).append(1, '\t').append(value).append(1, '\n');
  });
  return whole ? std::optional(lines) : std::nullopt;
}

constexpr struct {
  std::string_view suffix;  // of the commands "pack" and "print"
  bool (*make)(std::string_view, const std::string&, const SiteSettings&);
  std::optional<std::string> (*show)(const std::string&, const SiteSettings&);
} formats[] = {
    {"", makeDataFile, contentOfDataFile},
    {"text", makeText, bodyOfText},
    {"cdb", makeDatabase, linesOfDatabase},
};

int fail(const std::string& reason) {
  std::fprintf(stderr, "qxdata: %s\n", reason.c_str());
  return kFailed;
}

}  // namespace

int main(int count, char** arguments) {
  std::vector<std::string> words(arguments + 1, arguments + count);
  SiteSettings site;
  if (words.size() > 1 && words[0] == "--site") {
    if (!fileExists(words[1])) return fail("there is no " + words[1]);
    const SiteSettingsResult read = readSiteSettings(words[1]);
    if (!read.error.empty()) return fail(read.error);
    site = read.settings;
    words.erase(words.begin(), words.begin() + 2);
  }
  if (words.empty()) return showUsage();
  if (const auto succeeded = runKaltoCommand(words)) return *succeeded ? 0 : kFailed;

  for (const auto& format : formats) {
    if (words.size() == 3 && words[0] == "pack" + std::string(format.suffix)) {
      const auto input = readFile(words[1]);
      if (!input) return fail("can't read " + words[1]);
      const std::string output = platform::behindOwnLinks(words[2]);  // /dev/stdout has to stay a link
      return format.make(*input, output, site) ? 0 : fail("can't make " + words[2]);
    }
    if (words.size() == 2 && words[0] == "print" + std::string(format.suffix)) {
      const auto content = format.show(words[1], site);
      if (!content) return fail(words[1] + " is missing, damaged or under another key");
      std::fwrite(content->data(), 1, content->size(), stdout);
      return platform::finishOutput() ? 0 : kFailed;
    }
  }
  return showUsage();
}
