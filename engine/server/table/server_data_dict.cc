#include "engine/server/table/server_data_dict.h"

#include <bit>

#include "engine/base/thread/thread_context.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/file/encryption_engine.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/table/stream_engine.h"
#include "engine/storage/table/sub_engine.h"
#include "engine/storage/table_check.h"

namespace nx {
namespace {

constexpr std::string_view kStream = "DICT";

uint32_t ReservedByFormat(const TnxDataDictionary& dictionary) {
  return GetAdditionalReservedSpace(std::bit_cast<uint32_t>(dictionary.HeaderSignature));
}

}  // namespace

void TnxServerDataDict::CheckValid(bool for_build) {
  TnxDataDictionary::CheckValid(for_build);
  ReservedByFormat(*this);  // refuses what isn't one
  CheckValidAll(*this);
}

uint32_t TnxServerDataDict::UsableBlockSize(TnxBlockSize size) const {
  return TnxDataDictionary::UsableBlockSize(size) -
         TnxBaseEncryptionEngine::ReservedSpacePerBlock(EncryptionEngine, for_server_) -
         ReservedByFormat(*this);
}

void TnxServerDataDict::ReadFromFile(const TnxSimpleStreamEngine& streams, const TnxBaseFile& file,
                                     std::string_view name) {
  TnxMemoryStream stream;
  if (streams.ReadNamedStream(nullptr, kStream, stream) != ErrorCode::kSuccess) {
    throw EnxBaseException(ErrorCode::kCannotOpenFile,
                           fmt::format("The data dictionary is missing ({})", file.FileName()));
  }
  stream.Seek(0, TnxStream::Origin::kStart);
  ReadFromStream(stream, name);
  HeaderSignature = std::bit_cast<std::array<char, 4>>(file.HeaderSignature());
  MakeReadOnly();
}

void TnxServerDataDict::WriteToFile(TnxSimpleStreamEngine& streams, TnxBaseTransaction& transaction,
                                    std::string_view name) {
  CheckValid(/*for_build=*/false);
  SetBaseName(name);
  TnxMemoryStream stream;
  WriteToStream(stream, nxEngineVersion);
  streams.WriteNamedStream(transaction, kStream, stream.Memory());
  MakeReadOnly();
}

}  // namespace nx
