#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/stream/stream.h"
#include "engine/interface/server_object.h"

namespace nx::message {

enum Layout : uint8_t {
  kPacked,  // numbers in their own width, texts in 256 bytes
  kTagged,  // the values of TnxWriter
};

// A part of a message that the request log leaves out.
enum class Unlogged : uint8_t { kNothing, kSession, kResult };

// One number under which a message travels. A message has several where it has older generations,
// or goes to several kinds of objects.
struct Form {
  uint32_t number;
  std::string_view name;  // in the request log
  ObjectKind target;
  Layout request;
  Layout reply = kPacked;
  int32_t since = 0;  // the oldest server that knows it
  Unlogged unlogged = Unlogged::kNothing;
};

// The range of a number, and how it travels and is shown.
struct NumberKind {
  size_t width;
  int64_t least;
  int64_t most;
  bool is_id = false;                         // shown in hexadecimal digits
  bool may_be_wide = false;                   // tagged, it takes 64 bits from 2^31 on
  std::span<const std::string_view> names{};  // of an enumeration
};

// The fields of a body, in the order in which a message walks through them. One walk serves three
// purposes: it writes a body, reads one, or makes the lines of the request log.
//
// A label is the name of the field in that log. A field with an empty label isn't logged.
class Fields {
 public:
  using Label = std::string_view;
  enum class Next { kNumber, kText, kAnything };

  struct Context {
    const Form& form;
    Layout layout;
    int32_t peer_version;
    Handle target = 0;    // the ID of the object that is asked
    bool failed = false;  // the body is the reply to a request that has failed
  };

  [[nodiscard]] bool Is(uint32_t number) const { return context_.form.number == number; }
  [[nodiscard]] bool Tagged() const { return context_.layout == kTagged; }
  [[nodiscard]] bool Failed() const { return context_.failed; }
  [[nodiscard]] int32_t PeerVersion() const { return context_.peer_version; }
  [[nodiscard]] Handle TargetID() const { return context_.target; }

  // The ID of the object that is asked. A session has none in the body.
  void Target();
  void Id(Label label, Handle& id) { Through(label, id, {4, 0, UINT32_MAX, true}); }
  template <typename T>
  void Number(Label label, T& number, int64_t most = std::numeric_limits<T>::max()) {
    Through(label, number, {sizeof(T), std::numeric_limits<T>::min(), most});
  }
  // A tagged 32-bit number travels as its signed bits, since older peers refuse the 64-bit tag. A
  // field of this kind may use the 64-bit tag.
  void WideNumber(uint32_t& number) { Through("", number, {4, 0, UINT32_MAX, false, true}); }
  template <typename Enum>
  void Choice(Label label, Enum& choice, std::span<const std::string_view> names) {
    Through(label, choice, {1, 0, std::ssize(names) - 1, false, false, names});
  }
  // In a packed body `yes` stands for true.
  virtual void Flag(Label label, bool& flag, uint8_t yes = 1) = 0;

  virtual void Text(Label label, std::string_view& text) = 0;
  void Text(Label label, std::string& text);
  virtual void WideText(Label label, std::string_view& text) = 0;
  // Never logged.
  void Password(std::string_view& password) { WideText("", password); }
  virtual void SqlText(Label label, std::string_view& text) { WideText(label, text); }
  void Strings(std::vector<std::string>& list);
  // Like Strings, but in the ANSI code page.
  void AnsiStrings(std::vector<std::string>& list);

  // The length of bytes or the number of entries that come later. The writer returns `length`, the
  // reader what the body says, which is never more than the body has left.
  virtual size_t Length(Label label, size_t length, size_t most = INT32_MAX) = 0;
  virtual void Raw(Bytes& bytes, size_t length) = 0;
  // Bytes between the marks of a list.
  virtual void Block(Bytes& bytes, size_t length) = 0;
  // All that the body has left.
  virtual void Rest(Bytes& bytes) = 0;
  // A writer may take the content over, and leave nothing.
  void Rest(TnxMemoryStream& bytes);
  // A text without a tag or a length: UTF-16 where `wide`, else in the ANSI code page.
  void RestAsText(std::string& text, bool wide);
  void LengthAndBytes(TnxMemoryStream& bytes);
  // Something with a stored form of its own, such as a dictionary.
  virtual void Nested(FunctionRef<void(TnxStream&)> write, FunctionRef<void(TnxStream&)> read) = 0;

