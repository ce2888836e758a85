#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "gui/boxsweep/store/store_file.h"

// The store files of Outlook Express 5 and 6: one for the messages of each folder, and the list of the
// folders. The texts of their records are given as UTF-8.
namespace Quellex {

// All that the engine takes of a message.
inline constexpr size_t kLongestLesson = 102'400;

struct CEmail {
  int32_t Id = 0;
  int32_t Flag = 0;
  int32_t DataOffset = -1;           // for getBody; -1: the record names no text
  std::optional<uint64_t> MailDate;  // a FILETIME
  std::string Subject, OrigSubject;
  std::string MessageID, ParentMessageID;
  std::string SenderName, SenderEMail;
  std::string RecipientName, RecipientEMail;
  std::string FetchServer, accountname, AccountNumber;
  std::string Body;  // as it is stored; only on request
};

// The texts of a message's record, by the id of their property.
struct EmailText {
  uint8_t id;
  std::string CEmail::*field;
  const char* name;
};
inline constexpr EmailText kEmailTexts[] = {{0x0D, &CEmail::SenderName, "sender's name"},
                                            {0x0E, &CEmail::SenderEMail, "sender"},
                                            {0x13, &CEmail::RecipientName, "recipients' names"},
                                            {0x14, &CEmail::RecipientEMail, "recipients"},
                                            {0x08, &CEmail::Subject, "subject"},
                                            {0x05, &CEmail::OrigSubject, "original subject"},
                                            {0x07, &CEmail::MessageID, "message id"},
                                            {0x0A, &CEmail::ParentMessageID, "answers"},
                                            {0x0C, &CEmail::FetchServer, "server"},
                                            {0x1A, &CEmail::accountname, "account"},
                                            {0x1B, &CEmail::AccountNumber, "account number"}};

struct CFolder {
  int32_t Id = 0;
  int32_t ParentId = 0;
  std::string name;
  std::string FileName;
};

// A FILETIME counts 100 ns since 1601, in UTC. From 2^63 on it is no time: nothing, or a text of zeros.
std::optional<int64_t> secondsSince1970(uint64_t fileTime);
std::string fileTimeToString(uint64_t fileTime);  // "2004-03-07 09:05:00"

// Reads one store file, and never writes it. Whatever the file holds, it keeps eight bytes for each
// record, and reads the rest when it is asked for.
class CDbx {
 public:
  enum Type { dbxTypeEmail = 0, dbxTypeFolder = 2, dbxTypeVoid = 3 };
  enum Error { noError = 0, openFailed = 1, unreadableText = 7 };
  struct Item {
    int32_t Id;
    int32_t offset;
  };

  // Once. False, with a line in the log, unless the index and every record can be read.
  bool openFile(const std::string& path, const ScanLimit& limit = {});
  Type FileType() const { return type_; }
  // Empty until the file has shown itself to be a store.
  const std::string& FileName() const { return fileName_; }
  int32_t IndexCount() const { return static_cast<int32_t>(emails_.size() + folders_.size()); }
  // How the opening or the last reading of a text went.
  Error ErrNo() const { return error_; }
  bool hasChanged() const { return file_.hasChanged(); }

  // The records of the file, in the reverse order of its index. A file has only one of the two kinds.
  const std::vector<Item>& EMails() const { return emails_; }
  const std::vector<Item>& Folders() const { return folders_; }
  // The record with this id, of either kind. An unknown id raises a RaisedError.
  Item item(int32_t id) const;
  // These raise a RaisedError when the file was damaged after it was opened.
  CEmail readEmail(Item item, bool retrieveBody = false);
  CFolder readFolder(Item item) const;

  // The first bytes of the message at a DataOffset, as they are stored. Empty when they can't be read.
  std::string getBody(int32_t offset, size_t mostBytes);

 private:
  struct Index {
    size_t count;
    std::vector<int32_t> records{};
    std::unordered_set<int32_t> nodes{};
  };

  void readSignature();
  std::vector<int32_t> getIndexes() const;
  void readIndexNode(int32_t offset, int depth, Index& index) const;

  StoreFile file_;
  std::string fileName_;
  Type type_ = dbxTypeEmail;
  Error error_ = noError;
  std::vector<Item> emails_;
  std::vector<Item> folders_;
  int64_t blocksLeft_ = 0;  // ends the reading of a file whose messages all share one long chain
};

}  // namespace Quellex
