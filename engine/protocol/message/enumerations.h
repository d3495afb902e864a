#pragma once

#include <string_view>

// The names of enumerations that travel, by their numbers: for the request log, and as the range of
// what a peer may send.

namespace nx::message {

inline constexpr std::string_view kOpenModes[] = {"omReadOnly", "omWriteOnly", "omReadWrite"};
inline constexpr std::string_view kShareModes[] = {"smExclusive", "smShared", "smShareRead"};
inline constexpr std::string_view kScopes[] = {"tsPersistent", "tsTempGlobal", "tsTempDatabase",
                                               "tsTempUnnamed"};
inline constexpr std::string_view kClassLists[] = {
    "setAutoIncEngines",    "setBlobEngines",        "setIndicesEngines",
    "setEncryptionEngines", "setDefaultDescriptors", "setValidationDescriptors",
    "setRecordDescriptors", "setRIActionDescriptors"};
inline constexpr std::string_view kStatementTypes[] = {"stQuery", "stStoredProcedure"};
inline constexpr std::string_view kParamTypes[] = {"nxptUnknown", "nxptInput", "nxptOutput",
                                                   "nxptInputOutput", "nxptResult"};
inline constexpr std::string_view kPhases[] = {"sedAlloc", "sedPrepare",   "sedSetParams",
                                               "sedExec",  "sedGetParams", "sedFree"};
inline constexpr std::string_view kLockTypes[] = {"nxltNoLock", "nxltReadLock", "nxltWriteLock"};
inline constexpr std::string_view kLocksPresent[] = {"lpNotAtAll", "lpYesByUs", "lpYesByAnother"};
inline constexpr std::string_view kSearchActions[] = {
    "skaEqualFirst",   "skaGreaterEqual",    "skaGreater",   "skaEqualLast",
    "skaSmallerEqual", "skaSmaller",         "skaAnyEqual",  "skaAnyGreaterEqual",
    "skaAnyGreater",   "skaAnySmallerEqual", "skaAnySmaller"};
inline constexpr std::string_view kRecordCounts[] = {
    "rcoTotalRecordCount", "rcoTotalKeyCount", "rcoRangedKeyCount", "rcoServerFilteredKeyCount",
    "rcoClientFilteredKeyCount"};
inline constexpr std::string_view kBlobCopyModes[] = {"nxbcmNoCopy", "nxbcmCopyFull",
                                                      "nxbcmCreateLink"};
inline constexpr std::string_view kPathPositions[] = {
    "ippUnknown", "ippBof", "ippOnCrackBefore", "ippOnCrackAfter", "ippOnKey", "ippEof"};

}  // namespace nx::message
