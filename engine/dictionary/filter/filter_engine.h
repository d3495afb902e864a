#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/service/handle_table.h"
#include "engine/base/service/registry.h"
#include "engine/base/stream/exception_data.h"
#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/dictionary/filter/filter_expression.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

// The number by which a client refers to one of a cursor's filters; 0 stands for all of them.
using TnxFilterID = Handle;

// Decides for the buffers of one source whether they pass.
//
// Owned by a cursor or by the key engine of an index. A new filter is inactive, and then everything
// passes. Any number of threads may ask a filter at once; only its owner changes it, while nobody
// asks.
class TnxBaseFilterEngine : public InxExceptionData {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseFilterEngine> (*create)(const TnxBaseFilterDescriptor& descriptor,
                                                   const InxFieldsSource& source);
  };
  static ClassRegistry<Class>& Classes();

  // Makes the engine that the descriptor's class names; the source outlives it. Throws
  // kSubEngineNotSupported for an unknown class and kInvalidFilter for a condition that can't be
  // evaluated.
  static std::unique_ptr<TnxBaseFilterEngine> CreateFor(const TnxBaseFilterDescriptor& descriptor,
                                                        const InxFieldsSource& source);

  explicit TnxBaseFilterEngine(const InxFieldsSource& source) : source_(source) {}
  TnxBaseFilterEngine(const TnxBaseFilterEngine&) = delete;
  TnxBaseFilterEngine& operator=(const TnxBaseFilterEngine&) = delete;
  virtual ~TnxBaseFilterEngine();

  [[nodiscard]] const InxFieldsSource& FieldsSource() const { return source_; }

  // An error of the condition means that the buffer doesn't pass. A time-out, a cancelled operation
  // and lack of memory are thrown, since the answer would be wrong: a record would be missing from
  // an index.
  [[nodiscard]] virtual bool MatchesBuffer(const std::byte* buffer) const = 0;

  // The same filter for the buffers of another source.
  [[nodiscard]] virtual std::unique_ptr<TnxBaseFilterEngine> Duplicate(
      const InxFieldsSource& source) const;
  [[nodiscard]] virtual std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const = 0;

  // Assigned when the ID is first asked for.
  [[nodiscard]] TnxFilterID ID();

  [[nodiscard]] virtual bool GetActive() const { return active_; }
  // A source that changes its fields, such as the keys of a cursor that changes its index, first
  // deactivates its filters: they look their fields up when they are activated. These operations
  // return kInvalidFilterHandle when the ID names no filter here.
  ErrorCode ActivateFilter(TnxFilterID id) { return ChangeActive(id, true); }
  ErrorCode DeactivateFilter(TnxFilterID id) { return ChangeActive(id, false); }
  // Removes the filter with this ID. `slot` owns this engine, which may be a hub of several
  // filters. Afterwards it owns the filters that are left, or nothing.
  virtual ErrorCode RemoveFilter(TnxFilterID id, std::unique_ptr<TnxBaseFilterEngine>& slot);

  // Called when a filter works in another process and the connection to it is gone.
  virtual void Disconnect() {}
  void FillExceptionData(InxExceptionDataContainer& container) const override;

  // Whether buffers are tested in this process, or in the remote one. A hub of several filters may
  // need both.
  [[nodiscard]] virtual bool IsEvalLocal() const { return GetActive(); }
  [[nodiscard]] virtual bool IsEvalRemote() const { return !IsEvalLocal(); }

 protected:
  [[nodiscard]] bool Owns(TnxFilterID id) const { return id != 0 && id == id_; }
  virtual ErrorCode ChangeActive(TnxFilterID id, bool active);
  // Called before the filter becomes active, and after it has become inactive.
  virtual void Prepare(bool /*active*/) {}

 private:
  const InxFieldsSource& source_;
  TnxFilterID id_ = 0;
  bool active_ = false;
};

class TnxCallbackFilterEngine final : public TnxBaseFilterEngine {
 public:
  static const Class kClass;

  TnxCallbackFilterEngine(TnxFilterCallback callback, const InxFieldsSource& source)
      : TnxBaseFilterEngine(source), callback_(std::move(callback)) {}

