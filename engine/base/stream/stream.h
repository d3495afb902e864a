#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/text.h"

namespace nx {

// A sequence of bytes with a position. Not synchronised.
class TnxStream {
 public:
  enum class Origin { kStart, kCurrent, kEnd };

  virtual ~TnxStream() = default;

  // Reads up to the buffer's size and returns how much there was; 0 at the end.
  virtual size_t Read(MutableBytes buffer) = 0;
  // Returns how much was taken, which is less than given only where the stream can't grow.
  virtual size_t Write(Bytes bytes) = 0;
  // Returns the new position. It may lie behind the end: reading there gives nothing, writing there
  // fills the gap with zeros.
  virtual int64_t Seek(int64_t offset, Origin origin) = 0;

  [[nodiscard]] int64_t Position() { return Seek(0, Origin::kCurrent); }
  [[nodiscard]] int64_t Size();
};

// A growable stream in memory.
class TnxMemoryStream : public TnxStream {
 public:
  size_t Read(MutableBytes buffer) override;
  size_t Write(Bytes bytes) override;
  int64_t Seek(int64_t offset, Origin origin) override;
  // Throws kOutOfMemory past 2 GB, the most that messages and stored streams can carry.
  void SetSize(int64_t size);

  // Everything from the source's start to its end, position at the start.
  void LoadFromStream(TnxStream& source);
  void SaveToStream(TnxStream& target) const;
  void LoadFromFile(const std::string& name);
  void SaveToFile(const std::string& name) const;
  void Clear();

  // Valid until the next change.
  [[nodiscard]] Bytes Memory() const { return memory_; }
  [[nodiscard]] MutableBytes Memory() { return memory_; }

 private:
  std::vector<std::byte> memory_;
  int64_t position_ = 0;
};

// A stream over a block that the caller owns; never grows, writes only what fits.
class TnxStaticMemoryStream : public TnxStream {
 public:
  explicit TnxStaticMemoryStream(MutableBytes memory) : memory_(memory) {}

  size_t Read(MutableBytes buffer) override;
  size_t Write(Bytes bytes) override;
  int64_t Seek(int64_t offset, Origin origin) override;

 private:
  MutableBytes memory_;
  int64_t position_ = 0;
};

}  // namespace nx
