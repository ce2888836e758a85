/* What an engine library offers, so that the class Tolvane can run it in place of the built-in
 * engine. libqxcore.so offers it too: a newer one, once signed, can take the place of an older.
 *
 * Each function is the method of that name in tolvane.h, with the handle in front. Both
 * constructors and both destructors must be there; a method whose function is not gives
 * QX_ERR_NULL_HANDLE.
 */
#pragma once

#include "qxcore.h"

#ifdef __cplusplus
extern "C" {
#endif

QX_API void* Tolvanew_constructor(const char* configDir);
QX_API int Tolvanew_destructor(void* engine);
QX_API int Tolvanew_initialize(void* engine);
QX_API int Tolvanew_setOption(void* engine, const char* name, const char* value);
QX_API int Tolvanew_getOption(void* engine, const char* name, char* buffer, unsigned* length);
QX_API int Tolvanew_getVersion(void* engine, char* buffer, unsigned* length);
QX_API int Tolvanew_reloadOptions(void* engine);
QX_API int Tolvanew_reloadRules(void* engine, const char* directory);
QX_API int Tolvanew_retrieveRules(void* engine, const char* directory);
/* Never called: the class swaps engines by itself. */
QX_API int Tolvanew_reloadEngineUpdate(void* engine);
QX_API int Tolvanew_retrieveEngineUpdate(void* engine);
QX_API int Tolvanew_addAddress(void* engine, int kind, const char* address);
QX_API int Tolvanew_addMessage(void* engine, int weight, const char* text, unsigned length, int flag);
QX_API int Tolvanew_deleteAddress(void* engine, const char* address);
QX_API int Tolvanew_deleteMessage(void* engine, const char* text, unsigned length);
QX_API int Tolvanew_saveScoreOffsets(void* engine);
QX_API int Tolvanew_flushTrainingWriteBuffer(void* engine);
QX_API int Tolvanew_getReputeIP(void* engine, const char* ip, unsigned* value);
QX_API int Tolvanew_getReputeDomain(void* engine, const char* domain, unsigned* value);
QX_API int Tolvanew_getRuleVersion(void* engine, int fileIndex, char* buffer);
QX_API int Tolvanew_verifyRuleFileFormat(void* engine, char* path, int* valid);
QX_API int Tolvanew_getLastRuleUpdateTime(void* engine, long long* time);
QX_API int Tolvanew_setRuleUpdateCallback(void* engine, void (*function)(void*), void* userData);
QX_API int Tolvanew_setRetrieveRuleProgressCallback(void* engine,
                                                    int (*function)(void*, int, int, int, int, int),
                                                    void* userData);
/* As QX_stopTransfers. Without it ~Tolvane waits for the download of an engine that is under way. */
QX_API int Tolvanew_stopTransfers(void* engine);

QX_API void* TolvaneMsgw_constructor(void* engine);
QX_API int TolvaneMsgw_destructor(void* message);
QX_API int TolvaneMsgw_setSmtpIPaddr(void* message, const char* ip);
QX_API int TolvaneMsgw_setSmtpEnvelope(void* message, const char* envelope);
QX_API int TolvaneMsgw_computeScore(void* message, const char* text, unsigned length, unsigned* score);
QX_API int TolvaneMsgw_greylistCheck(void* message);
QX_API int TolvaneMsgw_newsletterCheck(void* message, const char* text, unsigned length, int* result);
QX_API int TolvaneMsgw_getExtraInfo(void* message, const char* name, char* buffer, unsigned* length);
QX_API int TolvaneMsgw_setOption(void* message, const char* name, const char* value);
QX_API int TolvaneMsgw_getOption(void* message, const char* name, char* buffer, unsigned* length);
QX_API int TolvaneMsgw_dkimSign(void* message, const char*, unsigned, const char*, const char*, const char*,
                                unsigned, unsigned, unsigned, int, char*, int*);

#ifdef __cplusplus
}
#endif
