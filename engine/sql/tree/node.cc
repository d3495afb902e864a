#include "engine/sql/tree/node.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/sql/tree/node_classes.h"

namespace nx {

ChildPlace::ChildPlace(TnxSqlNode* owner) : owner_(owner) {}
ChildPlace::ChildPlace(ChildPlace&& other) noexcept = default;
ChildPlace& ChildPlace::operator=(ChildPlace&& other) noexcept {
  Put(std::move(other.node_));
  return *this;
}
ChildPlace::~ChildPlace() = default;

ChildPlace& ChildPlace::operator=(const ChildPlace& other) {
  if (this == &other) return *this;
  Put(other.node_ ? other.node_->Clone() : nullptr);
  return *this;
}

void ChildPlace::Put(std::unique_ptr<TnxSqlNode> node) {
  node_ = std::move(node);
  if (node_) node_->parent_ = owner_;
}

std::unique_ptr<TnxSqlNode> ChildPlace::TakeNode() {
  if (node_) node_->parent_ = nullptr;
  return std::move(node_);
}

bool operator==(const ChildPlace& a, const ChildPlace& b) {
  return a.node_ && b.node_ ? a.node_->Equals(*b.node_) : a.node_ == b.node_;
}

ChildList& ChildList::operator=(const ChildList& other) {
  if (this == &other) return *this;
  Clear();
  if (other.Count() > 1) places_.reserve(other.Count());
  for (const ChildPlace& child : other.Places()) AddPlace(Count()) = child;
  return *this;
}

void ChildList::Clear() {
  only_.Put(nullptr);
  places_.clear();
}

ChildPlace& ChildList::AddPlace(size_t i) {
  if (Empty()) return only_;
  if (places_.empty()) places_.push_back(std::move(only_));
  return *places_.emplace(places_.begin() + static_cast<ptrdiff_t>(i), only_.Owner());
}

void ChildList::RemovePlace(size_t i) {
  if (!places_.empty()) places_.erase(places_.begin() + static_cast<ptrdiff_t>(i));
}

void ChildList::RemoveMarked(const std::vector<bool>& marked) {
  if (places_.empty()) return only_.Put(nullptr);
  std::erase_if(places_, [&](const ChildPlace& place) { return marked[&place - places_.data()]; });
}

const SqlNodeClass& TnxSqlNode::FindClass() const {
  class_ = &SqlNodeClass::Of(const_cast<TnxSqlNode&>(*this));
  return *class_;
}

void TnxSqlNode::Stream(RoutineStream& stream) {
  for (const SqlNodeClass::Member& member : Class().members)
    if (member.use.stream != nullptr) member.use.stream(stream, member.In(*this));
}

bool TnxSqlNode::Equals(const TnxSqlNode& other) const {
  const SqlNodeClass& its_class = Class();
  return &its_class == &other.Class() &&
         std::ranges::all_of(its_class.members, [&](const SqlNodeClass::Member& member) {
           return member.use.equal == nullptr ||
                  member.use.equal(member.In(*this), member.In(other));
         });
}

bool TnxSqlNode::AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries) {
  if (question(*this)) return true;
  for (const SqlNodeClass::ChildMember& member : Class().child_members) {
    for (const ChildPlace& place : member.PlacesIn(*this))
      if (place && place.Get()->AnyNode(question, enter_queries)) return true;
  }
  return false;
}

std::unique_ptr<TnxSqlNode> TnxSqlNode::Clone() const {
  const SqlNodeClass& its_class = Class();
  // Names of classes that aren't registered are refused there.
  std::unique_ptr<TnxSqlNode> copy =
      its_class.make != nullptr ? its_class.make() : CreateSqlNodeByClassName(ClassName());
  copy->class_ = &its_class;
  for (const SqlNodeClass::Member& member : its_class.members)
    member.use.copy(member.In(*copy), member.In(*this));
  copy->position = position;
  return copy;
}

std::string TnxSqlNode::GetSqlText() const {
  SqlText sql;
  Print(sql);
  return sql.Take();
}

bool TnxSqlNode::IsAncestorOf(const TnxSqlNode& node) const {
  const TnxSqlNode* above = node.parent_;
  while (above != nullptr && above != this) above = above->parent_;
  return above != nullptr;
}

TnxSqlDatabaseProxy* TnxSqlNode::HomeOfView() const {
  return parent_ != nullptr ? parent_->HomeOfView() : nullptr;
}

TnxSqlFieldProxy* TnxSqlNode::ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) {
  if (parent_ != nullptr) return parent_->ResolveColumn(context, question);
  if (!question.raise) return nullptr;
  const std::string where = question.position.Text();
  throw EnxInternalSQLException(question.table.empty()
                                    ? fmt::format("Unknown column {}{}", question.column, where)
                                    : fmt::format("No node could resolve the column {}.{} {}",
                                                  question.table, question.column, where));
}

void TnxSqlNode::RaiseTypeMismatch(std::string_view detail) const {
  RaiseStatementError(fmt::format("Type mismatch{} [{}]", detail, GetSqlText()));
}

bool TnxSqlNode::Simplify(TnxSqlContext& context) {
  bool changed = false;
  AnyChild([&](TnxSqlNode& child) {
    changed |= child.Simplify(context);
    return false;
  });
  return changed;
}

void TnxSqlNode::ClearBinding() {
  AnyChild([](TnxSqlNode& child) {
    child.ClearBinding();
    return false;
  });
}

bool TnxSqlNode::AnyChild(FunctionRef<bool(TnxSqlNode&)> question) {
  for (const SqlNodeClass::ChildMember& member : Class().child_members) {
    for (const ChildPlace& place : member.PlacesIn(*this))
      if (place.AnyChild(question)) return true;
  }
  return false;
}

}  // namespace nx
