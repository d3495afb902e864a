/*
 * Builds, checks, copies and locks the description of a table. The constructor and a full clear
 * share AddParts, so a dictionary starts with a stream, a record, the main file and, if asked for,
 * the sequential index. A check for a build first brings the version up to what the settings call
 * for. Copying goes through the stream form, and MakeReadOnly fills the cache before it sets the
 * flag.
 */
#include "engine/dictionary/descriptor/data_dictionary.h"

#include <algorithm>
#include <utility>

#include "engine/base/process_settings.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

constexpr std::array<char, 4> kOldSignature = {'N', 'X', '!', '1'};
constexpr std::array<char, 4> kSignature = {'N', 'X', '!', '2'};

}  // namespace

TnxDataDictionary::TnxDataDictionary(SequentialIndex index)
    : TnxBaseTableDescriptor(std::make_shared<Shared>()) {
  // Overrides of derived classes aren't reached from a constructor, and the qualified name makes
  // that plain. A full clear would add the index regardless of the argument, so the parts are left
  // to AddParts.
  TnxDataDictionary::InternalClear(/*only_clear=*/true);
  AddParts(index);
}

TnxDataDictionary::~TnxDataDictionary() = default;

TnxBaseStreamDescriptor& TnxDataDictionary::AddStreamDescriptor() {
  CheckReadOnly();
  stream_ = std::make_unique<TnxBaseStreamDescriptor>(*this, "Stream");
  return *stream_;
}

void TnxDataDictionary::InternalClear(bool only_clear) {
  // This comes first, because later steps such as AddStreamDescriptor refuse to change a read-only
  // dictionary.
  dictionary_->read_only = false;
  DeactivateCache();
  TnxBaseTableDescriptor::InternalClear(only_clear);
  files_.Clear();
  stream_.reset();
  dictionary_->version = 3;
  use_byte_order_ = !GetProcessSettings().disable_locale_fixes;
  base_name_.clear();
  HeaderSignature = kSignature;
  EncryptionEngine.clear();
  if (!only_clear) AddParts(SequentialIndex::kYes);
}

void TnxDataDictionary::AddParts(SequentialIndex index) {
  AddStreamDescriptor();
  AddRecordDescriptor();
  files_.AddFile("", TnxBlockSize::nxbs4k, "Data/DataDict File");
  if (index == SequentialIndex::kNo) return;
  constexpr std::string_view kSequential = "Sequential Access Index";
  AddIndicesDescriptor().AddIndex(kSequential, 0, TnxIndexDups::idNone, kSequential,
                                  TnxRefKeyDescriptor::kClass);
}

void TnxDataDictionary::MakeReadOnly() {
  if (dictionary_->read_only) return;  // others may be reading
  try {
    ActivateCache();
  } catch (...) {
    DeactivateCache();
    throw;
  }
  // Set last: from here on a further call returns at once, so the cache has to be complete.
  dictionary_->read_only = true;
}

bool TnxDataDictionary::ItemRequiresPack() const {
  return TnxBaseTableDescriptor::ItemRequiresPack() || Version() < 2;
}

void TnxDataDictionary::CheckValid(bool for_build) {
  if (for_build) BringUpToDate();
  if (stream_ == nullptr) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor, "A stream descriptor is required");
  }
  stream_->CheckValid(for_build);
  files_.CheckValid(for_build);
  TnxBaseTableDescriptor::CheckValid(for_build);
}

void TnxDataDictionary::BringUpToDate() {
  const ProcessSettings& settings = GetProcessSettings();
  // With the fixes disabled the result is 3, even for version 4; otherwise the version never
  // falls. Version 1 with a newest_dictionary of 4 becomes 4, and byte order is switched on with
  // it.
  const int32_t version =
      settings.disable_locale_fixes ? 3 : std::max(Version(), settings.newest_dictionary);
  const bool byte_order = version == 4;  // version 3 doesn't store it
  // A dictionary that needs no change leaves before the read-only check, so it can be checked for
  // a build even when it is locked.
  if (Version() == version && use_byte_order_ == byte_order && HeaderSignature != kOldSignature)
    return;
  CheckReadOnly();
  dictionary_->version = version;
  use_byte_order_ = byte_order;
  if (HeaderSignature == kOldSignature) HeaderSignature = kSignature;
}

bool TnxDataDictionary::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxBaseTableDescriptor::IsEqual(other)) return false;
  const auto& dictionary = static_cast<const TnxDataDictionary&>(other);
  return EqualIgnoringAsciiCase(EncryptionEngine, dictionary.EncryptionEngine) &&
         SameParts(StreamDescriptor(), dictionary.StreamDescriptor()) &&
         files_.IsEqual(dictionary.files_);
}

void TnxDataDictionary::Assign(const TnxDictionaryItem& source) {
  const auto* dictionary = dynamic_cast<const TnxDataDictionary*>(&source);
  if (dictionary == nullptr) return TnxBaseTableDescriptor::Assign(source);
  // ReadFromStream would lift the read-only state, so the refusal has to happen here.
  CheckReadOnly();
  TnxMemoryStream stream;
  dictionary->WriteToStream(stream, nxEngineVersion);
  stream.Seek(0, TnxStream::Origin::kStart);
  ReadFromStream(stream, dictionary->BaseName());
}

void TnxDataDictionary::AssignOnlyFields(const TnxBaseTableDescriptor& source) {
  TnxBaseTableDescriptor::AssignOnlyFields(source);
  RemoveIndicesDescriptor();
}

}  // namespace nx
