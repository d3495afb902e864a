#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/stream/stream.h"
#include "engine/dictionary/descriptor/block_size.h"
#include "engine/dictionary/descriptor/file_descriptor.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {

// The complete description of a table, as its main file carries it and as clients exchange it.
//
// Build one or read one, CheckValid (for a build before a table is made from it), and MakeReadOnly
// before open tables and cursors share it. A new dictionary describes a table that lacks only
// fields.
class TnxDataDictionary : public TnxBaseTableDescriptor {
 public:
  // Stored tables have an index for sequential access. Most results need none.
  enum class SequentialIndex : bool { kNo, kYes };

  explicit TnxDataDictionary(SequentialIndex index = SequentialIndex::kYes);
  ~TnxDataDictionary() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxDataDictionary"; }

  // The version of the stored form. 1: the null flags of a record follow the fields without
  // padding. 2: they are padded. 3: each descriptor is stored as a part with a version of its own.
  // 4: the sort version of the text in indices is stored too.
  [[nodiscard]] int32_t Version() const { return dictionary_->version; }
  [[nodiscard]] int32_t CurrentID() const { return static_cast<int32_t>(dictionary_->current_id); }
  [[nodiscard]] const std::string& BaseName() const { return base_name_; }
  void SetBaseName(std::string_view name) { base_name_ = name; }
  [[nodiscard]] std::string btdFullName() const override { return base_name_; }

  // Wide strings without a locale are ordered by their code values.
  [[nodiscard]] bool UseByteOrderForWideString() const { return use_byte_order_; }

  [[nodiscard]] TnxFilesDescriptor& FilesDescriptor() { return files_; }
  [[nodiscard]] const TnxFilesDescriptor& FilesDescriptor() const { return files_; }
  [[nodiscard]] int32_t GetFileFromExt(std::string_view extension) const {
    return files_.GetFileFromExt(extension);
  }

  // Null only in an invalid dictionary.
  [[nodiscard]] const TnxBaseStreamDescriptor* StreamDescriptor() const { return stream_.get(); }
  TnxBaseStreamDescriptor& AddStreamDescriptor();
  void RemoveStreamDescriptor() { RemovePart(stream_); }

  // The bytes of a block that hold data; some file formats need a part of it for themselves.
  [[nodiscard]] virtual uint32_t UsableBlockSize(TnxBlockSize size) const {
    return BlockSizeBytes(size);
  }

  // Refuses further changes, so that threads can share the dictionary. Reading it anew from a
  // stream makes it writable again.
  void MakeReadOnly();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void Assign(const TnxDictionaryItem& source) override;
  void AssignOnlyFields(const TnxBaseTableDescriptor& source) override;

  // The dictionary stream, in the form that a peer of the given version reads.
  void WriteToStream(TnxStream& stream, int32_t client_version) const;
  void WriteToWriter(TnxWriter& writer, int32_t client_version) const;
  // Replaces everything, even in a read-only dictionary, and checks it. After a failure the
  // dictionary is as new.
  void ReadFromStream(TnxStream& stream, std::string_view base_name);
  // Replaces everything but the base name, unchecked. After a failure the dictionary is half read.
  void ReadFromReader(TnxReader& reader);

  std::array<char, 4> HeaderSignature;  // of the file format
  std::string EncryptionEngine;         // empty for none

 protected:
  void InternalClear(bool only_clear) override;
  [[nodiscard]] bool ItemRequiresPack() const override;

 private:
  // The parts that a new dictionary has.
  void AddParts(SequentialIndex index);
  void BringUpToDate();

  [[nodiscard]] bool FitsOldForm() const;
  void WriteOldForm(TnxWriter& writer, int32_t version, int32_t client_version) const;
  void ReadOldForm(TnxReader& reader);

  std::string base_name_;
  bool use_byte_order_ = true;
  TnxFilesDescriptor files_{*this};
  std::unique_ptr<TnxBaseStreamDescriptor> stream_;
};

}  // namespace nx
