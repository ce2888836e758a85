#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files.h"

namespace Quellex {

struct SiteSettings;

// A data file of the engine: gzip, enciphered with the site's data-file key and
// closed by the digest of its content where asked. Learning stores and rule files
// have this form.
//
// An object reads or writes one file, once, and belongs to one thread at a time.
//
//   gzbf file(site);
//   if (!file.openWrite(path, {.cipher = true})) ...
//   file.write("first line\n");
//   if (!file.close()) ...   // the old file is still there
class gzbf {
 public:
  struct Form {
    bool cipher = false;
    // Written behind the content as 32 lower-case hexadecimal digits. A reader gets them
    // as the last bytes of the content and compares them itself; openRead ignores this.
    bool digest = false;
    // A new file is for its owner alone, as what was learnt from mail must be.
    bool ownerOnly = false;
    // For a file that is written again and again: a third of the time, and a little larger.
    bool quick = false;
  };

  // What one line or one whole text may hold. A small file can unpack to a thousand times
  // its size; one that goes beyond this counts as damaged.
  static constexpr std::size_t maxText = std::size_t{256} << 20;

  // Copies the key out of the settings.
  explicit gzbf(const SiteSettings& site);
  // For files without cipher.
  gzbf();
  ~gzbf();
  gzbf(const gzbf&) = delete;
  gzbf& operator=(const gzbf&) = delete;

  bool openWrite(const std::string& path, Form form);
  bool openRead(const std::string& path, Form form);
  // The same for a file whose bytes are at hand; they must outlive the reading.
  bool openBytes(std::string_view fileBytes, Form form);

  // False when anything failed since openWrite.
  bool write(std::string_view content);

  // Fills the buffer as far as the content reaches; 0 at its end and after a failure.
  std::size_t read(char* buffer, std::size_t length);

  // The next line without its line feed; it stays valid until the next call. Nothing at
  // the end and after a failure. Content that ends in a line feed has one more, empty,
  // line behind it. Don't mix with the other ways to read.
  std::optional<std::string_view> readLine();

  // All content that read() has not yet delivered. Nothing after a failure.
  std::optional<std::string> readAll();

  // Ends the file. One that was written replaces its target here, in one step; if
  // anything failed since openWrite, the target stays as it was. Same result as
  // !failed(). The destructor gives up what was not closed: the target stays.
  bool close();

  // After reading: true when the file is damaged, cut short, or not of the form given.
  bool failed() const { return failed_; }

 private:
  class Writer;
  class Reader;

  bool openRead(FileStream file, bool cipher);

  std::string key_;
  std::unique_ptr<Writer> writer_;
  std::unique_ptr<Reader> reader_;
  bool failed_ = false;

  std::string lines_;         // what readLine has read ahead
  std::size_t nextLine_ = 0;  // where its next line begins
  bool linesEnded_ = false;
};

// The whole content of a plain gzip file. Nothing when it can't be read, is damaged
// or is no gzip file.
std::optional<std::string> gzbfReadFile(const std::string& path);

// The same of one whose bytes are at hand. Its check sum must fit, too.
std::optional<std::string> gunzip(std::string_view fileBytes);

// The content of a data file whose bytes are at hand, without the digest that must stand
// behind it. Nothing when any of it is wrong: cipher, gzip or digest.
std::optional<std::string> openDataFile(std::string_view fileBytes, const SiteSettings& site,
                                        bool cipher = true);
// Whether that would succeed, without the memory for the content.
bool isWholeDataFile(std::string_view fileBytes, const SiteSettings& site, bool cipher = true);

// Hands over the content of an opened data file piece by piece, without its digest. False when it turns out
// wrong: the pieces were no good then.
bool streamDataFile(gzbf& file, const std::function<void(std::string_view piece)>& take);

}  // namespace Quellex
