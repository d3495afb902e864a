#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/server_testing.h"

namespace nx {

// The fields of the table of notes: two required integers, a counter, a revision and a memo. Its
// indices are "ById", which is unique and the default, and "ByValue".
enum NoteField { kId, kValue, kSerial, kRevision, kNote };
std::shared_ptr<TnxDataDictionary> DescribeNotes(bool with_indices = true);
void BuildNotes(TnxAbstractDatabase& database, std::string_view table);

// A client's cursor together with its record buffer. Ends the cursor when it is destroyed.
class Client {
 public:
  using Numbers = std::vector<int32_t>;

  Client(TnxAbstractDatabase& database, std::string_view table)
      : Client(OpenCursor(database, table)) {}
  explicit Client(std::shared_ptr<TnxAbstractCursor> cursor);

  TnxAbstractCursor* operator->() const { return cursor_.get(); }
  TnxAbstractCursor& operator*() const { return *cursor_; }
  [[nodiscard]] TnxServerTableCursor& Inside() const {
    return dynamic_cast<TnxServerTableCursor&>(*cursor_);
  }

  // A field of the record buffer; -1 for null.
  [[nodiscard]] int32_t Get(int32_t field = kId) const;
  [[nodiscard]] FieldSlot Slot(int32_t field) const;
  [[nodiscard]] int64_t Blob() const;
  [[nodiscard]] std::u16string Note() const;
  Client& Set(int32_t field, int32_t value);
  Client& SetNote(std::u16string_view text);
  // Begins a new record.
  Client& New(int32_t id, int32_t value = 0);

  ErrorCode Insert(TnxLockType lock = {}) { return cursor_->RecordInsert(lock, record); }
  ErrorCode Modify(bool release_lock = true) { return cursor_->RecordModify(record, release_lock); }
  ErrorCode Read(TnxLockType lock = {}) { return cursor_->RecordGet(lock, record); }
  ErrorCode Next(TnxLockType lock = {}) { return cursor_->RecordGetNext(lock, record); }
  ErrorCode Prior(TnxLockType lock = {}) { return cursor_->RecordGetPrior(lock, record); }
  // A key of the current index, which is on either the id or the value.
  [[nodiscard]] KeyValue Key(int32_t key, size_t slot = 0);
  ErrorCode Find(int32_t key) { return cursor_->RecordGetForKey(Key(key), record, true, true); }
  ErrorCode Range(int32_t from, int32_t below);
  // Activates a filter that takes the records with this value.
  TnxFilterID OnlyValue(int32_t value);

  // Inserts records with these ids. The value of each is its id modulo 3. Throws when an insert
  // fails.
  void Fill(const Numbers& ids);
  // One field of all records that the cursor sees.
  Numbers All(int32_t field = kId, bool forward = true);

  std::vector<std::byte> record;

 private:
  Owned<TnxAbstractCursor> cursor_;
  std::vector<std::byte> keys_[2];
};

// The table "Notes" with the ids 1 to 6, stored in another order, and a cursor on it.
class CursorTest : public ServerTest {
 protected:
  CursorTest() : notes((BuildNotes(*database, "Notes"), *database), "Notes") {
    notes.Fill({4, 1, 6, 3, 2, 5});
  }

  Client notes;
};

// Makes the engine that the clients of a server engine use: the server engine itself, or a remote
// engine in front of it.
struct ClientsEngine {
  std::string_view name;
  std::shared_ptr<TnxBaseServerEngine> (*make)(TnxServerEngine& engine);
  friend void PrintTo(const ClientsEngine& engine, std::ostream* to) { *to << engine.name; }
};

// The table of CursorTest, but used through the interface alone. So the same tests run with a
// remote engine.
class CursorOfAnyEngine : public testing::TestWithParam<ClientsEngine>, public TestServer {
 protected:
  // On "/db/", in a new session.
  std::shared_ptr<TnxAbstractDatabase> Connect();
  // The note of the record 1, read by another session.
  std::u16string NoteSeenByOthers();

  const std::shared_ptr<TnxBaseServerEngine> clients_engine = GetParam().make(engine);
  std::shared_ptr<TnxAbstractDatabase> database = Connect();
  Client notes{(BuildNotes(*database, "Notes"), *database), "Notes"};

  CursorOfAnyEngine() { notes.Fill({4, 1, 6, 3, 2, 5}); }
};

}  // namespace nx
