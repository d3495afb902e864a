// How the description of an open table changes: a copy is changed and takes its place, so a
// rollback only has to put the old one back.

#include "engine/server/table/table_in_use.h"
#include "engine/server/table/table_use.h"
#include "engine/storage/cache/block_scope.h"

namespace nx {
namespace {

// The indices point into the description. So whoever holds the indices keeps the description alive.
std::shared_ptr<TnxSimpleIndicesEngine> Share(std::unique_ptr<TnxSimpleIndicesEngine> indices,
                                              std::shared_ptr<TnxServerDataDict> dictionary) {
  // The result points to the indices but owns both objects. Members are destroyed in reverse
  // order, so the indices go before the description they point into. Without indices the result is
  // null.
  struct Both {
    std::shared_ptr<TnxServerDataDict> dictionary;
    std::unique_ptr<TnxSimpleIndicesEngine> indices;
  };
  const auto both = std::make_shared<Both>(Both{std::move(dictionary), std::move(indices)});
  return {both, both->indices.get()};
}

}  // namespace

// While a transaction has the table reserved, it sees its own uncommitted description and others
// see the committed one.
std::shared_ptr<const TnxServerDataDict> TnxServerRootTable::DictionaryFor(
    const TnxAbstractTransContext* context) const {
  const std::lock_guard lock(mutex_);
  return users_.ReservedFor(context) ? dictionary_ : committed_dictionary_;
}

// Copies the description in force, so a second change in the same transaction builds on the first.
std::shared_ptr<TnxServerDataDict> TnxServerRootTable::CopyDescription() const {
  auto copy = std::make_shared<TnxServerDataDict>(ForServer());
  copy->Assign(*dictionary_);
  copy->HeaderSignature = dictionary_->HeaderSignature;
  return copy;
}

// The replaced objects are retired instead of being dropped here. Takes mutex_ itself, so callers
// come without it.
void TnxServerRootTable::UseDescription(std::shared_ptr<TnxServerDataDict> dictionary,
                                        TnxServerBaseTable& table,
                                        std::shared_ptr<TnxSimpleIndicesEngine> indices) {
  const std::lock_guard lock(mutex_);
  retired_.push_back(std::exchange(dictionary_, std::move(dictionary)));
  retired_.push_back(std::exchange(table.indices_, std::move(indices)));
  UseDescriptor(*dictionary_);
  ++generation_;
}

// Takes effect at once and for everybody, since the committed description changes as well. The
// indices stay the same objects, and the description they point into lives on among the retired
// ones.
void TnxServerRootTable::Rename(std::string_view name) {
  const auto renamed = CopyDescription();
  renamed->SetBaseName(name);
  renamed->MakeReadOnly();
  if (Scope() == TnxTableScope::tsTempGlobal) StoreName(name, /*fail_safe=*/false);
  UseDescription(renamed, *this, indices_);
  const std::lock_guard lock(mutex_);
  committed_dictionary_ = renamed;
  name_in_scope_ = name;
}

// Refuses to change the description while a snapshot has the table: it would read old blocks by the
// new description.
auto TnxServerRootTable::BeginDraft(const TableUse& use, TnxServerTransaction& transaction)
    -> Draft {
  transaction.CatchUp();  // the new indices know nothing of changes that wait for the old ones
  // Asks for cursors before links, since only a cursor can make a link.
  const auto reserve = [&] {
    if (!users_.TryReserve(use)) return false;
    // A transaction that has already changed the description may do so again. For another one a
    // snapshot is an obstacle, and the reservation is given back so that it doesn't shut out
    // others.
    if (describing_ == &transaction || !links_.HasSnapshots()) return true;
    users_.EndReservation();
    return false;
  };
  if (!reserve()) {
    // Asks the users to close and tries just once more. There is no waiting here.
    users_.RequestClose();
    if (!reserve()) throw TableInUse(ErrorCode::kExclusiveUseRefused, *this, use.session);
  }
  describing_ = &transaction;

  TnxServerBaseTable& table = use.Table();
  const auto dictionary = CopyDescription();
  // Built from the inside out: for a table C within B within this one, path is first "C" and then
  // "B:C". For this table itself the loop does not run.
  std::string path;
  for (const TnxServerBaseTable* step = &table; step != this; step = step->outer_)
    path = step->NameInScope() + (path.empty() ? "" : ":") + path;
  Draft draft{table, dictionary, dictionary->GetChild(path), nullptr};
  // Opened on the copy, so that they point into the new description. A table without indices
  // leaves the draft with null.
  if (const TnxMainIndicesDescriptor* const indices = draft.descriptor.IndicesDescriptor()) {
    const BlockScope scope;
    draft.indices = TnxSimpleIndicesEngine::OpenEngine(*indices, table.Files(),
                                                       &table.RecordEngine(), &transaction);
  }
  return draft;
}

// Writes within the transaction, so that a rollback takes back the stored description too.
void TnxServerRootTable::StoreDraft(Draft& draft, TnxServerTransaction& transaction) {
  const BlockScope scope;
  draft.dictionary->WriteToFile(*streams_, transaction, NameInScope());
  for (const auto& file : open_files_) file->Blocks().SetMaxID(draft.dictionary->CurrentID());
}

// Whatever may fail comes before the exchange at the end. If an exception leaves this method, the
// table still has its old description.
void TnxServerRootTable::AdoptDraft(Draft& draft, TnxServerTransaction& transaction) {
  TnxServerBaseTable* const table = &draft.table;
  {
    // The change retires two objects, and so does its rollback, which can't fail.
    const std::lock_guard lock(mutex_);
    // Counts from the capacity because free places may belong to the rollback of an earlier
    // change. With 4 places, 2 of them used, the other 2 are spoken for, and the new change needs
    // 8 in all.
    retired_.reserve(retired_.capacity() + 4);
  }
  // An unnamed table may be gone by then.
  transaction.OnRollback([self = std::shared_ptr<TnxServerRootTable>(shared_from_this(), this),
                          table, dictionary = dictionary_, indices = table->indices_] {
    if (!self->Ended()) self->UseDescription(dictionary, *table, indices);
  });
  UseDescription(draft.dictionary, *table, Share(std::move(draft.indices), draft.dictionary));
}

// Works on the draft until the index is complete. A duplicate key found while building throws
// before AdoptDraft, so the open table keeps its description, and the transaction answers for what
// was written.
void TnxServerRootTable::AddIndex(const TableUse& use, TnxServerTransaction& transaction,
                                  const TnxIndexDescriptor& index, bool new_default) {
  Draft draft = BeginDraft(use, transaction);
  TnxMainIndicesDescriptor& indices = draft.descriptor.EnsureIndicesDescriptor();
  TnxIndexDescriptor& added = indices.AddIndex(index.Name(), index.FileNumber(), index.idDups,
                                               index.idDesc, index.KeyDescriptor().GetClass());
  added.Assign(index);
  // Checked before anything is stored.
  added.CheckValid(/*for_build=*/true);
  if (new_default) indices.SetDefaultIndex(added.Number());
  StoreDraft(draft, transaction);
  if (draft.indices != nullptr) {
    // The other indices exist already, so only the new one is built. Without any, the engine for
    // the indices has to be created first.
    draft.indices->AddIndex(transaction, static_cast<uint32_t>(added.Number()));
  } else {
    draft.indices = TnxSimpleIndicesEngine::CreateEngine(
        indices, draft.table.Files(), &draft.table.RecordEngine(), transaction, true);
  }
  AdoptDraft(draft, transaction);
}

// Needs a table that has an index.
void TnxServerRootTable::DropIndex(const TableUse& use, TnxServerTransaction& transaction,
                                   int32_t number) {
  Draft draft = BeginDraft(use, transaction);
  if (draft.indices->IndexCount() > 1) {
    draft.descriptor.IndicesDescriptor()->RemoveIndex(number);
    draft.indices->RemoveIndex(transaction, static_cast<uint32_t>(number));
  } else {
    // The last index takes the whole set and its descriptor with it, and the draft goes on with
    // null. AddIndex takes its other branch after that.
    std::exchange(draft.indices, nullptr)->DeleteAll(transaction);
    draft.descriptor.RemoveIndicesDescriptor();
  }
  StoreDraft(draft, transaction);
  AdoptDraft(draft, transaction);
}

// No index changes its content, but BeginDraft has opened the indices anew, so they too point into
// the description with the new name.
void TnxServerRootTable::RenameField(const TableUse& use, TnxServerTransaction& transaction,
                                     int32_t field, std::string_view name) {
  Draft draft = BeginDraft(use, transaction);
  draft.descriptor.FieldsDescriptor().FieldDescriptor(field).ChangeName(name);
  StoreDraft(draft, transaction);
  AdoptDraft(draft, transaction);
}

}  // namespace nx
