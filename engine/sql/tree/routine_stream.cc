#include "engine/sql/tree/routine_stream.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/sql/tree/node.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {
namespace {

constexpr uint8_t kNodeMarker = 0xFF;
// A parsed statement nests up to 350 deep.
constexpr int kDeepest = 500;

}  // namespace

void RoutineStream::RaiseDamaged() { throw EnxInternalSQLException("Stored routine is damaged"); }

void RoutineStream::Pass(bool& flag) {
  uint8_t byte = flag ? 1 : 0;
  Pass(byte);
  flag = byte != 0;
}

void RoutineStream::Pass(TnxFieldType& type) {
  auto number = static_cast<int32_t>(type);
  Pass(number);
  CheckRange(number, 0, kFieldTypeCount - 1);
  type = static_cast<TnxFieldType>(number);
}

void RoutineStream::Pass(DatabaseName& name) {
  if (Loading() || !name.Empty()) return Pass(static_cast<WrittenText&>(name));
  PassText(current_database_);
}

void RoutineStream::Pass(WrittenText& text) {
  std::string content = text.Text();
  PassText(content);
  text.Set(content);
}

void RoutineStream::Wide(WrittenText& text) {
  std::u16string content = ToUtf16(text.Text());
  PassText(content);
  text.Set(ToUtf8(content));
}

void RoutineStream::CheckRange(int32_t number, int32_t first, int32_t last) {
  if (number < first || number > last) RaiseDamaged();
}

void TnxSqlPSMWriter::WriteNode(TnxSqlNode& node) {
  const std::string_view name = node.ClassName();
  const int32_t version = node.GetStreamVersion();
  const auto length = static_cast<uint8_t>(name.size());
  Append(&kNodeMarker, sizeof(kNodeMarker));
  Append(&version, sizeof(version));
  Append(&length, sizeof(length));
  Append(name.data(), name.size());

  const int32_t outer_version = std::exchange(version_, version);
  node.Stream(*this);
  version_ = outer_version;
}

void TnxSqlPSMWriter::Append(const void* bytes, size_t size) {
  const auto* first = static_cast<const std::byte*>(bytes);
  code_.insert(code_.end(), first, first + size);
}

void TnxSqlPSMWriter::PassText(std::string& text) {
  const AnsiText ansi = ToAnsi(text);
  if (FromAnsi(ansi) != text)
    throw EnxInternalSQLException("A stored routine can't hold all letters of \"" + text + "\"");
  const auto size = static_cast<int32_t>(ansi.Size());
  Append(&size, sizeof(size));
  Append(ansi.Content().data(), ansi.Size());
}

void TnxSqlPSMWriter::PassText(std::u16string& text) {
  const auto size = static_cast<int32_t>(text.size());
  Append(&size, sizeof(size));
  Append(text.data(), text.size() * sizeof(char16_t));
}

void TnxSqlPSMWriter::PassNode(ChildPlace& child, bool (* /*fits*/)(TnxSqlNode*)) {
  assert(child);  // only complete nodes are stored
  WriteNode(*child.Get());
}

std::unique_ptr<TnxSqlNode> TnxSqlPSMReader::ReadNode() {
  if (++depth_ > kDeepest) RaiseDamaged();
  // In the oldest routines, a node has no version and begins with the length of its class name.
  uint8_t length = 0;
  int32_t version = 1;
  (*this)(length);
  if (length == kNodeMarker) (*this)(version, length);
  if (length == 0) (*this)(length);
  const Bytes name = Take(length);
  std::unique_ptr<TnxSqlNode> node = CreateSqlNodeByClassName(
      std::string_view(reinterpret_cast<const char*>(name.data()), name.size()));

  const int32_t outer_version = std::exchange(version_, version);
  node->Stream(*this);
  version_ = outer_version;
  --depth_;
  return node;
}

void TnxSqlPSMReader::PassBytes(void* bytes, size_t size) {
  std::memcpy(bytes, Take(size).data(), size);
}

void TnxSqlPSMReader::PassText(std::string& text) {
  int32_t size = 0;
  (*this)(size);
  text = FromAnsi(AnsiText(Take(static_cast<uint32_t>(size))));
}

void TnxSqlPSMReader::PassText(std::u16string& text) {
  int32_t size = 0;
  (*this)(size);
  const Bytes units = Take(uint64_t{static_cast<uint32_t>(size)} * sizeof(char16_t));
  text.resize(units.size() / sizeof(char16_t));
  std::copy(units.begin(), units.end(), reinterpret_cast<std::byte*>(text.data()));
}

void TnxSqlPSMReader::PassNode(ChildPlace& child, bool (*fits)(TnxSqlNode*)) {
  std::unique_ptr<TnxSqlNode> node = ReadNode();
  if (!fits(node.get())) RaiseDamaged();
  child.Put(std::move(node));
}

Bytes TnxSqlPSMReader::Take(uint64_t size) {
  if (size > code_.size()) RaiseDamaged();
  const Bytes taken = code_.first(size);
  code_ = code_.subspan(size);
  return taken;
}

}  // namespace nx
