#include "platform/xml/parser.h"

#include <expat.h>

#include <algorithm>
#include <climits>
#include <exception>
#include <map>
#include <new>
#include <unordered_map>
#include <utility>

#include "platform/text.h"

namespace qvx::xml {

namespace {

// Both keep the stack small that walks over the document, and expat's own, need.
constexpr size_t kMostLevels = 1000;
constexpr size_t kMostEntities = 1000;
// A document type can give each element more attributes than the document is long.
constexpr size_t kMostDefaults = 8 << 20;
// Entities can do the same with nodes, each of which takes far more room than its source. That has at least
// four bytes, but for texts, which aren't counted: there are no more of them than of the others.
constexpr size_t kMostExtraNodes = 10'000;
constexpr size_t kShortestNode = 4;

enum : uint32_t {
  kInternal = 4,
  kEndOfInput = 7,
  kOpenInput = 202,
  kSyntax = 204,
  kXmlReserved = 209,
  kUnclosedCdata = 214,
  kBadReference = 219,
  kExternalEntity = 223,
  kSameAttributeTwice = 224,
  kElementMismatch = 225,
  kUnknownEntity = 226,
  kUnparsedEntity = 227,
  kRecursiveEntity = 228,
  kEmpty = 229,
  kBadName = 231,
  kUndeclaredPrefix = 234,
  kExtraData = 245,
  kEntityNesting = 252,
  kBadDeclaration = 254,
  kUnknownEncoding = 281,
  kWrongEncoding = 283,
  kTooDeep = 286
};

uint32_t number_of(XML_Error error) {
  switch (error) {
    case XML_ERROR_SYNTAX:
    case XML_ERROR_INVALID_TOKEN:
      return kSyntax;
    case XML_ERROR_NO_ELEMENTS:
      return kEmpty;
    case XML_ERROR_UNCLOSED_TOKEN:
    case XML_ERROR_PARTIAL_CHAR:
      return kEndOfInput;
    case XML_ERROR_TAG_MISMATCH:
      return kElementMismatch;
    case XML_ERROR_DUPLICATE_ATTRIBUTE:
      return kSameAttributeTwice;
    case XML_ERROR_JUNK_AFTER_DOC_ELEMENT:
      return kExtraData;
    case XML_ERROR_UNDEFINED_ENTITY:
    case XML_ERROR_ENTITY_DECLARED_IN_PE:
      return kUnknownEntity;
    case XML_ERROR_RECURSIVE_ENTITY_REF:
      return kRecursiveEntity;
    case XML_ERROR_ASYNC_ENTITY:
    case XML_ERROR_AMPLIFICATION_LIMIT_BREACH:
      return kEntityNesting;
    case XML_ERROR_BAD_CHAR_REF:
      return kBadReference;
    case XML_ERROR_BINARY_ENTITY_REF:
      return kUnparsedEntity;
    case XML_ERROR_ATTRIBUTE_EXTERNAL_ENTITY_REF:
    case XML_ERROR_EXTERNAL_ENTITY_HANDLING:
      return kExternalEntity;
    case XML_ERROR_MISPLACED_XML_PI:
      return kXmlReserved;
    case XML_ERROR_XML_DECL:
      return kBadDeclaration;
    case XML_ERROR_UNKNOWN_ENCODING:
      return kUnknownEncoding;
    case XML_ERROR_INCORRECT_ENCODING:
      return kWrongEncoding;
    case XML_ERROR_UNCLOSED_CDATA_SECTION:
      return kUnclosedCdata;
    default:
      return kInternal;
  }
}

/// The namespaces in scope.
class Scope {
 public:
  explicit Scope(Names& names) : names_(names) { uris_.emplace(names.atom("xml"), names.atom(kXmlUri)); }

  void enter() { marks_.push_back(changes_.size()); }
  void leave() {
    for (; changes_.size() > marks_.back(); changes_.pop_back()) {
      uris_[changes_.back().prefix] = changes_.back().previous;
    }
    marks_.pop_back();
  }

  /// A null prefix stands for the default namespace.
  void declare(Atom prefix, std::string_view uri) {
    const bool is_xml = prefix && *prefix == "xml";
    if (is_xml ? uri != kXmlUri : uri == kXmlUri || uri == kXmlnsUri || (prefix && *prefix == "xmlns")) {
      throw ParseError(kXmlReserved, "The prefixes xml and xmlns have fixed namespaces.");
    }
    if (prefix && uri.empty())
      throw ParseError(kUndeclaredPrefix, "A prefix is declared without a namespace.");
    Atom& current = uris_[prefix];
    changes_.push_back({prefix, current});
    current = uri.empty() ? nullptr : names_.atom(uri);
  }

