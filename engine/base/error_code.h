#pragma once

#include <cstdint>
#include <string_view>

namespace nx {

// How every engine operation reports its outcome: 0 is success, the high byte names a category, the
// low byte the case. The values are sent to clients and never change; a peer may send values that
// have no name here.
enum class [[nodiscard]] ErrorCode : uint32_t;
enum class ErrorCode : uint32_t {
  kSuccess = 0,

  // System
  kSystemReentered = 8455,

  // Navigation
  kBeginningOfTable = 8705,
  kEndOfTable = 8706,
  kRecordDeleted = 8708,
  kNoCurrentRecord = 8709,
  kRecordNotFound = 8710,
  kEndOfBlob = 8711,
  kObjectNotFound = 8712,

  // Corruption
  kCorruptHeader = 8961,
  kCorruptFile = 8962,
  kCorruptIndex = 8965,

  // Input and output
  kReadFailure = 9217,
  kWriteFailure = 9218,
  kCannotAccessDirectory = 9219,
  kCannotAccessFile = 9221,

  // Resource limits
  kOutOfMemory = 9473,
  kTableFull = 9479,
  kTooManyClients = 9486,
  kTooManyIndices = 9487,

  // Integrity and validity
  kKeyViolation = 9729,
  kMinimumCheckFailed = 9730,
  kMaximumCheckFailed = 9731,
  kFieldRequired = 9732,
  kMasterMissing = 9733,
  kMasterHasDetails = 9734,
  kFieldBlank = 9740,
  kExpressionCheckFailed = 9751,

  // Invalid requests
  kNumberOutOfRange = 9985,
  kInvalidParameter = 9986,
  kInvalidHandle = 9990,
  kCannotOpenFile = 9992,
  kIndexDoesNotExist = 9997,
  kInvalidBlobOffset = 9998,
  kInvalidDescriptorNumber = 9999,
  kInvalidFieldType = 10000,
  kInvalidFieldDescriptor = 10001,
  kInvalidFieldTransformation = 10002,
  kInvalidRecordStructure = 10003,
  kInvalidDescriptor = 10004,
  kInvalidIndexDescriptors = 10005,
  kNameNotUnique = 10009,
  kUnknownDatabase = 10014,
  kInvalidPassword = 10015,
  kAliasDirectoryMissing = 10018,
  kValueOutOfBounds = 10019,
  kCursorOfOtherTable = 10020,
  kBookmarkMismatch = 10021,
  kInvalidIndexName = 10022,
  kInvalidIndexDescriptor = 10023,
  kTableDoesNotExist = 10024,
  kIndexExists = 10027,
  kInvalidBlobLength = 10029,
  kInvalidBlobHandle = 10030,
  kTableOpen = 10031,
  kUnknownUser = 10036,
  kInvalidFieldName = 10038,
  kInvalidTableName = 10039,
  kInvalidFileExtension = 10042,
  kInvalidLocale = 10043,
  kInvalidFilterHandle = 10050,
  kInvalidFilter = 10051,
  kInvalidAliasName = 10067,
  kInvalidName = 10068,

  // Locks and transactions
  kRecordLocked = 10241,
  kFileLocked = 10245,
  kLockTimeout = 10249,
  kExclusiveUseRefused = 10253,
  kLockConflictInSession = 10254,
  kDeadlock = 10255,
  kTransactionInProgress = 10256,
  kNoTransaction = 10257,
  kRecordLockFailed = 10258,
  kRecordChangedByOther = 10259,
  kRecordDeletedByOther = 10260,

  // Access rights
  kInsufficientTableRights = 10498,
  kDatabaseReadOnly = 10501,
  kFieldReadOnly = 10502,
  kEncryptionNotSupported = 10503,

  // Operation not applicable
  kFieldNotBlob = 10753,
  kNotApplicable = 10756,
  kTableNotIndexed = 10757,
  kDifferentSessions = 10760,
  kTableReadOnly = 10763,
  kNoAssociatedIndex = 10764,

  // Operating system and server
  kOsError = 11047,
  kNoServerEngine = 11114,

  // Network
  kCommunicationLost = 11276,
  kServerNotFound = 11278,

  // BLOBs
  kGeneralBlobError = 11896,

  // Versions
  kIncompatibleVersion = 12039,
  kHigherTableLevelRequired = 12040,

  // Capabilities
  kNotSupported = 12289,

  // Concurrent changes
  kBlobModified = 13058,
  kTableExists = 13060,
  kUpdateAborted = 13062,

  // Engine
  kInvalidFileData = 15360,
  kFileNotClosed = 15363,
  kFileCopyFailed = 15392,
  kFileDeleteFailed = 15393,
  kFileRenameFailed = 15394,
  kBlockNumberOutOfRange = 15409,
  kInvalidRecordReference = 15412,
  kNotADataBlock = 15413,
  kNoHeaderAccess = 15414,
  kTableFromNewerVersion = 15415,
  kNotAHeapBlock = 15416,
  kNotAStreamBlock = 15421,
  kNotAnIndexBlock = 15424,
  kIndexNumberOutOfRange = 15425,
  kFileBlobOpenFailed = 15440,
  kFileBlobReadFailed = 15441,
  kFileBlobCloseFailed = 15442,
  kTransactionCorrupted = 15443,
  kFilterTimeout = 15444,
  kTimeout = 15461,
  kSessionNotConnected = 15465,
  kIncompatibleDictionaries = 15488,
  kSameTable = 15489,
  kBlobTooLarge = 15490,
  kIncompatibleSubEngine = 15491,
  kInvalidSegmentNumber = 15492,
  kSegmentDeleted = 15493,
  kKeyTooLong = 15494,
  kRecordTooLong = 15495,
  kTempStorageInvalidBlock = 15496,
  kTempStorageFull = 15497,
  kIncompatibleStream = 15498,
  kUnsupportedDescriptor = 15499,
  kDictionaryReadOnly = 15500,
  kDuplicateAutoInc = 15501,
  kObjectInUse = 15502,
  kSubEngineNotSupported = 15503,
  kHeaderAccessNotSupported = 15504,
  kServerNameNotSet = 15505,
  kDuplicateRecRev = 15506,
  kSignalRaised = 15507,
  kDifferentFolders = 15508,
  kRecoveryFailed = 15509,
  kIndexNotEmpty = 15511,
  kNoErrorCode = 15520,  // an engine exception that was raised without a code
  kUnexpectedException = 15521,
  kUnknownMessage = 15522,
};

// The standard message of the code, or a fallback that says the code is unknown.
std::string_view nxErrorCodeToMessage(ErrorCode code);

}  // namespace nx
