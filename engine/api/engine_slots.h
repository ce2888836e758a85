/*
 * Gathers the entry points of one engine in a table of typed pointers, so that callers needn't
 * know whether a library or the built-in code answers. The table fills itself when it is created:
 * EngineSlots{library} looks the names up in that library, and EngineSlots{} takes the addresses
 * of the linked functions. Whoever calls through a slot has to test it for null first. The
 * pointers into a library are good only as long as that library stays loaded.
 */
#pragma once

#include "engine/api/engine_exports.h"
#include "platform/signed_library.h"

namespace Quellex {

// Scoring without a message is no export: only the built-in engine can.
int builtInComputeScore(void* engine, const char* text, unsigned length, unsigned* score);

// The functions of one engine: those that a library exports, null where it doesn't; without a
// library the built-in ones.
struct EngineSlots {
  // Must stay the first member: the initialisers below read it, and members are initialised in the
  // order of declaration.
  const platform::SignedLibrary* library = nullptr;

  bool usable() const { return constructor && destructor && messageConstructor && messageDestructor; }

// The type comes from the declaration in engine_exports.h and the name looked up is the same word
// as text, such as "Tolvanew_initialize". Nothing checks that the library's function really has
// that type.
#define QX_SLOT(slot, function) \
  decltype(&function) slot =    \
      library ? reinterpret_cast<decltype(&function)>(library->find(#function)) : &function

  QX_SLOT(constructor, Tolvanew_constructor);
  QX_SLOT(destructor, Tolvanew_destructor);
  QX_SLOT(initialize, Tolvanew_initialize);
  // Null with a library, so that the call fails instead of handing a library's handle to built-in
  // code.
  decltype(&builtInComputeScore) computeScore = library ? nullptr : &builtInComputeScore;
  QX_SLOT(setOption, Tolvanew_setOption);
  QX_SLOT(getOption, Tolvanew_getOption);
  QX_SLOT(getVersion, Tolvanew_getVersion);
  QX_SLOT(reloadOptions, Tolvanew_reloadOptions);
  QX_SLOT(reloadRules, Tolvanew_reloadRules);
  QX_SLOT(retrieveRules, Tolvanew_retrieveRules);
  QX_SLOT(reloadEngineUpdate, Tolvanew_reloadEngineUpdate);
  QX_SLOT(retrieveEngineUpdate, Tolvanew_retrieveEngineUpdate);
  QX_SLOT(addAddress, Tolvanew_addAddress);
  QX_SLOT(addMessage, Tolvanew_addMessage);
  QX_SLOT(deleteAddress, Tolvanew_deleteAddress);
  QX_SLOT(deleteMessage, Tolvanew_deleteMessage);
  QX_SLOT(saveScoreOffsets, Tolvanew_saveScoreOffsets);
  QX_SLOT(flushTrainingWriteBuffer, Tolvanew_flushTrainingWriteBuffer);
  QX_SLOT(getReputeIP, Tolvanew_getReputeIP);
  QX_SLOT(getReputeDomain, Tolvanew_getReputeDomain);
  QX_SLOT(getRuleVersion, Tolvanew_getRuleVersion);
  QX_SLOT(verifyRuleFileFormat, Tolvanew_verifyRuleFileFormat);
  QX_SLOT(getLastRuleUpdateTime, Tolvanew_getLastRuleUpdateTime);
  QX_SLOT(setRuleUpdateCallback, Tolvanew_setRuleUpdateCallback);
  QX_SLOT(setRetrieveRuleProgressCallback, Tolvanew_setRetrieveRuleProgressCallback);
  QX_SLOT(stopTransfers, Tolvanew_stopTransfers);
  decltype(&TolvaneMsgw_dkimSign) dkimSign = nullptr;  // no engine signs without a message

  QX_SLOT(messageConstructor, TolvaneMsgw_constructor);
  QX_SLOT(messageDestructor, TolvaneMsgw_destructor);
  QX_SLOT(messageSetSmtpIPaddr, TolvaneMsgw_setSmtpIPaddr);
  QX_SLOT(messageSetSmtpEnvelope, TolvaneMsgw_setSmtpEnvelope);
  QX_SLOT(messageComputeScore, TolvaneMsgw_computeScore);
  QX_SLOT(messageGreylistCheck, TolvaneMsgw_greylistCheck);
  QX_SLOT(messageNewsletterCheck, TolvaneMsgw_newsletterCheck);
  QX_SLOT(messageGetExtraInfo, TolvaneMsgw_getExtraInfo);
  QX_SLOT(messageSetOption, TolvaneMsgw_setOption);
  QX_SLOT(messageGetOption, TolvaneMsgw_getOption);
  QX_SLOT(messageDkimSign, TolvaneMsgw_dkimSign);

#undef QX_SLOT
};

}  // namespace Quellex
