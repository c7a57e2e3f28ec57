// Documents of elements, read with libxml2. It is loaded at the first use: it and what it needs take as long to load as
// everything else together, and few operations read a document.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/failure.h"

struct XmlElement {
  std::string name, text;  // the text without that of the elements below
  std::vector<std::pair<std::string, std::string>> attributes;
  std::vector<XmlElement> children;
};

// The root with all below it; nothing, recorded in the caller's name, when the text is no document.
std::optional<XmlElement> ParseXml(const std::string &text, Place caller = Here());
