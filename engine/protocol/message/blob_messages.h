#pragma once

// BLOBs, and the named streams of a table's file. The older generation of the BLOB messages knows
// no fields.

#include "engine/interface/engine_types.h"
#include "engine/protocol/message/common_messages.h"

namespace nx::message {

struct BlobCreate {
  static constexpr Form kForms[] = {{0x891, "CursorBlobCreate2", kCursor, kTagged},
                                    {0x391, "CursorBlobCreate", kCursor, kPacked}};
  int32_t field = -1;
  int64_t blob = 0;

  void Request(Fields& f) {
    f.Target();
    if (f.Tagged()) f.Number("FieldNo", field);
  }
  void Reply(Fields& f) { f.Number("BlobNr", blob); }
};

struct BlobCreateFile {
  static constexpr Form kForms[] = {{0x892, "CursorBlobCreateFile2", kCursor, kTagged},
                                    {0x392, "CursorBlobCreateFile", kCursor, kPacked}};
  int32_t field = -1;
  std::string_view file_name{};
  int64_t blob = 0;

  void Request(Fields& f) {
    f.Target();
    if (f.Tagged()) f.Number("FieldNo", field);
    f.Text("FileName", file_name);
  }
  void Reply(Fields& f) { f.Number("BlobNr", blob); }
};

// The fields with which every request about an existing BLOB begins.
struct ToBlob {
  int32_t field = -1;
  int64_t blob = 0;

  void Request(Fields& f) {
    f.Target();
    if (f.Tagged()) f.Number("FieldNo", field);
    f.Number("BlobNr", blob);
  }
};

struct BlobDelete : ToBlob {
  static constexpr Form kForms[] = {{0x893, "CursorBlobDelete2", kCursor, kTagged},
                                    {0x393, "CursorBlobDelete", kCursor, kPacked}};
};
struct BlobFree : ToBlob {
  static constexpr Form kForms[] = {{0x894, "CursorBlobFree2", kCursor, kTagged},
                                    {0x394, "CursorBlobFree", kCursor, kPacked}};
};

struct BlobRead : ToBlob {
  static constexpr Form kForms[] = {{0x895, "CursorBlobRead2", kCursor, kTagged},
                                    {0x395, "CursorBlobRead", kCursor, kPacked}};
  uint32_t offset = 0, length = 0;
  bool read_org = false;
  TnxMemoryStream content{};

  void Request(Fields& f) {
    ToBlob::Request(f);
    f.Number("Offset", offset);
    f.Number("Len", length);
    if (f.Tagged()) f.Flag("ReadOrg", read_org);
  }
  void Reply(Fields& f) {
    if (f.Failed()) return;
    f.Is(0x395) ? f.LengthAndBytes(content) : f.Rest(content);
    f.Note("BytesRead", content.Size());
  }
};

struct BlobWrite : ToBlob {
  static constexpr Form kForms[] = {{0x896, "CursorBlobWrite2", kCursor, kTagged},
                                    {0x396, "CursorBlobWrite", kCursor, kPacked}};
  uint32_t offset = 0;
  Bytes bytes{};

  void Request(Fields& f) {
    ToBlob::Request(f);
    f.Number("Offset", offset);
    f.Raw(bytes, f.Length("Len", bytes.size()));
  }
};

struct BlobTruncate : ToBlob {
  static constexpr Form kForms[] = {{0x897, "CursorBlobTruncate2", kCursor, kTagged},
                                    {0x397, "CursorBlobTruncate", kCursor, kPacked}};
  uint32_t length = 0;

  void Request(Fields& f) {
    ToBlob::Request(f);
    f.Number("BlobLength", length);
  }
};

struct BlobGetLength : ToBlob {
  static constexpr Form kForms[] = {{0x89A, "CursorBlobGetLength2", kCursor, kTagged},
                                    {0x39A, "CursorBlobGetLengthEx", kCursor, kPacked},
                                    {0x398, "CursorBlobGetLength", kCursor, kPacked}};
  bool read_org = false;
  uint32_t length = 0;

  void Request(Fields& f) {
    ToBlob::Request(f);
    if (!f.Is(0x398)) f.Flag("ReadOrg", read_org);
  }
  void Reply(Fields& f) { f.Number("Length", length); }
};

// Named streams

struct TableStreamGetList {
  static constexpr Form kForms[] = {{0x3A7, "CursorTableStreamGetList3", kCursor, kPacked, kTagged},
                                    {0x3A1, "CursorTableStreamGetList", kCursor, kPacked}};
  TnxStrings names{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) {
    if (f.Failed()) return;
    if (f.Tagged()) return f.Strings(names);
    std::string lines;
    for (const std::string& name : names) lines += name + "\r\n";
    f.RestAsText(lines, /*wide=*/false);
  }
};

struct TableStreamWrite {
  static constexpr Form kForms[] = {{0x3A2, "CursorTableStreamWrite", kCursor, kTagged}};
  std::string_view name{};
  Bytes content{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
    f.Raw(content, f.Length("", content.size()));
  }
};

struct TableStreamRead {
  static constexpr Form kForms[] = {{0x3A6, "CursorTableStreamRead3", kCursor, kTagged},
                                    {0x3A3, "CursorTableStreamRead", kCursor, kPacked}};
  std::string_view name{};
  TnxMemoryStream content{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
  }
  void Reply(Fields& f) { f.Rest(content); }
};

struct TableStreamDelete {
  static constexpr Form kForms[] = {{0x3A5, "CursorTableStreamDelete3", kCursor, kTagged},
                                    {0x3A4, "CursorTableStreamDelete", kCursor, kPacked}};
  std::string_view name{};

  void Request(Fields& f) {
    f.Target();
    f.Text("Name", name);
  }
};

}  // namespace nx::message
