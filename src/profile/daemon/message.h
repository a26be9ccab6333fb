#pragma once

#include "profile/core/calls.h"
#include "profile/daemon/claims.h"
#include "profile/document/profile.h"
#include "qvx/clskiveom.h"

namespace qvx::profile {

inline constexpr char kMessageUri[] = "http://xmlns.quarvex/2005/12/kiveo-message#";
inline constexpr char kErrorUri[] = "http://xmlns.quarvex/2005/12/kiveo-errors#";

/// What a message says.
struct MessageContent {
  uint32_t type;  ///< clskiveom_msgtyp
  std::optional<uint32_t> result = {};
  uint32_t flags = 0;
  Claims claims = {};
  const xml::Node* profile = nullptr;  ///< a document, or null
};

/// A request and its reply. Calls throw Failure.
class Message {
 public:
  using Handle = clskiveom;
  static constexpr char kInvalid[] = "invalid clskiveom context tag";

  explicit Message(std::shared_ptr<Context> context) : context_(std::move(context)) {}

  const Context& context() const { return *context_; }

  /// The document of a half, or null.
  xml::Document* find(uint32_t half) const;
  xml::Document& document(uint32_t half) const;
  void clear(uint32_t half);

  /// Makes the half that such a content is.
  void write(const MessageContent& content);

  /// Reads a half from its text. Returns what a failure that it reports means.
  uint32_t read(std::string_view text, uint32_t half);

  std::unique_ptr<xml::Document> take_reply() { return std::move(reply_); }

  /// Says in the reply that the request failed.
  void add_failure(uint32_t status);

  /// The element with the content.
  xml::Node& element(uint32_t half) const;

 private:
  std::unique_ptr<xml::Document>& place(uint32_t half);

  std::shared_ptr<Context> context_;
  std::unique_ptr<xml::Document> request_, reply_;
};

/// What a message's element says; see clskiveom_disassembleKiveoElem.
uint32_t read_parts(const Context& context, const xml::Node* element, clskiveom_msgparts& parts);

/// The profile in a message's element, or null.
xml::Node* find_profile(const xml::Node& element);

}  // namespace qvx::profile
