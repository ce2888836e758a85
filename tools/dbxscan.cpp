// dbxscan STORE_FILE: prints what the folder scanner finds in a store file: each folder of the list of
// folders, or the fields of each message.
// dbxscan STORE_FILE ID: prints the text of one message, byte for byte.

#include <cstdio>
#include <string>

#include "gui/boxsweep/store/dbx.h"
#include "gui/common/numbers.h"
#include "platform/code_page.h"
#include "platform/output.h"

using namespace Quellex;

namespace {

// Whoever sent the mail wrote these texts.
void printField(const char* name, std::string_view text) {
  if (!text.empty()) std::printf("  %s: %s\n", name, platform::printableText(text).c_str());
}

void print(const CFolder& folder) {
  std::printf("folder %d, below %d\n", folder.Id, folder.ParentId);
  printField("name", folder.name);
  printField("file", folder.FileName);
}

void print(const CEmail& email) {
  std::printf("message %d, flags %d, text at %d\n", email.Id, email.Flag, email.DataOffset);
  if (email.MailDate) printField("date", fileTimeToString(*email.MailDate));
  for (const EmailText& text : kEmailTexts) printField(text.name, email.*text.field);
}

int fail(const char* path, const char* reason) {
  std::fprintf(stderr, "dbxscan: %s: %s\n", path, reason);
  return 1;
}

int printRecords(CDbx& dbx) {
  std::printf("%s: %d records\n", dbx.FileName().c_str(), dbx.IndexCount());
  for (const CDbx::Item item : dbx.Folders()) print(dbx.readFolder(item));
  for (const CDbx::Item item : dbx.EMails()) print(dbx.readEmail(item));
  return platform::finishOutput() ? 0 : 1;
}

int printText(CDbx& dbx, int32_t id) {
  const std::string body = dbx.readEmail(dbx.item(id), true).Body;
  if (dbx.ErrNo() != CDbx::noError) return fail(dbx.FileName().c_str(), "the text can't be read");
  std::fwrite(body.data(), 1, body.size(), stdout);
  return platform::finishOutput() ? 0 : 1;
}

}  // namespace

int main(int count, char** arguments) try {
  const auto id = count == 3 ? wholeNumber(arguments[2]) : std::nullopt;
  if (count != 2 && !id) {
    std::fputs("usage: dbxscan STORE_FILE [ID]\n", stderr);
    return 2;
  }
  CDbx dbx;
  if (!dbx.openFile(arguments[1]))
    return fail(arguments[1], "can't be read as a store; console.txt tells why");
  return id && dbx.FileType() == CDbx::dbxTypeEmail ? printText(dbx, *id) : printRecords(dbx);
} catch (const RaisedError& error) {
  return fail(arguments[1], error.what());
}
