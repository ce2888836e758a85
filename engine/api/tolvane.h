// The scoring engine as two classes. Unlike the plain functions of qxcore.h they can fetch a
// newer, signed engine and put it in place while other threads go on scoring.
//
//   Tolvane engine("/home/me/quellex/conf");
//   engine.initialize();
//   TolvaneMsg message(&engine);
//   unsigned score = 0;
//   if (message.computeScore(text, length, &score) == QX_OK) ...
//
// Results are the codes of qxcore.h, and what it says of a function holds for the method of that
// name. Nothing is thrown. Any number of threads may use one Tolvane; a TolvaneMsg is used by one
// at a time. Destroy the messages, and let every call return, before their Tolvane.
#pragma once

#include "qxcore.h"

class QX_API Tolvane {
 public:
  // Runs "winquellex.dll" of the folder when it is signed with `engine_public_key` of site.conf,
  // else the built-in engine. A "winquellex.dll.new" that is signed so takes its place first.
  explicit Tolvane(const char* configDir);
  ~Tolvane();
  Tolvane(const Tolvane&) = delete;
  Tolvane& operator=(const Tolvane&) = delete;

  // After these two, `enable_auto_update_engine_thread` and `engine_update_interval` count.
  int initialize();
  int reloadOptions();
  int setOption(const char* name, const char* value);
  int getOption(const char* name, char* buffer, unsigned* length);
  int getVersion(char* buffer, unsigned* length);

  // Only the built-in engine scores without a TolvaneMsg.
  int computeScore(const char* text, unsigned length, unsigned* score);
  // From 1 (good) to 99; 50 when nothing is known.
  int getReputeIP(const char* ip, unsigned* value);
  int getReputeDomain(const char* domain, unsigned* value);
  // No engine offers it: QX_ERR_NULL_HANDLE.
  int dkimSign(const char*, unsigned, const char*, const char*, const char*, unsigned, unsigned, unsigned,
               int, char*, int*);

  // ---- Training. Kind 1 is a sender, any other a recipient.

  int addMessage(int weight, const char* text, unsigned length, int flag);
  int deleteMessage(const char* text, unsigned length);
  int addAddress(int kind, const char* address);
  int deleteAddress(const char* address);
  int saveScoreOffsets();
  int flushTrainingWriteBuffer();

  // ---- Rules

  // Fetches newer rule files into the folder: QX_OK, QX_UP_TO_DATE or QX_ERR_NETWORK.
  int retrieveRules(const char* directory);
  int reloadRules(const char* directory);
  // `buffer` receives up to 20 bytes.
  int getRuleVersion(int fileIndex, char* buffer);
  int getLastRuleUpdateTime(long long* time);  // seconds since 1970
  int verifyRuleFileFormat(char* path, int* valid);

  // Both are called on the thread that retrieves, and end with the engine that they were given to.
  // The first at the end of each retrieval. The second during it, with the number of the rule file
  // and the bytes expected, received, to send and sent; an answer other than 0 stops the retrieval.
  // It must not start another one.
  int setRuleUpdateCallback(void (*function)(void* userData), void* userData);
  int setRetrieveRuleProgressCallback(int (*function)(void* userData, int, int, int, int, int),
                                      void* userData);

  // ---- Newer engines

  // Stores what `sdk_engine_repository` offers as "winquellex.dll.new": QX_OK, QX_NO_UPDATE or
  // QX_ERR_NETWORK.
  int retrieveEngineUpdate();
  // Waits until no call and no message is left, then starts the engine anew as the constructor
  // does, sets all options that were set here and initialises it. Other calls wait meanwhile.
  // QX_ERR_NULL_HANDLE in a callback, and on a thread that made a TolvaneMsg that still exists.
  int reloadEngineUpdate();

 private:
  friend class TolvaneMsg;
  void* loader;
};

class QX_API TolvaneMsg {
 public:
  // Keep it no longer than its message is judged: a newer engine waits for it.
  explicit TolvaneMsg(Tolvane* engine);
  ~TolvaneMsg();
  TolvaneMsg(const TolvaneMsg&) = delete;
  TolvaneMsg& operator=(const TolvaneMsg&) = delete;

  // The host that delivers the message, and the SMTP lines before it.
  int setSmtpIPaddr(const char* ip);
  int setSmtpEnvelope(const char* envelope);

  int computeScore(const char* text, unsigned length, unsigned* score);
  // The header and the body apart, as QX_score has them.
  int computeScore(const char* headers, const char* body, unsigned length, unsigned* score);
  int greylistCheck();
  int newsletterCheck(const char* text, unsigned length, int* result);
  // As QX_getMessageInfo.
  int getExtraInfo(const char* name, char* buffer, unsigned* length);

  // Only "spam_threshold".
  int setOption(const char* name, const char* value);
  int getOption(const char* name, char* buffer, unsigned* length);

 private:
  void* holder;
};