  Atom uri_of(Atom prefix) const {
    const auto found = uris_.find(prefix);
    if (found != uris_.end() && (found->second || !prefix)) return found->second;
    if (prefix)
      throw ParseError(kUndeclaredPrefix, format("The prefix %s is not declared.", prefix->c_str()));
    return nullptr;
  }

 private:
  struct Change {
    Atom prefix;
    Atom previous;
  };

  Names& names_;
  std::unordered_map<Atom, Atom> uris_;
  std::vector<Change> changes_;
  std::vector<size_t> marks_;
};

}  // namespace

/// Makes nodes below `top` from what expat finds.
class Builder {
 public:
  Builder(Node& top, const ParseOptions& options)
      : top_(top),
        document_(top.document()),
        discard_whitespace_(options.discard_whitespace),
        allows_type_(options.allows_type),
        scope_(document_.names()),
        parser_(XML_ParserCreate(options.encoding)) {
    if (!parser_) throw std::bad_alloc();
    XML_Parser parser = parser_.get();
    XML_SetUserData(parser, this);
    XML_SetElementHandler(parser, on<&Builder::start_element, const char*, const char**>,
                          on<&Builder::end_element, const char*>);
    XML_SetCharacterDataHandler(parser, on<&Builder::add_text, const char*, int>);
    XML_SetCdataSectionHandler(parser, on<&Builder::start_cdata>, on<&Builder::end_cdata>);
    XML_SetProcessingInstructionHandler(parser, on<&Builder::add_instruction, const char*, const char*>);
    XML_SetCommentHandler(parser, on<&Builder::add_comment, const char*>);
    XML_SetXmlDeclHandler(parser, on<&Builder::set_declaration, const char*, const char*, int>);
    XML_SetDoctypeDeclHandler(parser, on<&Builder::start_type, const char*, const char*, const char*, int>,
                              on<&Builder::end_type>);
    XML_SetEntityDeclHandler(parser, on<&Builder::add_entity, const char*, int, const char*, int, const char*,
                                        const char*, const char*, const char*>);
    XML_SetDefaultHandlerExpand(parser, on<&Builder::add_source, const char*, int>);
    XML_SetSkippedEntityHandler(parser, on<&Builder::refuse_entity, const char*, int>);
    XML_SetExternalEntityRefHandler(
        parser, [](XML_Parser, const char*, const char*, const char*, const char*) { return 0; });
  }

  void read(std::string_view text) {
    if (text.empty()) throw ParseError(kOpenInput, "There is no text.");
    most_nodes_ = kMostExtraNodes + text.size() / kShortestNode;
    // expat counts in int.
    for (bool last = false; !last;) {
      const std::string_view piece = text.substr(0, INT_MAX / 2);
      text.remove_prefix(piece.size());
      last = text.empty();
      if (XML_Parse(parser_.get(), piece.data(), int(piece.size()), last) != XML_STATUS_OK) fail();
    }
  }

 private:
  struct FreeParser {
    void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
  };

  /// expat is C: an exception waits until it has returned.
  template <auto handler, class... Arguments>
  static void on(void* builder, Arguments... arguments) {
    auto& self = *static_cast<Builder*>(builder);
    if (self.failure_) return;
    try {
      (self.*handler)(arguments...);
    } catch (...) {
      self.failure_ = std::current_exception();
      XML_StopParser(self.parser_.get(), XML_FALSE);
    }
  }

  [[noreturn]] void fail() {
    if (failure_) std::rethrow_exception(failure_);
    const XML_Error error = XML_GetErrorCode(parser_.get());
    if (error == XML_ERROR_NO_MEMORY) throw std::bad_alloc();
    throw ParseError(number_of(error),
                     format("line %lu: %s", XML_GetCurrentLineNumber(parser_.get()), XML_ErrorString(error)));
  }

  void start_element(const char* name, const char** attributes) {
    if (++levels_ > kMostLevels) throw ParseError(kTooDeep, "There are more than 1000 levels.");
    if (has_type_) XML_DefaultCurrent(parser_.get());  // calls add_source
    scope_.enter();
    finish_texts();
    OwnedNode element = document_.element(check_name(name), {});
    read_attributes(*element, attributes);
    element->uri_ = scope_.uri_of(element->name()->prefix);
    Node* const added = element.get();
    current_->insert(std::move(element));
    current_ = added;
  }

