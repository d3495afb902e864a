#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/stream/stream.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/interface/abstract_cursor.h"

// What the steps of a statement write into their streams, in numbers of 4 bytes. A text is its
// length and its bytes in the ANSI code page.
//
//   Exec, with rows:     cursor ID, dictionary | live (1 byte), index (from version 20000 on), tail
//   Exec, without rows:  0 | rows affected, tail
//   tail:                records read, count of log lines, each as a text
//   a failure:           its message as a text, also that of Prepare
//
// After success the stream stands at the mark.

namespace nx {

// What a run of a statement gives.
struct StatementAnswer {
  std::shared_ptr<TnxAbstractCursor> rows;  // the caller's to close; null where there are none
  bool live = false;                        // the rows are a view of the table itself
  int32_t rows_affected = 0;                // 0 where there are rows
  int32_t records_read = 0;
  std::vector<std::string> log;  // of a text that begins with #L+
};

// The first version whose reply tells in the order of which index the rows are.
inline constexpr int32_t kFirstWithIndexOfRows = 20000;

// The dictionary of a statement's last result, and its bytes. Nearly always the next result of a
// prepared SELECT has the same one. To write or read that anew takes longer than the query itself,
// so both ends keep it.
//
// Used inside the session.
class ResultDictionary {
 public:
  // What a client of this version gets. Valid until the next call.
  Bytes Write(std::shared_ptr<const TnxDataDictionary> dictionary, int32_t version);
  std::shared_ptr<const TnxDataDictionary> Read(TnxMemoryStream& reply);

 private:
  std::shared_ptr<const TnxDataDictionary> dictionary_;  // null before the first result
  int32_t version_ = 0;
  TnxMemoryStream bytes_;
};

// What the reply tells of rows that the engine still holds.
struct ReplyRows {
  TnxBaseID cursor = 0;  // 0 where there are none
  Bytes dictionary{};
  int32_t index = -1;
  int32_t version = 0;  // of the client
};
void WriteReply(const StatementAnswer& answer, const ReplyRows& rows, TnxStream& reply);
// Reads what stands behind the mark. Closes the rows if the reply is damaged.
StatementAnswer ReadAnswer(std::shared_ptr<TnxAbstractCursor> rows, TnxMemoryStream& reply);

// One text of a reply. That of a failure has only the message.
void WriteText(std::string_view text, TnxStream& reply);

}  // namespace nx
