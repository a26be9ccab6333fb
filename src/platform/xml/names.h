#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

namespace qvx::xml {

inline constexpr std::string_view kXmlUri = "http://www.w3.org/XML/1998/namespace";
inline constexpr std::string_view kXmlnsUri = "http://www.w3.org/2000/xmlns/";

/// A text that a document holds once: equal ones have the same address. Null stands for no text.
using Atom = const std::string*;

/// The name of an element, an attribute or the target of a processing instruction.
struct Name {
  Atom qualified;
  Atom prefix;
  Atom local;
};

/// The names and namespaces of a document.
class Names {
 public:
  Atom atom(std::string_view text);

  /// Splits at the first colon.
  const Name* name(std::string_view qualified);

  /// Null when the document has no such text.
  Atom find(std::string_view text) const;

 private:
  // No hash tables: a stranger's document could fill them with names that collide.
  std::set<std::string, std::less<>> atoms_;
  std::map<std::string, Name, std::less<>> names_;
};

}  // namespace qvx::xml
