#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/value/field_types.h"
#include "engine/sql/tree/child.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

// Writes or reads the stored form of a routine's nodes: it writes each member that it is passed, or
// fills it with what was written. So one function describes the form of a class in both directions.
//
//   bool                      1 byte
//   int32_t, enumerations     4 bytes; an enumeration calls its last enumerator kLast
//   uint8_t, int64_t          1 byte, 8 bytes
//   TnxFieldType              4 bytes
//   WrittenText, std::string  4-byte length, so many bytes in the ANSI code page
//   std::u16string            4-byte count, so many units of UTF-16
//   Child                     FF, 4-byte version, 1-byte length and name of the class, then what
//                             the node itself passes
//   OptionalChild             1 byte: 0, or 1 and the child
//   Children, SomeChildren    4-byte count, so many children
//   std::vector               4-byte count, so many elements
class RoutineStream {
 public:
  RoutineStream(const RoutineStream&) = delete;
  RoutineStream& operator=(const RoutineStream&) = delete;

  // The version of the node that is being written or read.
  [[nodiscard]] int32_t Version() const { return version_; }
  [[nodiscard]] virtual bool Loading() const = 0;

  template <typename... Members>
  void operator()(Members&... members) {
    (Pass(members), ...);
  }

  // Forms that the type doesn't imply: a text in UTF-16, an enumeration in 1 byte, an optional
  // child without the byte before it.
  void Wide(WrittenText& text);
  template <typename Enum>
  void Byte(Enum& value) {
    auto number = static_cast<uint8_t>(value);
    Pass(number);
    CheckRange(number, 0, static_cast<int32_t>(Enum::kLast));
    value = static_cast<Enum>(number);
  }
  template <typename T>
  void Node(Child<T>& child) {
    PassNode(child, [](TnxSqlNode* node) { return dynamic_cast<T*>(node) != nullptr; });
  }
  // Children without the header that a stored node has: `pass` passes their members.
  template <typename T, typename PassMembers>
  void Unframed(Children<T>& children, int32_t count, PassMembers pass) {
    for (int32_t i = 0; i < count; ++i) pass(Loading() ? children.Add() : children[i]);
  }
  template <typename T, typename PassMembers>
  void Unframed(Children<T>& children, PassMembers pass) {
    auto count = static_cast<int32_t>(children.Count());
    Pass(count);
    Unframed(children, count, pass);
  }

  // These throw for stored data that no writer makes.
  static void CheckRange(int32_t number, int32_t first, int32_t last);
  [[noreturn]] static void RaiseDamaged();

 protected:
  RoutineStream() = default;
  ~RoutineStream() = default;

  virtual void PassBytes(void* bytes, size_t size) = 0;
  virtual void PassText(std::string& text) = 0;
  virtual void PassText(std::u16string& text) = 0;
  virtual void PassNode(ChildPlace& child, bool (*fits)(TnxSqlNode*)) = 0;

  int32_t version_ = 1;
  std::string current_database_;

 private:
  void Pass(bool& flag);
  void Pass(uint8_t& number) { PassBytes(&number, sizeof(number)); }
  void Pass(uint32_t& number) { PassBytes(&number, sizeof(number)); }
  void Pass(int32_t& number) { PassBytes(&number, sizeof(number)); }
  void Pass(int64_t& number) { PassBytes(&number, sizeof(number)); }
  void Pass(TnxFieldType& type);
  void Pass(WrittenText& text);
  void Pass(DatabaseName& name);
  void Pass(std::string& text) { PassText(text); }
  void Pass(std::u16string& text) { PassText(text); }
  template <typename Enum>
  requires std::is_enum_v<Enum>
  void Pass(Enum& value) {
    auto number = static_cast<int32_t>(value);
    Pass(number);
    CheckRange(number, 0, static_cast<int32_t>(Enum::kLast));
    value = static_cast<Enum>(number);
  }
  template <typename T>
  void Pass(Child<T>& child) {
    Node(child);
  }
  template <typename T>
  void Pass(OptionalChild<T>& child) {
    bool present{child};
    Pass(present);
    if (present) Node(child);
  }
  template <typename T>
  void Pass(Children<T>& children) {
    auto count = static_cast<int32_t>(children.Count());
    Pass(count);
    for (Child<T>& child : children) Node(child);
    while (static_cast<int32_t>(children.Count()) < count) Node(children.AddPlace());
  }
  template <typename T>
  void Pass(SomeChildren<T>& children) {
    Pass(static_cast<Children<T>&>(children));
    CheckRange(static_cast<int32_t>(children.Count()), 1, INT32_MAX);
  }
  template <typename T>
  void Pass(std::vector<T>& elements) {
    auto count = static_cast<int32_t>(elements.size());
    Pass(count);
    for (int32_t i = 0; i < count; ++i) Pass(Loading() ? elements.emplace_back() : elements[i]);
  }
};

// Writes nodes as routines are stored.
class TnxSqlPSMWriter final : public RoutineStream {
 public:
  // `current_database` is the database that USE has chosen.
  explicit TnxSqlPSMWriter(std::string_view current_database = {}) {
    current_database_ = current_database;
  }

  [[nodiscard]] bool Loading() const override { return false; }
  void WriteNode(TnxSqlNode& node);
  [[nodiscard]] Bytes Code() const { return code_; }

 private:
  void PassBytes(void* bytes, size_t size) override { Append(bytes, size); }
  void PassText(std::string& text) override;
  void PassText(std::u16string& text) override;
  void PassNode(ChildPlace& child, bool (*fits)(TnxSqlNode*)) override;
  void Append(const void* bytes, size_t size);

  std::vector<std::byte> code_;
};

// Reads what a TnxSqlPSMWriter wrote, in this version or an older one. The code may be damaged:
// lengths are checked before memory is taken, and nodes nest no deeper than a statement's. Throws
// EnxInternalSQLException.
class TnxSqlPSMReader final : public RoutineStream {
 public:
  explicit TnxSqlPSMReader(Bytes code) : code_(code) {}

  [[nodiscard]] bool Loading() const override { return true; }
  std::unique_ptr<TnxSqlNode> ReadNode();

 private:
  void PassBytes(void* bytes, size_t size) override;
  void PassText(std::string& text) override;
  void PassText(std::u16string& text) override;
  void PassNode(ChildPlace& child, bool (*fits)(TnxSqlNode*)) override;
  Bytes Take(uint64_t size);

  Bytes code_;  // the code that hasn't been read yet
  int depth_ = 0;
};

}  // namespace nx
