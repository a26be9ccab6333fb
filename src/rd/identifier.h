#pragma once

#include <array>
#include <optional>

#include "rd/lists.h"

namespace qvx::rd {

/// What stands behind an rdsi.
struct Identifier {
  using Handle = rdsi;
  static constexpr char kNull[] = "FILE:rdsi LINE:1438 ID:SI is null";
  static constexpr char kInvalid[] = "SI is corrupt.";
  static constexpr uint32_t kFields = RDSIT_LOCALHOST_ONLY + 1;

  /// Sets a field after checking the value; null clears it.
  uint32_t set(uint32_t field, const std::optional<std::string>& value);
  void set_attribute(const std::string& name, const std::optional<std::string>& value, uint32_t user);
  void clear_attributes();

  /// An attribute of that kind (RDLET_NVSTR or RDLET_NVOCT) and name, or null.
  Element* attribute(uint32_t type, std::string_view name) const;

  std::string text_or(uint32_t field, const char* otherwise) const {
    return fields[field].value_or(otherwise);
  }

  Context* context;
  rdsi* handle = nullptr;
  Element* own = nullptr;  // in the context's list of identifiers
  List* attributes = nullptr;
  std::array<std::optional<std::string>, kFields> fields = {};
  ChangeCallback change = {};
};

Identifier* make_identifier(Context& context);
Identifier* clone(const Identifier& identifier);
void destroy(Identifier& identifier);

/// Whether `b` is what `a` asks for. The original text counts only when `with_text` is set.
bool matches(const Identifier& a, const Identifier& b, bool with_text);

/// How many bytes the attributes take at most in a TXT record or a text.
uint32_t attributes_size(const Identifier& identifier);

uint32_t parse(Context& context, std::string_view text, Identifier& identifier);

/// The text form; nothing without universe or service type, which is recorded.
std::optional<std::string> to_text(const Identifier& identifier);

struct DestroyIdentifier {
  void operator()(Identifier* identifier) const { destroy(*identifier); }
};
using OwnedIdentifier = std::unique_ptr<Identifier, DestroyIdentifier>;

}  // namespace qvx::rd
