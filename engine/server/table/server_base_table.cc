#include "engine/server/table/server_base_table.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/table_descriptor.h"

namespace nx {
namespace {

// Made or opened, where the description has it.
template <typename Engine, typename Descriptor, typename... Arguments>
std::unique_ptr<Engine> MakeEngine(const Descriptor* descriptor, TnxBaseTransaction* creating,
                                   Arguments... arguments) {
  if (descriptor == nullptr) return nullptr;
  return creating != nullptr ? Engine::CreateEngine(*descriptor, arguments..., *creating)
                             : Engine::OpenEngine(*descriptor, arguments...);
}

[[noreturn]] void RaiseMissing(std::string_view reason) {
  throw EnxServerException(ErrorCode::kTableDoesNotExist,
                           fmt::format("{} {}", kStandardMessageMark, reason));
}

}  // namespace

TnxServerBaseTable::TnxServerBaseTable(TnxServerBaseTable& parent,
                                       const TnxNestedTableDescriptor& descriptor,
                                       TnxBaseTransaction* creating)
    : name_(descriptor.Name()), parent_(&parent) {
  TnxServerBaseTable* root = &parent;
  while (root->parent_ != nullptr) root = root->parent_;
  for (TnxBlockAccess& file : root->block_access_)
    block_access_.emplace_back(file, descriptor.ID());
  OpenEngines(descriptor, creating);
}

TnxServerBaseTable::Engines::Engines(const TnxBaseTableDescriptor& descriptor,
                                     BlockAccessList files, TnxBaseTransaction* creating)
    : blobs(MakeEngine<TnxBaseBlobEngine>(descriptor.BlobDescriptor(), creating, files)),
      records(MakeEngine<TnxBaseRecordEngine>(descriptor.RecordDescriptor(), creating, files)),
      auto_inc(MakeEngine<TnxSimpleAutoIncEngine>(descriptor.AutoIncDescriptor(), creating, files)),
      indices(MakeEngine<TnxSimpleIndicesEngine>(descriptor.IndicesDescriptor(), creating, files,
                                                 records.get())) {}

void TnxServerBaseTable::OpenEngines(const TnxBaseTableDescriptor& descriptor,
                                     TnxBaseTransaction* creating) {
  descriptor_ = &descriptor;
  std::vector<TnxBlockAccess*> files;
  for (TnxBlockAccess& file : block_access_) files.push_back(&file);
  engines_.emplace(descriptor, files, creating);
  const TnxTablesDescriptor& tables = descriptor.TablesDescriptor();
  for (int32_t i = 0; i < tables.TableCount(); ++i) {
    children_.push_back(
        std::make_unique<TnxServerBaseTable>(*this, tables.TableDescriptor(i), creating));
  }
}

void TnxServerBaseTable::CloseEngines() {
  children_.clear();
  engines_.reset();
}

std::string TnxServerBaseTable::FullName() const {
  return parent_ == nullptr ? name_ : fmt::format("{}:{}", parent_->FullName(), name_);
}

TnxServerBaseTable& TnxServerBaseTable::GetChild(std::string_view path) {
  TnxServerBaseTable* table = this;
  while (!path.empty()) {
    const std::string_view step = path.substr(0, path.find(':'));
    path.remove_prefix(std::min(step.size() + 1, path.size()));
    if (step == ".") continue;
    if (step == "..") {
      if (table->parent_ == nullptr)
        RaiseMissing(fmt::format("No parent for table \"{}\"", table->FullName()));
      table = table->parent_;
      continue;
    }
    const auto child = std::ranges::find_if(
        table->children_, [&](const auto& c) { return EqualIgnoringAsciiCase(c->name_, step); });
    if (child == table->children_.end())
      RaiseMissing(
          fmt::format("No child table called \"{}\" in table \"{}\"", step, table->FullName()));
    table = child->get();
  }
  return *table;
}

void TnxServerBaseTable::ForgetChanges(const TnxBaseTransaction& transaction) {
  if (BlobEngine() != nullptr) BlobEngine()->Rollback(transaction);
  RecordEngine().Rollback(transaction);
  for (const auto& child : children_) child->ForgetChanges(transaction);
}

}  // namespace nx
