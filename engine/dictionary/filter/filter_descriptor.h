#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/service/registry.h"
#include "engine/base/stream/stream.h"

namespace nx {

// A condition for records or keys in the form in which it travels: with a request, or stored with
// the key of an index. Whoever evaluates it makes a filter engine of it.
class TnxBaseFilterDescriptor {
 public:
  struct Class {
    std::string_view name;
    // Reads what stands behind the name; null for filters that don't travel.
    std::unique_ptr<TnxBaseFilterDescriptor> (*read)(TnxStream& stream);
  };
  static ClassRegistry<Class>& Classes();

  // Throws kInvalidParameter when not even a name is there, kNotSupported for an unknown one and
  // kIncompatibleStream for a damaged or unknown content.
  static std::unique_ptr<TnxBaseFilterDescriptor> CreateFromStream(TnxStream& stream);

  TnxBaseFilterDescriptor() = default;
  TnxBaseFilterDescriptor(const TnxBaseFilterDescriptor&) = delete;
  TnxBaseFilterDescriptor& operator=(const TnxBaseFilterDescriptor&) = delete;
  virtual ~TnxBaseFilterDescriptor() = default;

  [[nodiscard]] virtual std::string_view ClassName() const = 0;
  // In the form that a reader of the given version knows. Throws kNotSupported for filters that
  // don't travel.
  virtual void WriteToStream(TnxStream& stream, int32_t client_version) const;
};

// A function of the host that decides whether a buffer passes. The buffer may be null.
using TnxFilterCallback = std::function<bool(const std::byte* buffer)>;

class TnxCallbackFilterDescriptor final : public TnxBaseFilterDescriptor {
 public:
  static const Class kClass;

  explicit TnxCallbackFilterDescriptor(TnxFilterCallback callback)
      : callback_(std::move(callback)) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const TnxFilterCallback& Callback() const { return callback_; }

 private:
  TnxFilterCallback callback_;
};

// A tree of comparisons in the binary form that clients compile their filter texts into
// (filter_expression.h draws it). Whatever its bytes say is checked by the engine made for it.
class TnxSimpleExpressionFilterDescriptor final : public TnxBaseFilterDescriptor {
 public:
  static const Class kClass;

  // The code page of the 8-bit texts in the expression; below 0: the process's. The filter text is
  // for people.
  explicit TnxSimpleExpressionFilterDescriptor(std::vector<std::byte> expression,
                                               int32_t code_page = -1, std::string filter_text = {})
      : expression_(std::move(expression)),
        code_page_(code_page),
        filter_text_(std::move(filter_text)) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  void WriteToStream(TnxStream& stream, int32_t client_version) const override;

  [[nodiscard]] Bytes Expression() const { return expression_; }
  [[nodiscard]] int32_t CodePage() const { return code_page_; }
  [[nodiscard]] const std::string& FilterText() const { return filter_text_; }

 private:
  std::vector<std::byte> expression_;
  int32_t code_page_;
  std::string filter_text_;
};

// An SQL condition, as it follows WHERE.
class TnxSqlFilterDescriptor final : public TnxBaseFilterDescriptor {
 public:
  static const Class kClass;

  explicit TnxSqlFilterDescriptor(std::string expression) : expression_(std::move(expression)) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  void WriteToStream(TnxStream& stream, int32_t client_version) const override;

  [[nodiscard]] const std::string& Expression() const { return expression_; }

 private:
  std::string expression_;
};

// Several filters that all must match.
class TnxFilterDescriptorHub final : public TnxBaseFilterDescriptor {
 public:
  static const Class kClass;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  std::vector<std::unique_ptr<TnxBaseFilterDescriptor>> filters;
};

}  // namespace nx
