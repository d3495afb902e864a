#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

// Cuts SQL that comes line by line into its statements. A ";" ends one unless the statement needs
// more, as a block or a routine does. Variables last for one text only, so what follows a DECLARE
// on its line stays together with it.
class ScriptSplitter {
 public:
  struct Statement {
    std::string text;
    int line;  // on which it begins
  };

  // The statements that the line completes.
  std::vector<Statement> AddLine(std::string_view line);
  // What is left at the end of the input, unless that is only blanks and comments.
  std::vector<Statement> Finish();
  // A statement has begun.
  [[nodiscard]] bool Pending() const { return begun_; }

 private:
  // Takes the text up to `scanned_` off the front.
  Statement Cut();

  std::string text_;
  size_t scanned_ = 0;  // up to the last piece that is known to be whole
  int line_ = 1;        // on which `text_` begins
  bool begun_ = false;
  bool declares_ = false;
};

}  // namespace nx
