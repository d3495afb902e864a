#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

constexpr std::string_view kMark = "VuzovIZ";  // begins and ends a dictionary

[[noreturn]] void RaiseHigherVersion() {
  throw EnxBaseException(ErrorCode::kIncompatibleStream, "Higher dictionary version required");
}

// What a file is for, as old dictionaries say it.
enum OldFileKind : uint8_t { kMainFile, kOtherFile, kBlobFile };

bool HasNewFieldTypes(const TnxFieldsDescriptor& fields) {
  using enum TnxFieldType;
  for (int32_t i = 0; i < fields.FieldCount(); ++i) {
    const TnxFieldType type = fields.FieldDescriptor(i).FieldType();
    if (type == nxtGuid || type == nxtBCD || type == nxtFmtBCD) return true;
  }
  return false;
}

}  // namespace

void TnxDataDictionary::WriteToStream(TnxStream& stream, int32_t client_version) const {
  TnxWriter writer(stream);
  WriteToWriter(writer, client_version);
  writer.FlushBuffer();
}

// Dictionary:
//   Ident    "VuzovIZ"
//   Int      version
//   raw 4    signature of the file format
//   Str      encryption engine
//   Bool     wide strings without a locale by code values   from 4 on
//   Ident "StreamDescriptor", Opt
//   Ident "FilesDescriptor", Opt, always there
//   table part
//   Ident "CurrentID", Int
//   Ident    "VuzovIZ"
// Versions 1 and 2 have another form between the encryption engine and the end.
void TnxDataDictionary::WriteToWriter(TnxWriter& writer, int32_t client_version) const {
  int32_t version = Version() < 3 && !FitsOldForm() ? 3 : Version();
  if (client_version < kPeerWithSortVersions) version = std::min(version, 3);
  if (client_version < kPeerWithItemIds) version = std::min(version, 2);
  writer.WriteIdent(kMark);
  writer.WriteInteger(version);
  writer.Write(std::as_bytes(std::span(HeaderSignature)));
  writer.WriteString(EncryptionEngine);
  if (version >= 4) writer.WriteBoolean(use_byte_order_);
  if (version >= 3) {
    writer.WriteIdent("StreamDescriptor");
    WriteOptional(writer, stream_.get(), client_version);
    writer.WriteIdent("FilesDescriptor");
    WriteOptional(writer, &files_, client_version);
    SaveToWriter(writer, client_version);
    writer.WriteIdent("CurrentID");
    writer.WriteInteger(CurrentID());
  } else {
    WriteOldForm(writer, version, client_version);
  }
  writer.WriteIdent(kMark);
}

void TnxDataDictionary::ReadFromStream(TnxStream& stream, std::string_view base_name) {
  std::string name(base_name);  // it may be the one that is cleared here
  InternalClear(/*only_clear=*/true);
  try {
    base_name_ = std::move(name);
    TnxReader reader(stream);
    ReadFromReader(reader);
    CheckValid(/*for_build=*/false);
  } catch (...) {
    InternalClear(/*only_clear=*/false);
    SetCustomStrings({});
    SetConstraintName({});
    throw;
  }
}

