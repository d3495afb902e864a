#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/base/fast_cast.h"
#include "engine/base/function_ref.h"
#include "engine/sql/tree/child.h"
#include "engine/sql/tree/node_member.h"
#include "engine/sql/tree/routine_stream.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/tree/sql_text.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

struct SqlNodeClass;
class TnxSqlContext;
class TnxSqlDatabaseProxy;
class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// A name's question to the nodes above it: which column am I?
struct ColumnQuestion {
  std::string_view table;  // empty when none was written
  std::string_view column;
  TextPosition position;
  TnxSqlNode* asker = nullptr;
  bool inside_aggregate = false;
  bool raise = true;  // else the answer is null when no table has the column
};

// A node of the tree that an SQL text becomes: a statement, a condition, an expression, a routine.
//
// A class lists once what was written in it: the members that hold that, in the order in which they
// are stored. From the list it gets its stored form, copies, comparison, the walk through the tree,
// and an answer to every question that is up to its children. Whatever else a node holds was found
// out on the way, such as types and open tables, and begins anew in a copy.
//
// A tree is used by one thread at a time.
class TnxSqlNode {
 public:
  TnxSqlNode() = default;
  TnxSqlNode(const TnxSqlNode&) = delete;
  TnxSqlNode& operator=(const TnxSqlNode&) = delete;
  virtual ~TnxSqlNode() = default;

  // The name by which stored routines call the class.
  [[nodiscard]] virtual std::string_view ClassName() const = 0;
  // The same members for each node of the class, all of them inside the node.
  virtual NodeMembers Members() = 0;
  virtual void Print(SqlText& sql) const = 0;

  // What follows goes member by member unless a class does otherwise.

  [[nodiscard]] virtual int32_t GetStreamVersion() const { return 1; }
  // Writes what the node holds, or reads it.
  virtual void Stream(RoutineStream& stream);
  [[nodiscard]] virtual bool Equals(const TnxSqlNode& other) const;
  // Asks this node and then all below it until one answers true; returns whether one did. A query
  // is left out with all that it holds unless it is to be entered.
  virtual bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries);

  // Asks the children in turn until one answers true; returns whether one did.
  bool AnyChild(FunctionRef<bool(TnxSqlNode&)> question);

  // Asks the nodes of one class in the same way.
  template <typename T>
  bool AnyOf(std::type_identity_t<FunctionRef<bool(T&)>> question, bool enter_queries = true) {
    const auto ask = [&](TnxSqlNode& node) {
      auto* found = FastCast<T>(&node);
      return found != nullptr && question(*found);
    };
    return AnyNode(ask, enter_queries);
  }
  template <typename T>
  bool Holds(bool enter_queries = true) {
    return AnyOf<T>([](T&) { return true; }, enter_queries);
  }

  // Visit all nodes, or those of one class, likewise.
  void ForEachNode(FunctionRef<void(TnxSqlNode&)> visit, bool enter_queries) {
    const auto go_on = [&](TnxSqlNode& node) {
      visit(node);
      return false;
    };
    AnyNode(go_on, enter_queries);
  }
  template <typename T>
  void ForEach(std::type_identity_t<FunctionRef<void(T&)>> visit, bool enter_queries = true) {
    const auto select = [&](TnxSqlNode& node) {
      if (auto* found = FastCast<T>(&node)) visit(*found);
      return false;
    };
    AnyNode(select, enter_queries);
  }

  [[nodiscard]] std::unique_ptr<TnxSqlNode> Clone() const;
  [[nodiscard]] std::string GetSqlText() const;

  [[nodiscard]] TnxSqlNode* Parent() const { return parent_; }
  template <typename T>
  [[nodiscard]] T* FindParentOfType() const {
    for (TnxSqlNode* node = parent_; node != nullptr; node = node->parent_) {
      if (auto* found = FastCast<T>(node)) return found;
    }
    return nullptr;
  }

  [[nodiscard]] bool IsAncestorOf(const TnxSqlNode& node) const;

  // Goes up the tree until a statement with tables answers.
  virtual TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question);
  // The database from which the innermost view around the node was loaded. Null outside views.
  [[nodiscard]] virtual TnxSqlDatabaseProxy* HomeOfView() const;

  // "Type mismatch", the detail, and the node's text.
  [[noreturn]] void RaiseTypeMismatch(std::string_view detail = {}) const;

  // Questions that go down the tree until a class knows the answer and overrides them.

  virtual bool ReferencesTable(std::string_view table) {
    return Any(&TnxSqlNode::ReferencesTable, table);
  }
  virtual bool ReferencesField(std::string_view table, std::string_view field) {
    return Any(&TnxSqlNode::ReferencesField, table, field);
  }
  // True if the tree contains a query such as SELECT * FROM table, which uses all columns of that
  // table, view or function without naming them.
  virtual bool ShowsAllOf(std::string_view table) { return Any(&TnxSqlNode::ShowsAllOf, table); }
  // The value may change with the row on which this open table stands.
  virtual bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) {
    return Any(&TnxSqlNode::DependsOnTable, context, table);
  }
  // The value stays while rows are read. Columns count as if theirs did, or not.
  virtual bool IsRowIndependent(TnxSqlContext& context, bool columns) {
    return Every(&TnxSqlNode::IsRowIndependent, context, columns);
  }
  // Sweeps once over all children; false when there was nothing left to do.
  virtual bool Simplify(TnxSqlContext& context);
  // Lets go of tables and of whatever was found out with them.
  virtual void ClearBinding();

  // Where the node stood in its text, for messages.
  TextPosition position;

 protected:
  // Any asks the children until one answers true, and Every until one answers false.
  template <typename... Parameters>
  bool Any(bool (TnxSqlNode::*question)(Parameters...),
           std::type_identity_t<Parameters>... parameters) {
    return AnyChild([&](TnxSqlNode& child) { return (child.*question)(parameters...); });
  }
  template <typename... Parameters>
  bool Every(bool (TnxSqlNode::*question)(Parameters...),
             std::type_identity_t<Parameters>... parameters) {
    return !AnyChild([&](TnxSqlNode& child) { return !(child.*question)(parameters...); });
  }

 private:
  friend class ChildPlace;

  [[nodiscard]] const SqlNodeClass& Class() const { return class_ ? *class_ : FindClass(); }
  const SqlNodeClass& FindClass() const;

  TnxSqlNode* parent_ = nullptr;
  mutable const SqlNodeClass* class_ = nullptr;  // once it was needed
};

// A copy of the same class, without a parent.
template <typename T>
std::unique_ptr<T> Clone(const T& node) {
  return std::unique_ptr<T>(static_cast<T*>(node.Clone().release()));
}

// The node as a T; null when it is none, and then it stays where it is.
template <typename T>
std::unique_ptr<T> TakeAs(std::unique_ptr<TnxSqlNode>& node) {
  if (dynamic_cast<T*>(node.get()) == nullptr) return nullptr;
  return std::unique_ptr<T>(static_cast<T*>(node.release()));
}

}  // namespace nx
