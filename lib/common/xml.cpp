/*
 * Turns a text into a tree of plain values with libxml2, reached through three function pointers
 * that are looked up at run time. ParseXml lets the library build its own document, Converted
 * copies that from the root down, and the library's document is freed once the copy is made. An
 * XmlElement therefore holds nothing that points into libxml2's memory.
 */
#include "common/common.h"

#include "common/xml.h"

#include <dlfcn.h>
#include <libxml/parser.h>

namespace {

const char *Chars(const xmlChar *text) { return reinterpret_cast<const char *>(text); }

// Entities that a document declares itself are left out: they may lead to other files, or to texts without an end.
std::string TextOf(const xmlNode *nodes) {
  // Pieces on both sides of an element are joined: for "<a>x<b>y</b>z</a>" the children of a give
  // "xz", and y belongs to b.
  std::string text;
  for (; nodes; nodes = nodes->next)
    if (nodes->content && (nodes->type == XML_TEXT_NODE || nodes->type == XML_CDATA_SECTION_NODE))
      text += Chars(nodes->content);
  return text;
}

XmlElement Converted(const xmlNode &node) {
  XmlElement element{Chars(node.name), TextOf(node.children), {}, {}};
  for (const xmlAttr *each = node.properties; each; each = each->next)
    element.attributes.emplace_back(Chars(each->name), TextOf(each->children));
  for (const xmlNode *child = node.children; child; child = child->next)
    if (child->type == XML_ELEMENT_NODE) element.children.push_back(Converted(*child));
  return element;
}

}  // namespace

std::optional<XmlElement> ParseXml(const std::string &text, Place caller) {
  // Once loaded it stays, and finding it again takes no time.
  const Owned<void, dlclose> library(dlopen("libxml2.so.2", RTLD_LAZY | RTLD_NODELETE));
  if (!library) return FAIL_AT(caller, kErrOpen, "%s", dlerror());
  // decltype takes the types from libxml2's header without linking to the function, so a call
  // through the pointer is checked like a direct one.
  const auto read = reinterpret_cast<decltype(&xmlReadMemory)>(dlsym(library.get(), "xmlReadMemory"));
  const auto root = reinterpret_cast<decltype(&xmlDocGetRootElement)>(dlsym(library.get(), "xmlDocGetRootElement"));
  const auto release = reinterpret_cast<decltype(&xmlFreeDoc)>(dlsym(library.get(), "xmlFreeDoc"));
  if (!read || !root || !release) return FAIL_AT(caller, kErrOpen, "%s", dlerror());

  constexpr int kQuiet = XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NONET | XML_PARSE_HUGE;
  xmlDoc *document = read(text.data(), static_cast<int>(text.size()), nullptr, nullptr, kQuiet);
  if (!document) return TLIBCErrSetEx(kErrMalformed, caller.file, caller.line), Failure();
  // Frees the document only after the return value has been built from its nodes.
  const std::unique_ptr<xmlDoc, decltype(release)> owner(document, release);
  return Converted(*root(document));
}
