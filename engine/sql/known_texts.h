#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "engine/interface/engine_extender.h"
#include "engine/sql/prepared_text.h"

namespace nx {

class TnxServerDatabase;

// The texts that the statements of a database's clients have prepared. A client that sends such a
// text again, to be run once, needn't wait until it is parsed, bound and planned.
//
//   INSERT INTO grades VALUES (?, ?)     prepared by a program, which then sends this text with
//                                        each pair of values: one trip in place of two
//
// Belongs to its database, and is used inside the session.
class KnownTexts final : public TnxBaseEngineExtender {
 public:
  explicit KnownTexts(TnxServerDatabase& database);
  static KnownTexts& Of(TnxServerDatabase& database);

  // Knows the text as long as its owner does. Leaves out those for which StaysKnown is false.
  void Add(std::string_view text, const std::shared_ptr<PreparedText>& prepared);
  // Null if nobody has prepared the text, or if it runs.
  [[nodiscard]] std::shared_ptr<PreparedText> Find(std::string_view text);

  ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
    return ErrorCode::kSuccess;
  }

 private:
  TnxServerDatabase& database_;
  std::multimap<std::string, std::weak_ptr<PreparedText>, std::less<>> texts_;
};

}  // namespace nx