  // Whether the body has a field that older peers leave out. The reader looks at the next byte, the
  // writer returns `written`.
  virtual bool Has(Next /*next*/, bool written = true) { return written; }
  [[nodiscard]] virtual bool Reading() const { return false; }

  // For the request log alone: a value that no field has.
  virtual void Note(Label /*label*/, int64_t /*figure*/) {}
  virtual void Note(Label /*label*/, std::string_view /*text*/) {}
  // A record or bookmark of the cursor that is asked, shown behind all other fields.
  virtual void ShowRecord(Bytes /*record*/) {}
  virtual void ShowBookmark(Bytes /*bookmark*/) {}
  // The last field is shown first.
  virtual void ShowFirst() {}

 protected:
  explicit Fields(const Context& context) : context_(context) {}
  ~Fields() = default;

  virtual void Integer(Label label, int64_t& value, const NumberKind& kind) = 0;
  // Returns true if the stream has become the body as a whole, so that nothing needs to be copied.
  virtual bool BecomesBody(TnxMemoryStream& /*content*/) { return false; }

 private:
  template <typename T>
  void Through(Label label, T& field, const NumberKind& kind) {
    auto value = static_cast<int64_t>(field);
    Integer(label, value, kind);
    field = static_cast<T>(value);
  }

  Context context_;
};

// A descriptor that the sender has, and the receiver makes.
template <typename T>
struct Carried {
  const T* sent = nullptr;
  std::unique_ptr<T> received{};
};

// Any message, for the code that serves them all. Lives no longer than the call it is given to.
//
// A message is a struct with kForms, the newest first, and these functions:
//
//   void Request(Fields&)                       walks through the fields of the request
//   void Reply(Fields&)                         those of the reply; missing where that is empty
//   void Ahead(bool failed, Follow) const       names requests that the server answers in the same
//                                               reply; missing where there are none
//
// The fields of a request are views of what the sender or the received body holds. Those of a reply
// own what they hold.
class MessageRef {
 public:
  using Follow = FunctionRef<void(const MessageRef&)>;

  template <typename Message, typename Plain = std::remove_reference_t<Message>>
  requires requires { Plain::kForms; }
  MessageRef(Message&& message) : forms_(Plain::kForms), message_(&message) {  // NOLINT
    request_ = [](void* m, Fields& f) { static_cast<Plain*>(m)->Request(f); };
    if constexpr (requires { &Plain::Reply; })
      reply_ = [](void* m, Fields& f) { static_cast<Plain*>(m)->Reply(f); };
    if constexpr (requires { &Plain::Ahead; })
      ahead_ = [](void* m, bool failed, Follow f) { static_cast<Plain*>(m)->Ahead(failed, f); };
  }

  // The newest that a server of this version knows; null when there is none.
  [[nodiscard]] const Form* FormFor(ObjectKind target, int32_t version) const;
  void Request(Fields& fields) const { request_(message_, fields); }
  void Reply(Fields& fields) const { reply_(message_, fields); }
  void Ahead(bool failed, Follow follow) const { ahead_(message_, failed, follow); }
  // The struct itself, for who knows its type.
  [[nodiscard]] void* Message() const { return message_; }

 private:
  std::span<const Form> forms_;
  void* message_;
  void (*request_)(void*, Fields&);
  void (*reply_)(void*, Fields&) = [](void*, Fields&) {};
  void (*ahead_)(void*, bool, Follow) = [](void*, bool, Follow) {};
};

}  // namespace nx::message
