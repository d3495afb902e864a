#include "engine/sql/host/script_splitter.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/sql/text/parser.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

bool IsBlankOrComment(std::string_view piece) {
  return Trim(piece).empty() || piece.starts_with("--") || piece.starts_with("//") ||
         piece.starts_with("/*");
}

bool HasOnlyBlanksAndComments(std::string_view text) {
  while (!text.empty()) {
    if (!IsBlankOrComment(TakePiece(text))) return false;
  }
  return true;
}

}  // namespace

std::vector<ScriptSplitter::Statement> ScriptSplitter::AddLine(std::string_view line) {
  text_.append(line).append("\n");
  std::vector<Statement> statements;
  while (scanned_ < text_.size()) {
    std::string_view rest = std::string_view(text_).substr(scanned_);
    const std::string_view piece = TakePiece(rest);
    const bool open = rest.empty() && piece != "\n";  // a literal or a comment that goes on
    if (!begun_ && !IsBlankOrComment(piece)) {
      begun_ = true;
      declares_ = EqualIgnoringAsciiCase(piece, "DECLARE");
    }
    if (open) break;
    scanned_ += piece.size();
    if (!begun_) {
      if (piece == "\n") Cut();
    } else if (piece == ";" && (!declares_ || HasOnlyBlanksAndComments(rest)) &&
               !EndsTooEarly(std::string_view(text_).substr(0, scanned_))) {
      statements.push_back(Cut());
    }
  }
  return statements;
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  scanned_ = text_.size();
  if (!begun_) return {};
  return {Cut()};
}

ScriptSplitter::Statement ScriptSplitter::Cut() {
  Statement statement{text_.substr(0, scanned_), line_};
  line_ += static_cast<int>(std::ranges::count(statement.text, '\n'));
  text_.erase(0, scanned_);
  scanned_ = 0;
  begun_ = false;
  return statement;
}

}  // namespace nx