  void read_attributes(Node& element, const char** attributes) {
    const int specified = XML_GetSpecifiedAttributeCount(parser_.get());
    const int identifier = XML_GetIdAttributeIndex(parser_.get());
    count_nodes(1 + size_t(specified) / 2);
    for (int i = 0; attributes[i]; i += 2) {
      Node& attribute = element.add_attribute(check_name(attributes[i]), {}, attributes[i + 1]);
      attribute.specified_ = i < specified;
      attribute.identifier_ = i == identifier;
      if (!attribute.specified_) count_default(attribute);
      if (attribute.declares_namespace()) scope_.declare(attribute.declared_prefix(), attribute.value());
    }
    std::vector<const Node*> with_prefix;
    for (Node* attribute = element.first_attribute(); attribute; attribute = attribute->next()) {
      const Atom prefix = attribute->name()->prefix;
      if (attribute->declares_namespace()) {
        attribute->uri_ = document_.names().atom(kXmlnsUri);
      } else if (prefix) {
        attribute->uri_ = scope_.uri_of(prefix);
        with_prefix.push_back(attribute);
      }
    }
    refuse_equal(with_prefix);
  }

  /// In the document's text the name stands at each element, too.
  void count_default(const Node& attribute) {
    defaults_ += sizeof(Node) + attribute.name()->qualified->size() + attribute.value().size();
    if (defaults_ > kMostDefaults)
      throw ParseError(kEntityNesting, "The document type adds too many attributes.");
  }

  /// Different prefixes can name one namespace.
  static void refuse_equal(std::vector<const Node*>& attributes) {
    const auto key = [](const Node* node) { return std::pair(node->uri(), node->name()->local); };
    std::sort(attributes.begin(), attributes.end(),
              [&](const Node* a, const Node* b) { return std::less<>()(key(a), key(b)); });
    const auto equal = [&](const Node* a, const Node* b) { return key(a) == key(b); };
    if (std::adjacent_find(attributes.begin(), attributes.end(), equal) != attributes.end()) {
      throw ParseError(kSameAttributeTwice, "An element has two attributes of one name.");
    }
  }

  /// expat knows no namespaces here, so it takes colons everywhere.
  static const char* check_name(const char* name) {
    const std::string_view text = name;
    const size_t colon = text.find(':');
    if (colon != text.npos &&
        (colon == 0 || colon + 1 == text.size() || text.find(':', colon + 1) != text.npos)) {
      throw ParseError(kBadName, format("%s is no name.", name));
    }
    return name;
  }

  void end_element(const char*) {
    finish_texts();
    scope_.leave();
    --levels_;
    current_ = current_->parent();
  }

  /// expat hands a text over in pieces.
  void add_text(const char* text, int length) {
    Node* const last = current_->last_child();
    if (last && (in_cdata_ || last->type() == NodeType::text))
      last->value_.append(text, size_t(length));
    else
      current_->insert(document_.text({text, size_t(length)}));
  }

  /// Called when the last text of the current node is complete. No signature tells which part of a text
  /// stands in CDATA sections, and a reader may take the first part for the whole. So in documents they are
  /// one node, but for blanks around them.
  void finish_text() {
    Node* const last = current_->last_child();
    if (!last || last == text_ || !last->is_text()) return;
    if (last->is_blank()) {
      if (discard_whitespace_ && last->type() == NodeType::text) last->detach();
    } else if (!text_ || &top_ != &document_) {
      text_ = last;
    } else {
      for (; text_->next(); text_->next()->detach()) text_->value_ += text_->next()->value();
    }
  }
  /// Called when something else follows.
  void finish_texts() {
    finish_text();
    text_ = nullptr;
  }

  void start_cdata() {
    count_nodes(1);
    finish_text();
    current_->insert(document_.cdata({}));
    in_cdata_ = true;
  }
  void end_cdata() {
    in_cdata_ = false;
    finish_text();
  }

  void add_instruction(const char* target, const char* data) {
    add_remark([&] { return document_.instruction(target, data); });
  }
  void add_comment(const char* text) {
    add_remark([&] { return document_.comment(text); });
  }

