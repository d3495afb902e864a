#include "engine/server/table/server_base_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/interface/names.h"
#include "engine/server/table/table_use.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"

namespace nx {
namespace {

[[noreturn]] void RaiseMissing(std::string_view reason) {
  throw EnxServerException(ErrorCode::kTableDoesNotExist,
                           fmt::format("{} {}", kStandardMessageMark, reason));
}

uint32_t Revision(const FieldSlot& slot, const std::byte* record) {
  return slot.IsNull(record) ? 0 : Load<uint32_t>(record + slot.offset);
}

void SetRevision(const FieldSlot& slot, std::byte* record, uint32_t revision) {
  Store<uint32_t>(record + slot.offset, revision);
  slot.SetNull(record, false);
}

}  // namespace

TnxServerBaseTable::TnxServerBaseTable(TnxServerBaseTable& parent,
                                       const TnxNestedTableDescriptor& descriptor)
    : TnxExtendableServerObject(ObjectKind::kTable, &parent),
      root_(parent.root_),
      outer_(&parent),
      name_in_scope_(descriptor.Name()),
      locks_(root_.Links()) {
  LeaveUnlisted();
  for (TnxBlockAccess& file : root_.block_access_)
    block_access_.emplace_back(file, descriptor.ID());
}

TnxServerBaseTable::TnxServerBaseTable(TnxServerRootTable& root, const TableLinks& links,
                                       TnxExtendableServerObject* folder, std::string name)
    : TnxExtendableServerObject(ObjectKind::kTable, folder),
      root_(root),
      name_in_scope_(std::move(name)),
      locks_(links) {
  LeaveUnlisted();
}

TnxServerBaseTable::~TnxServerBaseTable() = default;

void TnxServerBaseTable::OpenEngines(const TnxBaseTableDescriptor& descriptor,
                                     TnxBaseTransaction* creating) {
  descriptor_ = &descriptor;
  const TnxFieldsDescriptor& fields = descriptor.FieldsDescriptor();
  blob_fields_ = fields.HasBlobFields();
  auto_inc_field_ = fields.HasAutoIncField().value_or(-1);
  rec_rev_field_ = fields.HasRecRevField().value_or(-1);

  for (TnxBlockAccess& file : block_access_) files_.push_back(&file);
  blobs_ = MakeEngine<TnxBaseBlobEngine>(descriptor.BlobDescriptor(), creating, Files());
  if (blobs_ != nullptr && !blob_fields_.empty() && root_.Scope() != TnxTableScope::tsTempUnnamed) {
    former_blobs_ = std::make_shared<FormerBlobs>(*blobs_);
    blobs_->SetWatcher(*former_blobs_);
  }
  records_ = MakeEngine<TnxBaseRecordEngine>(descriptor.RecordDescriptor(), creating, Files());
  auto_inc_ = MakeEngine<TnxSimpleAutoIncEngine>(descriptor.AutoIncDescriptor(), creating, Files());
  indices_ = MakeEngine<TnxSimpleIndicesEngine>(descriptor.IndicesDescriptor(), creating, Files(),
                                                records_.get());
  fulltext_ = TnxFulltextTableEngine::CreateFor(descriptor, Files(), creating);

  const TnxTablesDescriptor& tables = descriptor.TablesDescriptor();
  for (int32_t i = 0; i < tables.TableCount(); ++i) {
    inner_.push_back(Make<TnxServerBaseTable>(*this, tables.TableDescriptor(i)));
    inner_.back()->OpenEngines(tables.TableDescriptor(i), creating);
  }
}

void TnxServerBaseTable::CloseEngines() {
  for (const auto& table : std::exchange(inner_, {})) {
    table->End();
    table->CloseEngines();
  }
  fulltext_.reset();
  indices_.reset();
  auto_inc_.reset();
  records_.reset();
  blobs_.reset();
}

void TnxServerBaseTable::UseDescriptor(const TnxBaseTableDescriptor& descriptor) {
  descriptor_ = &descriptor;
  for (int32_t i = 0; const auto& table : inner_)
    table->UseDescriptor(descriptor.TablesDescriptor().TableDescriptor(i++));
}

std::string TnxServerBaseTable::NameInScope() const {
  const std::lock_guard lock(mutex_);
  return name_in_scope_;
}

std::string TnxServerBaseTable::FullName() const {
  return outer_ == nullptr ? NameInScope() : outer_->FullName() + ':' + NameInScope();
}

TnxServerBaseTable& TnxServerBaseTable::GetChild(std::string_view path) {
  TnxServerBaseTable* table = this;
  while (!path.empty()) {
    std::string_view step;
    std::tie(step, path) = SplitAtFirst(path, ':');
    if (step == ".") continue;
    if (step == "..") {
      if (table->outer_ == nullptr)
        RaiseMissing(fmt::format("No parent for table \"{}\"", table->FullName()));
      table = table->outer_;
      continue;
    }
    const auto child = std::ranges::find_if(table->inner_, [&](const auto& inner) {
      return EqualIgnoringAsciiCase(inner->name_in_scope_, step);
    });
    if (child == table->inner_.end())
      RaiseMissing(
          fmt::format("No child table called \"{}\" in table \"{}\"", step, table->FullName()));
    table = child->get();
  }
  return *table;
}

void TnxServerBaseTable::sbtInitRecRev(std::byte* record) const {
  if (rec_rev_field_ < 0) return;
  const FieldSlot slot = descriptor_->FieldsDescriptor().SlotAt(rec_rev_field_);
  SetRevision(slot, record, Revision(slot, record));
}

ErrorCode TnxServerBaseTable::sbtCheckRecRev(const std::byte* old_record,
                                             std::byte* new_record) const {
  if (rec_rev_field_ < 0) return ErrorCode::kSuccess;
  const FieldSlot slot = descriptor_->FieldsDescriptor().SlotAt(rec_rev_field_);
  const uint32_t revision = Revision(slot, new_record);
  if (revision != Revision(slot, old_record)) return ErrorCode::kRecordChangedByOther;
  SetRevision(slot, new_record, revision + 1);
  return ErrorCode::kSuccess;
}

std::optional<uint32_t> TnxServerBaseTable::CountedRecords(
    const TnxBaseTransaction* transaction) const {
  const BlockScope scope;
  const uint32_t count = records_->GetRecordCount(transaction);
  for (uint32_t i = 0; indices_ != nullptr && i < indices_->IndexCount(); ++i) {
    const TnxStaticKeyBstarTreeIndexEngine& index = indices_->Index(i);
    if (index.KeyEngine().HasAllRecords() && index.GetKeyCount(transaction) != count)
      return std::nullopt;
  }
  return count;
}

TnxLSN TnxServerBaseTable::sbtCurrentLSN(const TnxBaseTransaction* transaction) const {
  const BlockScope scope;
  return block_access_.front().CurrentLSN(transaction);
}

TnxServerTableStats TnxServerBaseTable::Stats(const TnxBaseTransaction* transaction) const {
  uint32_t cursors = 0;
  std::set<const void*> databases;
  std::set<const void*> sessions;
  for (const TableUsers::User& user : root_.Users().All()) {
    if (user.table != this) continue;
    ++cursors;
    databases.insert(user.database);
    sessions.insert(user.session);
  }
  const BlockScope scope;
  TnxBaseFile& file = root_.MainFile();
  return {.stsUsedBlocks = file.Blocks().UsedBlocks(transaction),
          .stsAvailableBlocks = root_.block_access_.front().AvailableBlocks(transaction),
          .stsHeaderSignature = file.HeaderSignature(),
          .stsMainFileName = file.FileName(),
          .stsMainFileSize = static_cast<int64_t>(file.FileSize()),
          .stsFileVersion = static_cast<uint32_t>(file.Version()),
          .stsOpenCursors = cursors,
          .stsOpenByDatabases = static_cast<uint32_t>(databases.size()),
          .stsOpenBySessions = static_cast<uint32_t>(sessions.size()),
          .stsNamedStreamCount =
              static_cast<uint32_t>(root_.StreamEngine().GetNamedStreamCount(transaction))};
}

void TnxServerBaseTable::ForgetChanges(const TnxBaseTransaction& transaction) {
  if (blobs_ != nullptr) blobs_->Rollback(transaction);
  records_->Rollback(transaction);
  if (fulltext_ != nullptr) fulltext_->Rollback(transaction);
  for (const auto& table : inner_) table->ForgetChanges(transaction);
}

void TnxServerBaseTable::SettleBlobs() {
  if (former_blobs_ != nullptr) former_blobs_->Settle();
  for (const auto& table : inner_) table->SettleBlobs();
}

bool TnxServerBaseTable::HasLinkedBlobs() const {
  return former_blobs_.use_count() > 1 ||
         std::ranges::any_of(inner_, [](const auto& table) { return table->HasLinkedBlobs(); });
}

void TnxServerBaseTable::EndLocksOf(const TnxServerTransaction& transaction) {
  locks_.EndTransaction(transaction);
  for (const auto& table : inner_) table->EndLocksOf(transaction);
}

TnxExtendableServerObject* TnxServerBaseTable::ObjectAt(const Inside& inside,
                                                        std::string_view step) {
  return EqualIgnoringAsciiCase(step, "<Root>") ? &root_
                                                : TnxExtendableServerObject::ObjectAt(inside, step);
}

void TnxServerBaseTable::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxExtendableServerObject::FillExceptionData(data);
  data.AddString("FullName", FullName());
  if (outer_ != nullptr) data.AddObject("Root", root_);
  const std::vector<TableUsers::User> users = root_.Users().All();
  data.AddString("OpenCursors", HowMany(static_cast<size_t>(std::ranges::count(
                                    users, this, [](const auto& user) { return user.table; }))));
}

}  // namespace nx
