#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/block_size.h"
#include "engine/dictionary/descriptor/item_list.h"

namespace nx {

// One of the files that a table consists of.
class TnxFileDescriptor final : public TnxDictionaryItem {
 public:
  TnxFileDescriptor(TnxFilesDescriptor& parent, std::string_view extension);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFileDescriptor"; }

  // What the file is known by among the table's files: its extension, empty for the main file.
  [[nodiscard]] const std::string& Name() const { return extension_; }

  [[nodiscard]] TnxBlockSize BlockSize() const { return block_size_; }
  void SetBlockSize(TnxBlockSize size);
  [[nodiscard]] uint32_t GetBlockSizeBytes() const { return BlockSizeBytes(block_size_); }
  void SetBlockSizeBytes(int64_t bytes);
  // The bytes of a block that hold data; some file formats need a part of it for themselves.
  [[nodiscard]] uint32_t GetUsableBlockSize() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string fdDesc;
  int32_t fdInitialSize = 4;  // in blocks, at least 1
  int32_t fdGrowSize = 1;

 private:
  friend class TnxFilesDescriptor;

  std::string extension_;
  TnxBlockSize block_size_ = TnxBlockSize::nxbs4k;
};

// The files of a table and its nested tables. The first one has no extension and carries the
// dictionary; it stays where it is.
class TnxFilesDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxFilesDescriptor(TnxDataDictionary& parent);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFilesDescriptor"; }

  [[nodiscard]] int32_t FileCount() const { return files_.Count(); }
  [[nodiscard]] bool HasFile(int32_t number) const { return files_.Has(number); }
  [[nodiscard]] TnxFileDescriptor& FileDescriptor(int32_t number) { return files_[number]; }
  [[nodiscard]] const TnxFileDescriptor& FileDescriptor(int32_t number) const {
    return files_[number];
  }
  // -1 when there is none.
  [[nodiscard]] int32_t GetFileFromExt(std::string_view extension) const {
    return files_.Find(extension);
  }

  TnxFileDescriptor& AddFile(std::string_view extension, TnxBlockSize block_size,
                             std::string_view desc) {
    return InsertFileAt(FileCount(), extension, block_size, desc);
  }
  TnxFileDescriptor& InsertFileAt(int32_t number, std::string_view extension,
                                  TnxBlockSize block_size, std::string_view desc);
  void MoveFile(int32_t from, int32_t to);
  // Throws kObjectInUse for the first file and for one that something lives in. Nothing happens
  // when there is none.
  void RemoveFile(int32_t number);
  void RenameFile(int32_t number, std::string_view extension);
  void RenameFile(std::string_view old_extension, std::string_view extension) {
    RenameFile(GetFileFromExt(old_extension), extension);
  }
  void Clear();

  // Other items that hold the number of a file register here, and learn when it changes.
  [[nodiscard]] ItemReferences& FileReferences() { return files_; }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  friend class TnxDataDictionary;  // reads and writes the streams of old dictionaries

  // Calls `before_part` with each file's number before the file's part is read.
  void LoadFiles(TnxReader& reader, FunctionRef<void(int32_t number)> before_part);

  ItemList<TnxFileDescriptor> files_;
};

// Refuses the number of a file that the item's dictionary doesn't have.
inline void CheckFileNumber(const TnxDictionaryItem& item, int32_t number) {
  const TnxFilesDescriptor* files = item.Files();
  if (files != nullptr && !files->HasFile(number)) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                           fmt::format("Invalid file number: {}", number));
  }
}

}  // namespace nx
