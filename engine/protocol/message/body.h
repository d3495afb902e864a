#pragma once

#include <forward_list>
#include <string>

#include "engine/base/stream/value_stream.h"
#include "engine/protocol/message/fields.h"

namespace nx::message {

TnxMemoryStream WriteRequest(const MessageRef& message, const Fields::Context& context);
TnxMemoryStream WriteReply(const MessageRef& message, const Fields::Context& context);

// The only code that looks at a received body, on either side.
//
// A wrong or missing tagged value throws EnxReadError. A packed body that is too short, and a
// length or number out of its range, throw kInvalidParameter. What it hands out are views, which
// last as long as the reader and the body do.
class BodyReader final : public Fields {
 public:
  BodyReader(const Context& context, Bytes body) : Fields(context), rest_(body) {}

  void Flag(Label label, bool& flag, uint8_t yes) override;
  void Text(Label label, std::string_view& text) override;
  void WideText(Label label, std::string_view& text) override { Text(label, text); }
  size_t Length(Label label, size_t length, size_t most) override;
  void Raw(Bytes& bytes, size_t length) override { bytes = Take(length); }
  void Block(Bytes& bytes, size_t length) override;
  void Rest(Bytes& bytes) override { bytes = Take(rest_.size()); }
  void Nested(FunctionRef<void(TnxStream&)> write, FunctionRef<void(TnxStream&)> read) override;
  bool Has(Next next, bool written) override;
  [[nodiscard]] bool Reading() const override { return true; }

 private:
  void Integer(Label label, int64_t& value, const NumberKind& kind) override;
  Bytes Take(size_t count);
  void TakeStream(FunctionRef<void(TnxStream&)> read);
  void TakeValue(FunctionRef<void(TnxReader&)> read);

  Bytes rest_;
  std::forward_list<std::string> texts_;
};

}  // namespace nx::message
