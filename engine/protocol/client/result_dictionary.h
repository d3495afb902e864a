#pragma once

#include <memory>
#include <vector>

#include "engine/base/stream/stream.h"
#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {

// The dictionary of the last result of a statement. The next result of a prepared SELECT nearly
// always comes with the same one, and reading it anew takes longer than the query itself.
//
// Used inside the session.
class ResultDictionary {
 public:
  // The dictionary that begins at the stream's position. Leaves the stream behind it.
  std::shared_ptr<TnxDataDictionary> ReadFrom(TnxMemoryStream& stream);

 private:
  std::vector<std::byte> stored_;                  // the bytes from which the dictionary was read
  std::shared_ptr<TnxDataDictionary> dictionary_;  // read-only; null before the first result
};

}  // namespace nx
