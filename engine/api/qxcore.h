/* The scoring engine's interface: plain functions over two opaque handles.
 *
 *   void* engine = QX_constructor("mail proxy", "/home/me/quellex/conf");
 *   QX_initialize(engine);
 *   void* message = QX_getMessage(engine, 0, text, 0);
 *   unsigned score = 0;
 *   if (QX_score3(message, 0, &score) == QX_OK) ...
 *   QX_delMessage(message);
 *   QX_destructor(engine);
 *
 * Every function but the two that make a handle returns one of the result codes
 * below. A null handle, or a handle whose engine could not be made, gives
 * QX_ERR_NULL_HANDLE and does nothing else. Nothing is thrown out of a call.
 *
 * Texts are zero-terminated. Of a message text the first 102,400 bytes are used;
 * header texts are not cut. The caller owns every text and buffer it passes, and
 * none is kept after the call. Where a length goes in and out, it goes in as the
 * buffer's size and comes out as the size needed, terminating zero included.
 *
 * Any number of threads may use one engine handle at the same time. A message
 * handle is used by one thread at a time. Delete all messages of an engine, and
 * let every call on it return, before QX_destructor.
 */
#pragma once

#if defined(__GNUC__)
#define QX_API __attribute__((visibility("default")))
#else
#define QX_API
#endif

enum {
  QX_OK = 0,
  QX_ERR_NULL_HANDLE = 1001,   /* null handle or argument, or the engine is not ready for this */
  QX_ERR_BAD_ARGUMENT = 1002,  /* unknown name, or no place for a length */
  QX_ERR_INVALID_VALUE = 1003, /* an option value was refused or clamped; or a null buffer */
  QX_ERR_BUFFER_TOO_SMALL = 1004,
  QX_ERR_EXCEPTION = 1005,    /* out of memory, or a failure inside the engine */
  QX_ERR_DIRECTORY = 1008,    /* the folder is missing or can't be read and written */
  QX_ERR_TOO_SHORT = 1009,    /* fewer than 4 bytes, of the body when it comes apart; there is no score */
  QX_ERR_NETWORK = 10016,     /* from a scoring: a network check is missing, the score is valid */
  QX_WARN_RULE_FILES = 10017, /* rules reloaded, but a file could not be locked or merged */
  QX_UP_TO_DATE = 10018,      /* there was nothing to do */
  QX_NO_UPDATE = 10019        /* no newer engine is offered */
};

/* Flags of the scoring functions. The result never exceeds 100. */
enum {
  QX_SCORE_LOWER = 1, /* multiply by 0.95, rounded down */
  QX_SCORE_RAISE = 2, /* multiply by 1.05, rounded down; ignored beside QX_SCORE_LOWER */
  QX_SCORE_ADD_30 = 4,
  QX_SCORE_NO_LESSON = 0x10000,  /* QX_score2, QX_score3: the engine doesn't teach itself this message */
  QX_SCORE_HIDE_LEARNT = 0x20000 /* QX_score3: QX_getMessageInfo names nothing that was learnt from mail */
};

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Life of an engine ---- */

/* Makes the engine of one configuration folder and reads its quellex.conf.
 * `product` is not used. Null when `configDir` is null or memory is short. The
 * options extended_rules, extended_rules2, enable_fingerprint_cache,
 * enable_domain_cache, enable_spamcompiler and enable_legitrepute_cache are then
 * "no" whatever the file says; set them afterwards to have them. */
QX_API void* QX_constructor(const char* product, const char* configDir);

/* Ends the engine: stops its transfers and threads, saves what it learned, frees the handle. */
QX_API int QX_destructor(void* engine);

/* Applies the options and loads rules, lists and learning stores. Call it before
 * scoring. QX_ERR_DIRECTORY when the folder can't be used: the engine then still
 * scores, but without rules, and learns nothing. A second call loads everything again. */
QX_API int QX_initialize(void* engine);

/* Sets an option by name, in any case; "auto" gives it back to the engine's own
 * choice. Before QX_initialize a value holds at once, afterwards it is checked at
 * once and holds from the next QX_reloadOptions. QX_ERR_BAD_ARGUMENT for an
 * unknown name, QX_ERR_INVALID_VALUE for a value that was refused or clamped.
 * Options without a default (docs/embedding.md) are set, yet answer like unknown ones. */
QX_API int QX_setOption(void* engine, const char* name, const char* value);

/* Reads an option as it was set, or "auto" when nobody set it. NAME_value and
 * NAME_realvalue give the value in force without and with values that the rule
 * files enforce. QX_ERR_BUFFER_TOO_SMALL leaves the buffer alone and tells the
 * size needed. */
QX_API int QX_getOption(void* engine, const char* name, char* buffer, unsigned* length);

/* Puts the options set since QX_initialize in force and reads the sender lists
 * again. It does not read quellex.conf. */
QX_API int QX_reloadOptions(void* engine);

/* ---- Scoring ---- */

/* Scores a message given as header text and body. The two unnamed numbers are not
 * used. On QX_OK and QX_ERR_NETWORK `score` holds 0 (wanted) to 100 (spam), else it
 * is left alone. The first scoring initialises an engine that is not. */
QX_API int QX_score(void* engine, const char* headers, const char* body, int, int flags, int,
                    unsigned* score);

/* The same for a whole raw message. */
QX_API int QX_score2(void* engine, const char* message, int flags, unsigned* score);

