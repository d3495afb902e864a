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

constexpr NodeMember::Type NodeMember::kWideText = {
    [](RoutineStream& stream, void* text) { stream.Wide(*static_cast<WrittenText*>(text)); },
    kType<WrittenText>.copy, kType<WrittenText>.equal, kType<WrittenText>.any_child};

NodeMember Wide(WrittenText& text) {
  NodeMember member(text);
  member.type_ = &NodeMember::kWideText;
  return member;
}

void TnxSqlNode::Stream(RoutineStream& stream) {
  for (const NodeMember& member : Members()) member.Stream(stream);
}

bool TnxSqlNode::Equals(const TnxSqlNode& other) const {
  if (ClassName() != other.ClassName()) return false;
  const NodeMembers members = ConstMembers();
  const NodeMembers others = other.ConstMembers();
  return std::equal(members.begin(), members.end(), others.begin(),
                    [](const NodeMember& a, const NodeMember& b) { return a.Equals(b); });
}

void TnxSqlNode::ForEachNode(FunctionRef<void(TnxSqlNode&)> visit, bool enter_queries) {
  visit(*this);
  AnyChild([&](TnxSqlNode& child) {
    child.ForEachNode(visit, enter_queries);
    return false;
  });
}

std::unique_ptr<TnxSqlNode> TnxSqlNode::Clone() const {
  std::unique_ptr<TnxSqlNode> copy = CreateSqlNodeByClassName(ClassName());
  const NodeMembers from = ConstMembers();
  const NodeMembers to = copy->Members();
  for (size_t i = 0; i < to.size(); ++i) to[i].CopyFrom(from[i]);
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
  const NodeMembers members = Members();
  return std::any_of(members.begin(), members.end(),
                     [&](const NodeMember& member) { return member.AnyChild(question); });
}

}  // namespace nx
