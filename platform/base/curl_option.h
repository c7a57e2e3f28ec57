// What curl is told through its configuration: a secret never stands among its arguments.
#pragma once

#include <string>
#include <string_view>

// A text in quotes, as curl reads it back.
inline std::string CurlQuoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char letter : text) {
    if (letter == '\n')
      quoted += "\\n";
    else if (letter == '\r')
      quoted += "\\r";
    else
      quoted.append(letter == '"' || letter == '\\' ? "\\" : "") += letter;
  }
  return quoted + '"';
}

// A line of the configuration.
inline std::string CurlOption(std::string_view name, std::string_view value) {
  return std::string(name) + " = " + CurlQuoted(value) + "\n";
}
