#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/value/variant.h"

namespace nx {

class EnxBaseException;
class InxExceptionDataContainer;

// Describes itself in the data of an error that it was part of.
class InxExceptionData {
 public:
  virtual void FillExceptionData(InxExceptionDataContainer& container) const = 0;

 protected:
  ~InxExceptionData() = default;
};

// Named values that describe a failing object: what a server knows about an error beside its code
// and text. Names needn't be unique. Travels inside the error text; see error_conversion.h.
class InxExceptionDataContainer {
 public:
  struct Value {
    std::string name;
    // In the order of the numbers that stand for them in the stream.
    std::variant<std::string, int64_t, bool, double, Variant,
                 std::unique_ptr<InxExceptionDataContainer>>
        content;
  };

  explicit InxExceptionDataContainer(std::string_view name) : name_(name) {}

  void AddString(std::string_view name, std::string_view value);
  void AddInteger(std::string_view name, int64_t value);
  void AddBoolean(std::string_view name, bool value);
  void AddFloat(std::string_view name, double value);
  void AddVariant(std::string_view name, const Variant& value);
  InxExceptionDataContainer& AddContainer(std::string_view name);
  // In a container of its own.
  void AddObject(std::string_view name, const InxExceptionData& object);
  // Adds a container with one string for each line. The string's name is what stands before the
  // "=", or the line's number in brackets. Adds nothing if there are no lines.
  void AddObject(std::string_view name, const std::vector<std::string>& lines);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] const std::vector<Value>& Values() const { return values_; }

  // For logs: a line for each value, indented by its depth.
  [[nodiscard]] std::string ToString() const;

  // The form for error texts: Base64 of a value stream for a peer of the given version.
  [[nodiscard]] std::string SaveToString(int32_t version) const;

 private:
  std::string name_;
  std::vector<Value> values_;
};

// Reads what SaveToString made. Throws kIncompatibleStream for something else, or EnxReadError or
// the error of Base64ToStr for a damaged text.
std::shared_ptr<const InxExceptionDataContainer> nxExceptionDataFromString(std::string_view text);

// The tree of values that describes the failing object; null where there is none. One that can't be
// read counts as none: the error itself matters more, and its text may quote anybody.
std::shared_ptr<const InxExceptionDataContainer> nxExceptionData(const EnxBaseException& error);

}  // namespace nx
