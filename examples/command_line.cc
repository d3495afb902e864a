#include "examples/command_line.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "engine/base/process_settings.h"

std::vector<std::string> CommandLine::Read(std::initializer_list<Option> options) const {
  std::vector<std::string> others;
  for (size_t i = 0; i < arguments_.size(); ++i) {
    const std::string_view argument = arguments_[i];
    const auto* const option = std::ranges::find_if(options, [&](const Option& known) {
      return nx::nxIsCmdLineSwitch(argument, known.name.substr(1));
    });
    if (argument == "--help") {
      fmt::print("{}", usage_);
      std::exit(0);
    } else if (option == options.end()) {
      if (argument.starts_with('-')) Refuse(fmt::format("There is no option {}", argument));
      others.emplace_back(argument);
    } else if (bool* const* const is_set = std::get_if<bool*>(&option->value)) {
      **is_set = true;
    } else if (++i == arguments_.size() || arguments_[i][0] == '-') {
      Refuse(fmt::format("{} needs a value behind it", argument));
    } else {
      *std::get<std::string*>(option->value) = arguments_[i];
    }
  }
  return others;
}

void CommandLine::Refuse(std::string_view problem) const {
  fmt::print(stderr, "{}.\n{}", problem, usage_);
  std::exit(2);
}
