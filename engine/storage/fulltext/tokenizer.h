#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/stream/stream.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxBaseTokenExtractorDescriptor;
class TnxBaseTokenFilterDescriptor;
class TnxFulltextIndexDescriptor;

// Tokens in their order, as pieces of one text, so that splitting them copies no character.
struct Tokens {
  struct Token {
    size_t start;
    size_t size;
    int16_t field;  // the place of its extractor in the hub of the full-text index
    friend bool operator==(const Token&, const Token&) = default;
  };
  friend bool operator==(const Tokens&, const Tokens&) = default;

  [[nodiscard]] std::u16string_view TextOf(const Token& token) const {
    return {text.data() + token.start, token.size};
  }
  void Add(std::u16string_view token, int16_t field) {
    list.push_back({text.size(), token.size(), field});
    text += token;
  }
  void Clear() {
    text.clear();
    list.clear();
  }

  std::u16string text;
  std::vector<Token> list;
};

// A chain of filters. A hub of filters is replaced by the filters in it.
class TokenFilters {
 public:
  // Throws kSubEngineNotSupported for a class that is unknown here, kNotSupported for such flags.
  void Append(const TnxBaseTokenFilterDescriptor& filter);

  [[nodiscard]] bool Empty() const { return filters_.empty(); }
  // `spare` only lends its memory.
  void Apply(Tokens& tokens, Tokens& spare) const;

 private:
  std::vector<std::function<void(Tokens& tokens, Tokens& spare)>> filters_;
};

// Appends the content of a BLOB to the stream; false when it can't be read.
using BlobReader = FunctionRef<bool(RefNr blob, TnxStream& content)>;

// The extractors and the filters of one full-text index. Used by one thread at a time.
class Tokenizer {
 public:
  // Needs the descriptor no longer. Throws what TokenFilters does.
  explicit Tokenizer(const TnxFulltextIndexDescriptor& index);

  // Without a record there are no tokens. Nothing outside a field is read, whatever it says of its
  // length.
  void Tokenize(const std::byte* record, BlobReader read_blob, Tokens& tokens);
  // True if one of the fields has 8-bit text without a code page. Then each byte stands for the
  // character with that number.
  [[nodiscard]] bool WidensBytes() const;

 private:
  struct Extractor {
    FieldSlot slot;
    int16_t field;
    TokenFilters filters;  // its own, then those of all that is around it
  };
  using Around = std::vector<const TnxBaseTokenFilterDescriptor*>;  // the outermost first

  void AddExtractor(const TnxBaseTokenExtractorDescriptor& extractor, int16_t field, Around around);

  std::vector<Extractor> extractors_;
  Tokens of_field_;
  Tokens spare_;
};

// Throws kSubEngineNotSupported.
[[noreturn]] void RaiseUnknownStage(std::string_view family, std::string_view descriptor_class);

}  // namespace nx
