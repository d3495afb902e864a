#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// The arguments of a program that is being started. Whoever gives wrong ones reads in the first
// line what is wrong, and then how the program is used.
class CommandLine {
 public:
  struct Option {
    std::string_view name;                    // such as "--port"
    std::variant<bool*, std::string*> value;  // a text stands behind the option's name
  };

  CommandLine(int argc, char** argv, std::string_view usage)
      : arguments_(argv + 1, argv + argc), usage_(usage) {}

  // Sets what the options say and returns the other arguments.
  [[nodiscard]] std::vector<std::string> Read(std::initializer_list<Option> options) const;

  // Ends the program.
  [[noreturn]] void Refuse(std::string_view problem) const;

 private:
  std::span<char*> arguments_;
  std::string_view usage_;
};