/* Makes a message handle with its own copy of the text, or null. `parseNow` not 0
 * reads the message's structure already. The second argument is not used. */
QX_API void* QX_getMessage(void* engine, int, const char* text, int parseNow);

/* Scores the message. It can be scored again; QX_getMessageInfo tells about the
 * last time. QX_ERR_NULL_HANDLE while the engine is not initialised. */
QX_API int QX_score3(void* message, int flags, unsigned* score);

/* Reads a named result of the last scoring, such as "scoring_summary". Unlike an
 * option, a value that does not fit is copied as far as it goes. */
QX_API int QX_getMessageInfo(void* message, const char* name, char* buffer, unsigned* length);

QX_API int QX_delMessage(void* message);

/* ---- Training and sender lists ---- */

/* Learns a message given as header text and body. `weight` from 100 up teaches spam,
 * below -100 wanted mail; anything between teaches no history. With `flag` not 0 the
 * recipients' scores are taught too. QX_ERR_NULL_HANDLE while the engine is not
 * initialised. QX_OK doesn't say that anything was learnt: it also comes when the options
 * switch that off, when there is no word to learn, and when QX_initialize could not use
 * the folder. What can't be saved, QX_setAlarmCallback tells. */
QX_API int QX_addMessage(void* engine, const char* headers, const char* body, int weight, int flag);

/* The same for a whole raw message. */
QX_API int QX_addMessage2(void* engine, const char* message, int weight, int flag);

/* Sets the score offset of a recipient's or a sender's address, or adds to it when
 * `accumulate` is not 0. QX_ERR_NULL_HANDLE when address scores are switched off. */
QX_API int QX_addSpamAddrTo(void* engine, const char* address, int offset, int accumulate);
QX_API int QX_addSpamAddrFrom(void* engine, const char* address, int offset, int accumulate);
QX_API int QX_getSpamAddrFrom(void* engine, const char* address, int* offset);

/* Takes over an old address-settings file. QX_ERR_NULL_HANDLE when it can't be read
 * or address scores are switched off. */
QX_API int QX_readOldAddrSettings(void* engine, const char* path);

/* ---- Reports to the rule server ---- */

/* Queues a report of a sender whom the user blocked or allowed, with a message of that sender.
 * The two actions are 0 and 1; the first function takes any other for 1. */
QX_API int QX_addReportSender(void* engine, int action, const char* sender, const char* headers,
                              const char* body);
QX_API int QX_addReportSender2(void* engine, int action, const char* sender, const char* message);

/* Sends the queued reports. They are gone, and the result is QX_OK, whatever the server says. */
QX_API int QX_reportSenders(void* engine);

/* Tells the rule server of a bounced message; QX_ERR_NULL_HANDLE when that failed. */
QX_API int QX_bounce(void* engine, const char* bounceAddress, const char* headers);

/* The pair is kept, but never called. QX_ERR_NULL_HANDLE for a null function. */
QX_API int QX_setNetworkCallback(void* engine, void* function, void* userData);

/* Ends the engine's HTTP requests and fails all later ones, so that calls that wait for a
 * server return at once. For a program that is about to call QX_destructor. */
QX_API int QX_stopTransfers(void* engine);

/* The function hears, in a sentence for the user, of what the engine could not save or read, at once also of
 * what came before. It is called on any thread, also during QX_destructor, and must not call the engine.
 * Null calls nobody. */
QX_API int QX_setAlarmCallback(void* engine, void (*function)(void* userData, const char* text),
                               void* userData);

/* ---- Lessons that count once ----
 *
 * For a program that goes through folders again and again. `lesson` is a number of its choice, not 0, that
 * stands for a message in its folder. Each learning store takes it once and saves it together with what it
 * has learnt: so a store that was lost, or is an older one, lacks just what it does not know. */

/* 1 when a store that learns from this weight lacks the lesson, else 0. */
QX_API int QX_lacksLesson(void* engine, unsigned long long lesson, int weight);

/* QX_addMessage2 for the stores that lack it. `addresses`, with ";" between them, get 1 more as recipients
 * or, with `asSenders`, 1 if they have no offset as senders. */
QX_API int QX_addLesson(void* engine, unsigned long long lesson, const char* message, int weight,
                        const char* addresses, int asSenders);

/* The stores that hold the lesson `known` hold this one, too. In its place may stand the number that an older
 * release gave a store, or 0 for those from before that. */
QX_API int QX_takeOverLesson(void* engine, unsigned long long lesson, unsigned long long known);

/* The stores take it once more when it comes again. */
QX_API int QX_forgetLesson(void* engine, unsigned long long lesson);

/* 1 while the file of a store is gone, which another program may know and write anew, else 0. */
QX_API int QX_hasLostStore(void* engine);

/* ---- Versions ---- */

/* The version (YYYY.MM.DD.hh.mm.ss) of rule file 1 to 21 in the folder, empty when
 * there is none. `length` must be 25 or more and is not changed. */
QX_API int QX_getRuleVersion(void* engine, int ruleFile, char* buffer, unsigned* length);

/* Local time of the newest rule file, as struct tm counts it: month from 0, year
 * from 1900. The start of 1970 when there is no rule file. */
QX_API int QX_getLastRuleUpdateTime(void* engine, int* month, int* day, int* year, int* hour, int* minute,
                                    int* second);

/* The engine's own version. `length` must be 15 or more. */
QX_API int QX_getEngineVersion(void* engine, char* buffer, unsigned* length);

#ifdef __cplusplus
}
#endif
