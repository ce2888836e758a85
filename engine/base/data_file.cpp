/*
 * Writes and reads gzip files that may be enciphered and may carry the MD5 of their content as
 * text at its end. On writing, content goes into the digest, then through deflate into a piece
 * that is enciphered and written when full; reading fetches and deciphers a piece whenever inflate
 * has used up the last. gzbf holds the writer or reader and remembers a failure, after which reads
 * and writes do nothing and close gives false. The functions at the end check whole files, by the
 * digest or by gzip's own check sum.
 */
#include "engine/base/data_file.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

#include "engine/base/blowfish.h"
#include "engine/base/md5.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

// Bytes of the file in transit, as they are in the file: whole cipher blocks. A gzip
// header must end within the first of these pieces.
constexpr std::size_t pieceSize = 1024;
using Piece = std::array<char, pieceSize>;

constexpr std::size_t digestLength = 32;
std::string digestText(const MD5Digest& digest) {
  return hexFromBytes({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

// zlib counts in 32 bits.
uInt clamped(std::size_t length) { return static_cast<uInt>(std::min<std::size_t>(length, 1u << 30)); }

Bytef* zlibBytes(const char* bytes) { return reinterpret_cast<Bytef*>(const_cast<char*>(bytes)); }

// No key means no cipher. An empty key where a cipher was asked for has been refused before this.
std::optional<BlowfishCipher> keyedCipher(std::string_view key) {
  std::optional<BlowfishCipher> cipher;
  if (!key.empty()) cipher.emplace().initKey(key);
  return cipher;
}

// Where the deflate data begins in the first piece of a gzip file. Nothing when this is
// no gzip header or when it leaves no room for data.
std::optional<std::size_t> gzipHeaderLength(std::string_view piece) {
  enum Flag { headerCrc = 2, extraField = 4, name = 8, comment = 16, reserved = 0xE0 };
  const auto byte = [piece](std::size_t at) { return static_cast<std::uint8_t>(piece[at]); };

  // The fixed part has ten bytes: two marks, the method, the flags, and six more that are skipped.
  if (piece.size() < 10 || byte(0) != 0x1F || byte(1) != 0x8B || byte(2) != Z_DEFLATED) return {};
  const int flags = byte(3);
  // An unknown flag may announce a field of unknown length, and then the start of the data can't
  // be found.
  if (flags & reserved) return {};
  std::size_t length = 10;
  if (flags & extraField) {
    if (piece.size() < 12) return {};
    // The length of the field is stored lowest byte first: 4 and 1 give 12 + 4 + 256 = 272.
    length = 12 + byte(10) + 256u * byte(11);
  }
  // Both are texts closed by a zero, the name before the comment. If the extra field reached past
  // the piece, the search starts behind its end and finds nothing.
  for (const Flag text : {name, comment}) {
    if (!(flags & text)) continue;
    const std::size_t end = piece.find('\0', length);
    if (end == std::string_view::npos) return {};
    length = end + 1;
  }
  if (flags & headerCrc) length += 2;
  return length < piece.size() ? std::optional(length) : std::nullopt;
}

}  // namespace

class gzbf::Writer {
 public:
  Writer(const std::string& path, std::string_view key, Form form)
      : target_(path, form.ownerOnly ? platform::kPrivateFile : platform::kPublicFile),
        cipher_(keyedCipher(key)),
        digest_(form.digest) {
    constexpr int gzipWrapper = 16;
    constexpr int kQuickLevel = 3;
    // If the target can't be made, the stream stays zeroed, and deflateEnd in the destructor
    // merely returns an error.
    ready_ = target_.descriptor() >= 0 &&
             deflateInit2(&stream_, form.quick ? kQuickLevel : Z_DEFAULT_COMPRESSION, Z_DEFLATED,
                          MAX_WBITS + gzipWrapper, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY) == Z_OK;
  }
  ~Writer() { deflateEnd(&stream_); }

  bool ready() const { return ready_; }

  bool write(std::string_view content) {
    if (digest_) md5Update(md5_, content);
    return compress(content);
  }

  bool finish() {
    // Goes straight to compress, since write would count the digest into itself.
    if (digest_ && !compress(digestText(md5Final(md5_)))) return false;
    int status;
    do {
      status = compressStep(Z_FINISH);
    } while (status == Z_OK);
    if (status != Z_STREAM_END) return false;
    if (cipher_) {
      // Always at least one byte, so a full block gets another behind it.
      const std::size_t filled = (held_ / BlowfishCipher::blockSize + 1) * BlowfishCipher::blockSize;
      std::fill(piece_.begin() + held_, piece_.begin() + filled, '\0');
      held_ = filled;
    }
    return passOn() && target_.commit();
  }

 private:
  bool compress(std::string_view bytes) {
    while (!bytes.empty()) {
      const uInt length = clamped(bytes.size());
      stream_.next_in = zlibBytes(bytes.data());
      stream_.avail_in = length;
      // deflate may keep what it has taken without any output, but it must take all of it, as the
      // caller's bytes aren't kept after the return.
      while (stream_.avail_in > 0) {
        if (compressStep(Z_NO_FLUSH) != Z_OK) return false;
      }
      bytes.remove_prefix(length);
    }
    return true;
  }

  // Compresses into the free part of the piece and passes it on when it is full.
  int compressStep(int flush) {
    stream_.next_out = zlibBytes(piece_.data() + held_);
    stream_.avail_out = static_cast<uInt>(piece_.size() - held_);
    const int status = deflate(&stream_, flush);
    held_ = piece_.size() - stream_.avail_out;
    // A full piece is emptied at once, so the next step finds room again. Z_ERRNO is neither Z_OK
    // nor Z_STREAM_END and stops both callers.
    return held_ == piece_.size() && !passOn() ? Z_ERRNO : status;
  }

  bool passOn() {
    // The length is whole blocks each time: a full piece has 1,024 bytes, and finish fills up the
    // last one.
    if (cipher_ && !cipher_->encryptECB(piece_.data(), held_)) return false;
    const bool written = target_.write({piece_.data(), held_});
    held_ = 0;
    return written;
  }

  platform::FileReplacement target_;
  std::optional<BlowfishCipher> cipher_;
  const bool digest_;
  MD5Context md5_;
  z_stream stream_ = {};
  bool ready_;
  Piece piece_;
  std::size_t held_ = 0;
};

class gzbf::Reader {
 public:
  Reader(FileStream file, std::string_view key) : file_(std::move(file)), cipher_(keyedCipher(key)) {
    // Negative bits mean bare deflate data. The header is skipped by hand, and inflate stops
    // before the gzip trailer and the cipher's padding.
    ready_ = inflateInit2(&stream_, -MAX_WBITS) == Z_OK;
  }
  ~Reader() { inflateEnd(&stream_); }

  bool ready() const { return ready_; }
  bool ended() const { return ended_; }

  // Less than asked only at the end of the content; nothing when the file is damaged.
  std::optional<std::size_t> read(char* buffer, std::size_t length) {
    std::size_t done = 0;
    while (done < length && !ended_) {
      // Once the file is closed, inflate runs without new input to give out what it still holds.
      // If nothing is left before the end of the stream, it reports an error.
      if (stream_.avail_in == 0 && file_ && !nextPiece()) return {};
      const uInt room = clamped(length - done);
      stream_.next_out = zlibBytes(buffer + done);
      stream_.avail_out = room;
      const int status = inflate(&stream_, Z_NO_FLUSH);
      if (status != Z_OK && status != Z_STREAM_END) return {};  // also when the file ends too soon
      done += room - stream_.avail_out;
      ended_ = status == Z_STREAM_END;
    }
    return done;
  }

 private:
  bool nextPiece() {
    std::size_t length = std::fread(piece_.data(), 1, piece_.size(), file_.get());
    if (length < piece_.size()) {
      if (std::ferror(file_.get())) return false;
      file_.reset();
    }
    // ECB blocks don't depend on each other, so each piece can be deciphered alone.
    if (cipher_ && !cipher_->decryptECB(piece_.data(), length)) return false;
    std::size_t start = 0;
    if (!headerRead_) {
      const auto header = gzipHeaderLength({piece_.data(), length});
      if (!header) return false;
      start = *header;
      headerRead_ = true;
    }
    stream_.next_in = zlibBytes(piece_.data() + start);
    stream_.avail_in = static_cast<uInt>(length - start);
    return true;
  }

  FileStream file_;  // closed as soon as its end has been read
  std::optional<BlowfishCipher> cipher_;
  z_stream stream_ = {};
  bool ready_;
  bool headerRead_ = false;
  bool ended_ = false;
  Piece piece_;
};

gzbf::gzbf() = default;

gzbf::gzbf(const SiteSettings& site) : key_(site.dataFileKey.begin(), site.dataFileKey.end()) {}

// An ordinary clearing just before the memory is freed could be optimised away.
gzbf::~gzbf() { explicit_bzero(key_.data(), key_.size()); }

bool gzbf::openWrite(const std::string& path, Form form) {
  // Without this test the writer would take the empty key for no cipher and write a readable file.
  failed_ = form.cipher && key_.empty();
  if (failed_) return false;
  writer_ = std::make_unique<Writer>(path, form.cipher ? key_ : std::string_view(), form);
  failed_ = !writer_->ready();
  return !failed_;
}

bool gzbf::openRead(const std::string& path, Form form) {
  return openRead(openFileShared(path, "rb"), form.cipher);
}

// The stream reads the caller's bytes where they are, so they must outlive the reading.
bool gzbf::openBytes(std::string_view fileBytes, Form form) {
  // The stream only reads, whatever its type says.
  FileStream bytes(fmemopen(const_cast<char*>(fileBytes.data()), fileBytes.size(), "rb"));
  return openRead(std::move(bytes), form.cipher);
}

bool gzbf::openRead(FileStream file, bool cipher) {
  failed_ = !file || (cipher && key_.empty());
  if (failed_) return false;
  reader_ = std::make_unique<Reader>(std::move(file), cipher ? key_ : std::string_view());
  failed_ = !reader_->ready();
  return !failed_;
}

bool gzbf::write(std::string_view content) {
  if (!writer_ || failed_) return false;
  failed_ = !writer_->write(content);
  return !failed_;
}

// Zero means the end or a failure; failed_ tells which.
std::size_t gzbf::read(char* buffer, std::size_t length) {
  if (!reader_ || failed_) return 0;
  const auto count = reader_->read(buffer, length);
  failed_ = !count;
  return count.value_or(0);
}

// The line is a view into lines_ and holds only until the next call, which may move or replace
// that text.
std::optional<std::string_view> gzbf::readLine() {
  constexpr std::size_t step = 16384;
  if (!reader_ || failed_ || linesEnded_) return {};
  std::size_t searched = nextLine_;
  for (;;) {
    const std::size_t end = lines_.find('\n', searched);
    if (end != std::string::npos) {
      const std::string_view line(lines_.data() + nextLine_, end - nextLine_);
      nextLine_ = end + 1;
      return line;
    }
    if (reader_->ended()) {
      // What stands behind the last line feed counts as a line even when it is empty: "a\n" gives
      // "a", then an empty line, then nothing.
      linesEnded_ = true;
      return std::string_view(lines_).substr(nextLine_);
    }
    // Lines already given out are dropped only when more has to be read, which saves moving the
    // rest for each line.
    lines_.erase(0, nextLine_);
    nextLine_ = 0;
    searched = lines_.size();
    // One line has outgrown the limit. With the flag set, the read below adds nothing and the call
    // gives up.
    if (searched > maxText) failed_ = true;
    lines_.resize(searched + step);
    lines_.resize(searched + read(lines_.data() + searched, step));
    if (failed_) return {};
  }
}

std::optional<std::string> gzbf::readAll() {
  if (!reader_) return {};
  std::string content;
  std::array<char, 16384> buffer;
  while (const std::size_t count = read(buffer.data(), buffer.size())) {
    content.append(buffer.data(), count);
    // Ends the loop too, as read gives zero after a failure.
    if (content.size() > maxText) failed_ = true;
  }
  if (failed_) return {};
  return content;
}

bool gzbf::close() {
  // After a failure the writer is dropped without finish, so the target isn't replaced.
  if (writer_ && !failed_) failed_ = !writer_->finish();
  writer_.reset();
  reader_.reset();
  return !failed_;
}

std::optional<std::string> gzbfReadFile(const std::string& path) {
  gzbf file;
  // The result needs no test: readAll gives nothing after a failed opening.
  file.openRead(path, {});
  return file.readAll();
}

std::optional<std::string> gunzip(std::string_view fileBytes) {
  gzbf file;
  file.openBytes(fileBytes, {});
  std::optional<std::string> content = file.readAll();
  if (!content) return {};
  // The file ends with the check sum and the length, four bytes each and the lowest first.
  uLong stored = 0;
  // Runs from the highest byte of the check sum, fifth from the end, to the lowest, eighth from
  // the end: 78 56 34 12 give 0x12345678. The index can't fall below zero, since content was read
  // only behind a header of at least ten bytes.
  for (std::size_t back = 5; back <= 8; back++)
    stored = stored << 8 | static_cast<Bytef>(fileBytes[fileBytes.size() - back]);
  if (stored != crc32_z(0, zlibBytes(content->data()), content->size())) return {};
  return content;
}

bool isWholeDataFile(std::string_view fileBytes, const SiteSettings& site, bool cipher) {
  gzbf file(site);
  file.openBytes(fileBytes, {.cipher = cipher});
  return streamDataFile(file, [](std::string_view) {});
}

// `take` gets content before the digest has been checked, so a caller must drop what it made of it
// when the answer is false.
bool streamDataFile(gzbf& file, const std::function<void(std::string_view piece)>& take) {
  MD5Context digest;
  std::string last;  // held back, for it may be the digest
  std::array<char, 65536> buffer;
  while (const std::size_t count = file.read(buffer.data(), buffer.size())) {
    last.append(buffer.data(), count);
    // With 32 bytes held back and 10 new ones, 10 go on and 32 stay. While there are no more than
    // 32, nothing goes on.
    const std::size_t content = last.size() - std::min(last.size(), digestLength);
    md5Update(digest, std::string_view(last).substr(0, content));
    take(std::string_view(last).substr(0, content));
    last.erase(0, content);
    if (digest.byteCount + last.size() > gzbf::maxText) return false;
  }
  // Content shorter than a digest fails here too, for too few digits are left to match.
  return !file.failed() && last == digestText(md5Final(digest));
}

// Unlike streamDataFile, hands out nothing until the digest fits, at the price of holding the
// whole content.
std::optional<std::string> openDataFile(std::string_view fileBytes, const SiteSettings& site, bool cipher) {
  gzbf file(site);
  file.openBytes(fileBytes, {.cipher = cipher});
  std::optional<std::string> content = file.readAll();
  if (!content || content->size() < digestLength) return {};
  const std::size_t length = content->size() - digestLength;
  const std::string_view all = *content;
  if (digestText(md5(all.substr(0, length))) != all.substr(length)) return {};
  // Comes last, because the views compared above point into this text.
  content->resize(length);
  return content;
}

}  // namespace Quellex
