#pragma once

#include <optional>
#include <span>

#include "platform/xml/node.h"
#include "profile/core/context.h"
#include "qvx/clskiveo_profile.h"

namespace qvx::profile {

/// A path to an element, as clsxutil_step describes its steps.
using Path = std::span<const clsxutil_step* const>;

/// The step to the document element, and the path of it alone.
inline constexpr clsxutil_step kProfileStep{"Kiveo-Profile", 13, CLSKIVEO_PROFILE_URI,
                                            sizeof CLSKIVEO_PROFILE_URI - 1, 0};
inline constexpr const clsxutil_step* kProfilePath[] = {&kProfileStep};

bool is_profile_element(const xml::Node& node);

/// Negative when the first version is older. Versions are compared by their distance, as the number begins
/// anew at its end.
constexpr int32_t compare_sequences(uint32_t a, uint32_t b) { return int32_t(a - b); }

/// The newer of two versions; 0 is none.
constexpr uint32_t newer_sequence(uint32_t a, uint32_t b) {
  if (a == 0 || b == 0) return a | b;
  return compare_sequences(a, b) > 0 ? a : b;
}

/// What stands behind a clskiveop: a text, a document, or both. Calls throw Failure.
class Profile {
 public:
  using Handle = clskiveop;
  static constexpr char kInvalid[] = "invalid clskiveop context tag";
  static constexpr size_t kLongestText = 1 << 20;

  struct Sequence {
    const std::string* text;  ///< the attribute's own value
    uint32_t value;
  };

  explicit Profile(std::shared_ptr<Context> context) : context_(std::move(context)) {}
  /// A copy that counts as unchanged.
  Profile(const Profile& other);
  Profile& operator=(Profile&&) = default;

  const Context& context() const { return *context_; }
  const std::shared_ptr<Context>& shared_context() const { return context_; }

  /// Replace all that the profile holds.
  void clear();
  void set_text(std::string text);
  void set_document(const xml::Node& node);  ///< copies it
  void adopt(std::unique_ptr<xml::Document> document);
  /// Makes an element of a document the whole of it.
  void adopt(std::unique_ptr<xml::Document> document, xml::Node& element);

  /// Make what is missing. An empty profile is a bad one.
  const std::string& text();
  xml::Document& document();
  /// For who keeps nodes of it: the document that the profile has now, or null.
  const std::shared_ptr<xml::Document>& shared_document() const { return document_; }

  /// The document element.
  xml::Node& root();

  /// Says that the document was changed.
  void changed();
  bool is_altered() const { return altered_; }
  /// Says that the changes are signed, with the text that the document has now.
  void settle(std::string text);

  /// The element, or null.
  xml::Node* find(Path path);
  /// The value of an attribute; null when there is none.
  const std::string* value(const char* name, Path path = kProfilePath);
  /// Sets an attribute; null removes it. A missing section of a known name is made.
  void set_value(const char* name, const char* value, Path path = kProfilePath);
  void set_element_text(std::string_view text, Path path);

  Sequence sequence();
  void set_sequence(const std::string& text);

 private:
  xml::Node* make_section(Path path);

  std::shared_ptr<Context> context_;
  std::string text_;
  std::shared_ptr<xml::Document> document_;
  std::optional<Sequence> sequence_;
  bool altered_ = false;
};

}  // namespace qvx::profile