  [[nodiscard]] bool MatchesBuffer(const std::byte* buffer) const override;
  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override;

 private:
  TnxFilterCallback callback_;
};

class TnxSimpleExpressionFilterEngine final : public TnxBaseFilterEngine {
 public:
  static const Class kClass;

  TnxSimpleExpressionFilterEngine(const TnxSimpleExpressionFilterDescriptor& descriptor,
                                  const InxFieldsSource& source);

  [[nodiscard]] bool MatchesBuffer(const std::byte* buffer) const override;
  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override;
  void FillExceptionData(InxExceptionDataContainer& container) const override;

 protected:
  void Prepare(bool active) override;

 private:
  std::vector<std::byte> image_;
  int32_t code_page_;
  std::string filter_text_;
  FilterExpression expression_;
};

// Several filters, all of which must let a buffer pass.
class TnxFilterEngineHub final : public TnxBaseFilterEngine {
 public:
  static const Class kClass;

  using TnxBaseFilterEngine::TnxBaseFilterEngine;

  void AddFilter(std::unique_ptr<TnxBaseFilterEngine> filter) {
    filters_.push_back(std::move(filter));
  }

  [[nodiscard]] bool MatchesBuffer(const std::byte* buffer) const override;
  [[nodiscard]] std::unique_ptr<TnxBaseFilterEngine> Duplicate(
      const InxFieldsSource& source) const override;
  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override;

  [[nodiscard]] bool GetActive() const override;
  ErrorCode RemoveFilter(TnxFilterID id, std::unique_ptr<TnxBaseFilterEngine>& slot) override;
  void Disconnect() override;
  void FillExceptionData(InxExceptionDataContainer& container) const override;
  [[nodiscard]] bool IsEvalLocal() const override;
  [[nodiscard]] bool IsEvalRemote() const override;

 protected:
  ErrorCode ChangeActive(TnxFilterID id, bool active) override;

 private:
  std::vector<std::unique_ptr<TnxBaseFilterEngine>> filters_;
};

// A parsed SQL condition; the SQL engine has the class for it. What belongs to one evaluation stays
// inside the call, since threads share a statement.
class TnxBaseSqlFilterStatement {
 public:
  explicit TnxBaseSqlFilterStatement(const InxFieldsSource& source) : source_(source) {}
  TnxBaseSqlFilterStatement(const TnxBaseSqlFilterStatement&) = delete;
  TnxBaseSqlFilterStatement& operator=(const TnxBaseSqlFilterStatement&) = delete;
  virtual ~TnxBaseSqlFilterStatement() = default;

  // True if the condition is true. False if it is false or unknown.
  [[nodiscard]] virtual bool Evaluate(const std::byte* buffer) const = 0;

 protected:
  // The column's number, to be asked for its type at the source; -1 when the condition can't use
  // it: there is none, or it is a BLOB that the source can't read.
  [[nodiscard]] int32_t FindColumn(std::string_view name) const;
  [[nodiscard]] Variant ColumnValue(const std::byte* buffer, int32_t column) const;

  const InxFieldsSource& source_;
};

// Set by the SQL engine as long as it runs; null without one. Throws for a text that is no
// condition.
using SqlFilterStatementFactory = std::unique_ptr<TnxBaseSqlFilterStatement> (*)(
    const InxFieldsSource& source, std::string_view condition);
extern SqlFilterStatementFactory SqlFilterStatementClass;

class TnxSqlFilterEngine final : public TnxBaseFilterEngine {
 public:
  static const Class kClass;

  TnxSqlFilterEngine(const std::string& expression, const InxFieldsSource& source);

  [[nodiscard]] bool MatchesBuffer(const std::byte* buffer) const override;
  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override;
  void FillExceptionData(InxExceptionDataContainer& container) const override;

 protected:
  void Prepare(bool active) override;

 private:
  std::string expression_;
  std::unique_ptr<const TnxBaseSqlFilterStatement> statement_;  // missing once deactivated
};

}  // namespace nx