  /// The document type's own remarks are no part of the document.
  template <class Make>
  void add_remark(const Make& make) {
    if (in_type_) return;
    count_nodes(1);
    finish_texts();
    current_->insert(make());
  }

  void count_nodes(size_t count) {
    if ((nodes_ += count) > most_nodes_) throw ParseError(kEntityNesting, "Entities make too many nodes.");
  }

  void start_type(const char* name, const char*, const char*, int) {
    if (!allows_type_) throw ParseError(kSyntax, "There must be no document type.");
    has_type_ = in_type_ = true;
    if (&top_ == &document_) document_.insert(document_.document_type(name));
  }
  void end_type() { in_type_ = false; }

  void set_declaration(const char* version, const char* encoding, int) {
    if (&top_ != &document_) return;
    document_.declaration = {.version = version ? version : "", .encoding = encoding ? encoding : ""};
  }

  void add_entity(const char* name, int is_parameter, const char* value, int length, const char*, const char*,
                  const char*, const char*) {
    if (++entity_count_ > kMostEntities)
      throw ParseError(kEntityNesting, "There are more than 1000 entities.");
    if (!is_parameter) entities_.emplace(name, std::string_view(value, value ? size_t(length) : 0));
  }

  /// Its text would be missing.
  void refuse_entity(const char* name, int is_parameter) {
    if (!is_parameter) throw ParseError(kUnknownEntity, format("The entity %s is not known.", name));
  }

  /// Gets the source of start tags and declarations, in pieces that may end within a reference. Where an
  /// entity may be declared in a text that isn't read, expat leaves it out of the value of an attribute
  /// without a word.
  void add_source(const char* text, int length) {
    const std::string_view piece(text, size_t(length));
    if (piece.starts_with('<')) {
      source_.clear();
      has_values_ = !piece.starts_with("<!") || piece.starts_with("<!ATTLIST");
    }
    if (!has_values_) return;
    if (in_type_) look_for_identifiers(piece);
    const size_t end = piece.rfind(';') + 1;
    source_ += piece.substr(0, end);
    if (end > 0) refuse_unknown_entities(std::exchange(source_, {}));
    source_ += piece.substr(end);
  }

  /// Gets the words of a declaration of attributes. The type of each stands in front of its default.
  void look_for_identifiers(std::string_view word) {
    if (trim(word).empty()) return;
    const bool is_default = word.starts_with('#') || word.starts_with('"') || word.starts_with('\'');
    if (is_default && last_word_ == "ID" && &top_ == &document_) document_.declares_identifiers = true;
    last_word_ = word;
  }

  void refuse_unknown_entities(std::string_view source) {
    for (size_t at = source.find('&'); at != source.npos; at = source.find('&', at + 1)) {
      const std::string name(source.substr(at + 1, source.find(';', at) - at - 1));
      if (name.starts_with('#')) continue;
      const auto entity = entities_.find(name);
      if (entity == entities_.end()) refuse_entity(name.c_str(), false);
      refuse_unknown_entities(std::exchange(entity->second, {}));  // once is enough
    }
  }

  Node& top_;
  Document& document_;
  const bool discard_whitespace_;
  const bool allows_type_;
  Node* current_ = &top_;
  Node* text_ = nullptr;  ///< the first text, or CDATA section, behind the last element or remark
  bool in_cdata_ = false;
  size_t levels_ = 0;
  size_t defaults_ = 0;
  size_t nodes_ = 0;
  size_t most_nodes_ = 0;
  bool has_type_ = false;
  bool in_type_ = false;
  size_t entity_count_ = 0;
  std::map<std::string, std::string> entities_{
      {"amp", ""}, {"lt", ""}, {"gt", ""}, {"quot", ""}, {"apos", ""}};
  std::string source_;  ///< what may be the beginning of a reference
  bool has_values_ = false;
  std::string last_word_;  ///< of a declaration
  Scope scope_;
  std::exception_ptr failure_;
  std::unique_ptr<XML_ParserStruct, FreeParser> parser_;
};

std::unique_ptr<Document> parse(std::string_view text, const ParseOptions& options) {
  auto document = std::make_unique<Document>();
  Builder(*document, options).read(text);
  return document;
}

OwnedNode parse_fragment(Document& document, std::string_view text, const ParseOptions& options) {
  OwnedNode fragment = document.fragment();
  Builder(*fragment, options).read(text);
  return fragment;
}

}  // namespace qvx::xml
