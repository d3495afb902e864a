#include "engine/protocol/client/result_dictionary.h"

#include <cstring>
#include <utility>

namespace nx {

std::shared_ptr<TnxDataDictionary> ResultDictionary::ReadFrom(TnxMemoryStream& stream) {
  const auto start = static_cast<size_t>(stream.Position());
  const Bytes unread = std::as_const(stream).Memory().subspan(start);
  if (dictionary_ != nullptr && unread.size() >= stored_.size() &&
      std::memcmp(unread.data(), stored_.data(), stored_.size()) == 0) {
    stream.Seek(std::ssize(stored_), TnxStream::Origin::kCurrent);
    return dictionary_;
  }
  auto read = std::make_shared<TnxDataDictionary>();
  read->ReadFromStream(stream, {});
  read->MakeReadOnly();
  const Bytes stored = unread.first(static_cast<size_t>(stream.Position()) - start);
  stored_.assign(stored.begin(), stored.end());
  dictionary_ = std::move(read);
  return dictionary_;
}

}  // namespace nx