void TnxDataDictionary::ReadFromReader(TnxReader& reader) {
  CheckReadOnly();
  TnxBaseTableDescriptor::InternalClear(/*only_clear=*/true);
  files_.Clear();
  RemoveStreamDescriptor();
  SetCustomStrings({});
  SetConstraintName({});
  dictionary_->highest_read_id = 0;
  ReadKnownIdent(reader, kMark);
  dictionary_->version = ReadPartVersion(reader, 4);
  reader.Read(std::as_writable_bytes(std::span(HeaderSignature)));
  EncryptionEngine = reader.ReadString();
  use_byte_order_ = Version() >= 4 && reader.ReadBoolean();
  if (Version() >= 3) {
    ReadKnownIdent(reader, "StreamDescriptor");
    if (reader.ReadBoolean()) {
      ReadClassName(reader, "StreamDescriptor", {"TnxBaseStreamDescriptor"});
      AddStreamDescriptor().LoadFromReader(reader);
    }
    ReadKnownIdent(reader, "FilesDescriptor");
    if (!reader.ReadBoolean()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    ReadClassName(reader, "FilesDescriptor", {"TnxFilesDescriptor"});
    files_.LoadFromReader(reader);
    LoadFromReader(reader);
    ReadKnownIdent(reader, "CurrentID");
    const int32_t last_id = ReadItemID(reader);
    if (last_id < dictionary_->highest_read_id)
      throw EnxBaseException(ErrorCode::kIncompatibleStream);
    dictionary_->current_id = static_cast<uint32_t>(last_id);
  } else {
    ReadOldForm(reader);
  }
  ReadKnownIdent(reader, kMark);
}

// Whether versions 1 and 2 of the stream can store all that the dictionary has. A dictionary that
// was read from such a stream may have got more since.
bool TnxDataDictionary::FitsOldForm() const {
  const TnxBaseAutoIncDescriptor* counter = AutoIncDescriptor();
  const bool plain_counter =
      counter == nullptr ||
      (counter->ClassName() == TnxBaseAutoIncDescriptor::kClass.name && counter->FileNumber() == 0);
  return plain_counter && LocaleDescriptor() == nullptr && CustomStrings().empty() &&
         TablesDescriptor().TableCount() == 0 && FieldsDescriptor().Validations() == nullptr &&
         !HasNewFieldTypes(FieldsDescriptor());
}

// Between the encryption engine and the end:
//   Str x3   engines for named streams, the auto-increment counter, the indices
//   Ident "RecordDescriptor", Opt
//   Ident "BlobDescriptor", Opt
//   Ident "FileDescriptor", Int count, and for each file:
//     Str x2   class, extension
//     Int      kind: 0 the main file, 2 the one with the BLOBs, 1 any other
//     file part
//   Ident "FieldDescriptor", fields as in the fields part
//   Ident "IndexDescriptor", indices as in the base indices part, Int default index
//   Int      length of all fields
//   Int      place of the null flags   from 2 on
//   Ident "CustomDescriptor", descriptors as in the custom descriptors part
void TnxDataDictionary::WriteOldForm(TnxWriter& writer, int32_t version,
                                     int32_t client_version) const {
  const TnxBaseAutoIncDescriptor* auto_inc = AutoIncDescriptor();
  const TnxMainIndicesDescriptor* indices = IndicesDescriptor();
  const TnxBaseBlobDescriptor* blob = BlobDescriptor();
  const TnxFieldsDescriptor& fields = FieldsDescriptor();

  writer.WriteString(stream_ == nullptr ? kDefaultEngine : stream_->StreamEngine());
  writer.WriteString(auto_inc == nullptr ? kDefaultEngine : auto_inc->AutoIncEngine());
  writer.WriteString(indices == nullptr ? kDefaultEngine : indices->IndicesEngine);
  if (LocaleDescriptor() != nullptr || HasNewFieldTypes(fields)) RaiseHigherVersion();

  writer.WriteIdent("RecordDescriptor");
  WriteOptional(writer, RecordDescriptor(), client_version);
  writer.WriteIdent("BlobDescriptor");
  WriteOptional(writer, blob, client_version);

  writer.WriteIdent("FileDescriptor");
  writer.WriteInteger(files_.FileCount());
  for (int32_t i = 0; i < files_.FileCount(); ++i) {
    const TnxFileDescriptor& file = files_.FileDescriptor(i);
    const bool has_blobs = blob != nullptr && blob->FileNumber() == i;
    writer.WriteString(file.ClassName());
    writer.WriteString(file.Name());
    writer.WriteInteger(i == 0 ? kMainFile : has_blobs ? kBlobFile : kOtherFile);
    file.SaveToWriter(writer, client_version);
  }

  writer.WriteIdent("FieldDescriptor");
  fields.SaveFields(writer, client_version);

  writer.WriteIdent("IndexDescriptor");
  if (indices != nullptr) {
    indices->SaveIndices(writer, client_version);
    writer.WriteInteger(indices->DefaultIndex());
  } else {
    writer.WriteInteger(0);
    writer.WriteInteger(-1);
  }

  fields.SaveLengths(writer, version >= 2);
  writer.WriteIdent("CustomDescriptor");
  CustomDescsDescriptor().customs_.Save(writer, client_version);
}

void TnxDataDictionary::ReadOldForm(TnxReader& reader) {
  AddStreamDescriptor().SetStreamEngine(reader.ReadString());
  AddAutoIncDescriptor().SetAutoIncEngine(reader.ReadString());
  const std::string indices_engine = reader.ReadString();

  ReadKnownIdent(reader, "RecordDescriptor");
  if (reader.ReadBoolean()) {
    LoadRecordDescriptor(reader);
  } else {
    AddRecordDescriptor();
  }
  ReadKnownIdent(reader, "BlobDescriptor");
  if (reader.ReadBoolean()) {
    LoadBlobDescriptor(reader);
  } else {
    AddBlobDescriptor();
  }

  ReadKnownIdent(reader, "FileDescriptor");
  int32_t blob_file = BlobDescriptor()->FileNumber();
  files_.LoadFiles(reader, [&](int32_t number) {
    const auto kind = static_cast<uint8_t>(reader.ReadInteger());  // the rest has no meaning
    if (kind == kMainFile && number != 0) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    if (kind != kBlobFile) return;
    if (blob_file != 0 && blob_file != number)
      throw EnxBaseException(ErrorCode::kInvalidDescriptor, "A BLOB file has already been defined");
    blob_file = number;
  });
  BlobDescriptor()->SetFileNumber(blob_file);

  ReadKnownIdent(reader, "FieldDescriptor");
  FieldsDescriptor().LoadFields(reader);

  ReadKnownIdent(reader, "IndexDescriptor");
  TnxMainIndicesDescriptor& indices = AddIndicesDescriptor();
  indices.LoadIndices(reader);
  indices.IndicesEngine = indices_engine;
  indices.SetDefaultIndex(reader.ReadInteger());
  if (indices.IndexCount() == 0) RemoveIndicesDescriptor();

  FieldsDescriptor().LoadLengths(reader, Version() >= 2);
  ReadKnownIdent(reader, "CustomDescriptor");
  CustomDescsDescriptor().LoadCustoms(reader);
}

}  // namespace nx
