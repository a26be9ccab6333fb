/*
 * Holds the canonical form to three measures: the slow CanonicalModel on random documents, fixed
 * rows of expected bytes, and the output of xmllint. The remaining tests call the C interface for
 * sets of nodes, texts handed to the caller and a limit on size. canonical() serves both the rows
 * and the comparison with xmllint: it loads a text, writes its canonical form into a buffer and
 * returns that or, on failure, the result code as text.
 */
#include "xml/canonical.h"

#include <fstream>
#include <map>
#include <random>

#include "platform/xml/parser.h"
#include "qvx/clsxc14n.h"
#include "qvx/clsxutil_dom.h"
#include "support/temp_dir.h"
#include "xml/canonical_model.h"
#include "xml/xml_fixture.h"

using namespace qvx;
using namespace qvx::xml_test;

namespace {

/// Random documents of few names and namespaces, so that all kinds of redeclaration occur.
class Generator {
 public:
  // The standard fixes the numbers of mt19937, so the seed in a failure message brings the same
  // choices back.
  explicit Generator(uint32_t seed) : random_(seed) {}

  size_t below(size_t limit) { return random_() % limit; }

  // Builds an element with up to three children on each level until the depth reaches 0. The scope
  // is passed by value, so declarations reach descendants but not siblings. name() uses a prefix
  // only when it is in scope, which keeps undeclared prefixes out of the text.
  std::string element(int depth, std::map<std::string, std::string> scope) {
    std::string declarations;
    for (const std::string prefix : {"", "p", "q"}) {
      if (below(4) != 0) continue;
      const char* const uris[] = {"u", "v", ""};
      // Only the default namespace may be undeclared; an empty URI for a prefix is an error in XML
      // namespaces 1.0.
      const std::string uri = uris[below(prefix.empty() ? 3 : 2)];
      declarations += " xmlns" + (prefix.empty() ? "" : ":" + prefix) + "='" + uri + "'";
      scope[prefix] = uri;
    }
    const auto name = [&](const char* local) {
      const char* const prefixes[] = {"", "p", "q"};
      const std::string prefix = prefixes[below(3)];
      return prefix.empty() || !scope.contains(prefix) ? std::string(local) : prefix + ":" + local;
    };
    const std::string tag = name("a");
    std::string text = "<" + tag + declarations;
    if (below(3) == 0) text += " " + name("b") + "='1'";
    if (below(3) == 0) text += " " + name("c") + "='2'";
    // The value is the depth, so the output shows from which level an inherited attribute was
    // taken.
    if (below(4) == 0)
      text += " xml:" + std::string(below(2) ? "lang" : "base") + "='" + std::to_string(depth) + "'";
    text += ">";
    for (size_t i = depth > 0 ? below(4) : 0; i > 0; --i) text += element(depth - 1, scope);
    return text + "t</" + tag + ">";
  }

 private:
  std::mt19937 random_;
};

TEST(Canonical, FollowsItsRulesOnRandomDocuments) {
  for (uint32_t seed = 0; seed < 3000; ++seed) {
    Generator generator(seed);
    const std::string text = generator.element(4, {});
    const auto document = xml::parse(text);
    std::vector<const xml::Node*> nodes, roots;
    for (const xml::Node* node = document.get(); node; node = node->next_below(document.get())) {
      nodes.push_back(node);
      // Attributes need their own entries, as choose() looks nodes up with at(), which throws for
      // a missing one.
      for (const xml::Node* a = node->first_attribute(); a; a = a->next()) nodes.push_back(a);
    }
    // One to three roots, possibly the same one twice or one inside another.
    for (size_t i = generator.below(3); i < 3; ++i) roots.push_back(nodes[generator.below(nodes.size())]);
    std::map<const xml::Node*, bool> chosen;
    for (const xml::Node* node : nodes) chosen[node] = generator.below(3) != 0;
    const auto choose = [&](const xml::Node& node) { return chosen.at(&node); };
    // The whole document, the roots, and about two thirds of the nodes at random. The last can
    // leave elements without their parents and attributes without their elements.
    const Selection selections[] = {Selection(), Selection(roots), Selection(choose)};

    CanonicalForm form;
    form.exclusive = generator.below(2);
    // "xml" and "other" add nothing to the output: the model passes over the first, and the second
    // is never declared.
    const char* const prefixes[] = {"p", "q", "#default", "xml", "other"};
    for (const char* prefix : prefixes) {
      if (generator.below(3) == 0) form.prefixes.push_back(prefix);
    }
    for (const Selection& selection : selections) {
      ASSERT_EQ(CanonicalModel(*document, form, selection).text, canonical_text(*document, form, selection))
          << text << " seed " << seed << " exclusive " << form.exclusive << " selection "
          << (&selection - selections) << " prefixes " << testing::PrintToString(form.prefixes);
    }
  }
}

struct Row {
  const char* text;
  bool exclusive;
  const char* expected;
  std::vector<const char*> prefixes = {};
  const char* element = nullptr;  ///< written instead of the document
  bool comments = false;
};

std::string canonical(const Row& row) {
  const OwnedDocument document = load(row.text);
  const char* const path[] = {row.element, nullptr};
  // The path is a list of names closed by a null pointer. With no element named, a null node
  // stands for the whole document.
  const qvx_xml_node* const node =
      row.element ? clsxutil_XmlElemTraverse(nullptr, document.get(), path) : nullptr;
  clsxarray* prefixes;
  clsxarray_Create(kCallbacks, 0, &prefixes);
  for (const char* prefix : row.prefixes) clsxarray_Append(prefixes, const_cast<char*>(prefix));
  clsxbuf buf;
  clsxbuf_Create(kCallbacks, 0, 0, &buf);
  const uint64_t result = clsxc14n_DocC14NNode(kCallbacks, nullptr, document.get(), row.exclusive, prefixes,
                                               row.comments, node, &buf);
  const std::string text = result ? std::to_string(result) : std::string(buf.buf_clsxbuf, buf.curlen_clsxbuf);
  clsxbuf_Free(&buf);
  // The entries are string literals, so no function to free them is passed.
  clsxarray_Free(prefixes, nullptr);
  return text;
}

// Escapes are written without a semicolon, so '&' becomes "&amp". In text, '>' is escaped; in
// attributes it stays, but quotes, tabs and line feeds are escaped. The inclusive form fails with
// 10001 when a declared URI has a slash before any colon, as in /x or x/y:z, whereas x and x:/y
// pass. The exclusive form accepts x/y:z on a prefix that nothing uses.
TEST(Canonical, KeepsTheBytesThatSignaturesRestOn) {
  const Row rows[] = {
      {"<a>&amp;&lt;&gt;\"&#13;\t</a>", false, "<a>&amp&lt&gt\"&#xD\t</a>"},
      {"<a b='\"&#9;&gt;&lt;&amp;&#10;&#13;'/>", false, "<a b=\"&quot&#x9>&lt&amp&#xA&#xD\"></a>"},
      // Character references were kept as text once, and then written with an escaped ampersand.
      {"<a>&amp;#65;</a>", false, "<a>&amp#65;</a>"},
      {"<a>\n<![CDATA[<b>]]>c</a>", false, "<a>\n&ltb&gtc</a>"},
      {"<?xml version='1.0'?>\n<!--c--><?p  d?><?q?><a><?r?><!--c--></a><?s?><!--c-->", false,
       "<?p d?>\n<?q?>\n<a><?r?></a>\n<?s?>"},
      {"<!--c--><a><!--c--></a><!--c-->", false, "<!--c-->\n<a><!--c--></a>\n<!--c-->", {}, nullptr, true},

      // Without a default namespace in scope each element of a part of a document says so.
      {"<r xmlns:p='u'><b><c/></b></r>",
       false,
       "<b xmlns=\"\" xmlns:p=\"u\"><c xmlns=\"\"></c></b>",
       {},
       "b"},
      {"<r xmlns='u'><b><c/></b></r>", false, "<b xmlns=\"u\"><c></c></b>", {}, "b"},
      {"<r xmlns='u'><b xmlns=''/></r>", false, "<b xmlns=\"\"></b>", {}, "b"},
      {"<r xmlns='u'><s xmlns=''><b xmlns:p='u'/></s></r>", false, "<b xmlns:p=\"u\"></b>", {}, "b"},
      // A prefix that is used between declaration and redeclaration counts as unknown.
      {"<p:a xmlns:p='u'><p:b><c><d xmlns:p='u'/></c></p:b></p:a>", false,
       "<p:a xmlns:p=\"u\"><p:b><c><d xmlns:p=\"u\"></d></c></p:b></p:a>"},
      {"<r xml:lang='e' xml:base='1'><s xml:lang='f'><b xml:space='default' c='1'/></s></r>",
       false,
       "<b xmlns=\"\" c=\"1\" xml:base=\"1\" xml:lang=\"f\" xml:space=\"default\"></b>",
       {},
       "b"},

      {"<a xmlns='X'><b c='1'/><b/></a>", true, "<a xmlns=\"X\"><b xmlns=\"\" c=\"1\"></b><b></b></a>"},
      {"<p:a xmlns:p='u'><b><p:c/></b></p:a>", true,
       "<p:a xmlns:p=\"u\"><b><p:c xmlns:p=\"u\"></p:c></b></p:a>"},
      {"<p:a xmlns:p='u' xmlns:q='v'><b><p:c/></b></p:a>",
       true,
       "<p:a xmlns:p=\"u\" xmlns:q=\"v\"><b><p:c></p:c></b></p:a>",
       {"p", "q", "none", "xml"}},
      {"<a><b/></a>", true, "<a xmlns=\"\"><b></b></a>", {"#default"}},
      {"<a xmlns='u'><b/></a>", true, "<a xmlns=\"u\"><b xmlns=\"\"></b></a>", {"#default"}},
      {"<a xml:lang='e'><b xml:lang='f'/></a>", true,
       "<a xmlns:xml=\"http://www.w3.org/XML/1998/namespace\" xml:lang=\"e\"><b xml:lang=\"f\"></b></a>"},

      {"<a xmlns='/x'/>", false, "10001"},
      {"<a xmlns:p='x/y:z'/>", false, "10001"},
      {"<a xmlns:p='x/y:z'/>", true, "<a></a>"},
      {"<a xmlns='x' xmlns:p='x:/y'/>", false, "<a xmlns=\"x\" xmlns:p=\"x:/y\"></a>"},
  };
  for (const Row& row : rows) EXPECT_EQ(row.expected, canonical(row)) << row.text;
}

std::string output_of(const std::string& command) {
  std::string output;
  FILE* const pipe = ::popen(command.c_str(), "r");
  // Kept as an int until it is compared, since a byte 0xFF held in a char could pass for EOF.
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += char(c);
  // A missing program fails here too, as the shell then ends with 127.
  EXPECT_EQ(0, ::pclose(pipe));
  return output;
}

// Where the published recommendations are followed, another program must write the same.
TEST(Canonical, EqualsTheRecommendations) {
  const TempDir folder;
  const std::string file = folder.path() + "/document";
  // None of these contains a character that must be escaped, because the escapes in the rows above
  // differ from the recommendations.
  const char* const both[] = {
      "<a/>",
      "<?xml version='1.0' encoding='UTF-8'?>\n<!-- b -->\n<?i  d ?>\n<a  >\r\n <b></b >\t</a "
      ">\n<!--e-->\n<?i?>\n",
      "<a c='3' b='2' xmlns:q='urn:u' xmlns:p='urn:v' p:b='5' q:c='4' q:b='6'><p:x/></a>",
      "<p:a xmlns:p='urn:u'><p:b xmlns:p='urn:v'><p:c xmlns:p='urn:u'/></p:b></p:a>",
      "<a xmlns='urn:u'><b xmlns=''><c/></b><b xmlns='urn:v'/><b xmlns='urn:u'/></a>",
      "<a><![CDATA[ b ]]>\xc3\xa4&#228;&#x20AC;</a>",
      "<!DOCTYPE a [<!ATTLIST a b CDATA 'd' e NMTOKENS 'z'><!ENTITY t 'text'>]><a e=' x  y '>&t;</a>",
  };
  // In the exclusive form these part from the recommendations: an unprefixed attribute below an
  // inherited default adds an empty declaration, and xml:lang brings one for the xml prefix.
  const char* const inclusive[] = {
      "<a xmlns='urn:u' xmlns:p='urn:v' b='1'><c d='1' xmlns:q='urn:w'/><c xmlns:p='urn:v' "
      "xmlns='urn:u'/></a>",
      "<a xml:lang='e' xmlns:xml='http://www.w3.org/XML/1998/namespace'><b xml:lang='f'/></a>",
  };
  const auto check = [&](const char* text, bool exclusive) {
    // The temporary stream closes at the end of this statement, so the file is complete before
    // xmllint reads it.
    std::ofstream(file) << text;
    const std::string other =
        output_of("xmllint " + std::string(exclusive ? "--exc-c14n " : "--c14n ") + file);
    EXPECT_EQ(other, canonical({text, exclusive, "", {}, nullptr, true}));
  };
  for (const char* text : both) check(text, false), check(text, true);
  for (const char* text : inclusive) check(text, false);
}

TEST(Canonical, WritesSetsOfNodes) {
  const OwnedDocument document = load("<r><a>1<b/></a><a>2</a><c>3</c></r>");
  qvx_xml_node* const root = qvx_xml_first_child(document.get());
  clsxarray* nodes;
  clsxbuf buf;
  clsxarray_Create(kCallbacks, 0, &nodes);
  clsxbuf_Create(kCallbacks, 0, 0, &buf);
  // An empty set succeeds with no text; it does not stand for the whole document.
  EXPECT_EQ(0u, clsxc14n_DocC14NNodeSet(kCallbacks, nullptr, document.get(), 1, nullptr, 0, nodes, &buf));
  EXPECT_STREQ("", buf.buf_clsxbuf);
  // Put in against document order, the text 2 before the first a; the output follows the document.
  clsxarray_Append(nodes, qvx_xml_first_child(qvx_xml_next_sibling(qvx_xml_first_child(root))));
  clsxarray_Append(nodes, qvx_xml_first_child(root));
  EXPECT_EQ(0u, clsxc14n_DocC14NNodeSet(kCallbacks, nullptr, document.get(), 1, nullptr, 0, nodes, &buf));
  EXPECT_STREQ("<a>1<b></b></a>2", buf.buf_clsxbuf);

  const auto no_texts = [](qvx_xml*, const qvx_xml_node* node, void*) -> uint32_t {
    return qvx_xml_type(node) != QVX_XML_TEXT;
  };
  // The calls add to the buffer, so the earlier text stays in front of the new one.
  EXPECT_EQ(0u,
            clsxc14n_DocC14NEx(kCallbacks, nullptr, document.get(), 1, nullptr, 0, no_texts, 2, nodes, &buf));
  EXPECT_STREQ("<a>1<b></b></a>2<r><a><b></b></a><a></a><c></c></r>", buf.buf_clsxbuf);
  clsxarray_Free(nodes, nullptr);
  clsxbuf_Free(&buf);
}

TEST(Canonical, HandsOutATextOfItsOwn) {
  const OwnedDocument document = load("<x xmlns:a='u' xmlns:b='v' xmlns:c='w'/>");
  struct {
    const qvx_xml_node* document;
    const char* prefixes;
    const char* expected;
  } const cases[] = {{document.get(), "a,,b", "<x xmlns:a=\"u\" xmlns:b=\"v\"></x>"},
                     {document.get(), nullptr, "<x></x>"},
                     {nullptr, nullptr, ""}};
  for (const auto& [from, prefixes, expected] : cases) {
    char* text;
    // a and b are declared because they are listed, while c is neither listed nor used. Even the
    // empty text of a null document is the caller's to free.
    EXPECT_EQ(0u, clsxc14n_DocC14N(kCallbacks, nullptr, from, 1, prefixes, 0, 1, 1, &text));
    EXPECT_STREQ(expected, text);
    clsxutil_Free(kCallbacks, text);
  }
  char* text;
  // The temporary document lives until the call has returned. On failure the pointer is set to
  // null, so there is nothing to free.
  EXPECT_EQ(0u,
            clsxc14n_DocC14N(kCallbacks, nullptr, load("<a xmlns='/b'/>").get(), 0, nullptr, 0, 0, 0, &text));
  EXPECT_EQ(nullptr, text);
}

// Each element repeats the declaration that it uses.
TEST(Canonical, RefusesEndlessTexts) {
  const auto result = [](size_t uri_length, size_t elements) {
    std::string text = "<r xmlns:p='" + std::string(uri_length, 'u') + "'>";
    for (size_t i = 0; i < elements; ++i) text += "<p:a/>";
    const OwnedDocument document = load(text + "</r>");
    clsxbuf buf;
    clsxbuf_Create(kCallbacks, 0, 0, &buf);
    const uint64_t result =
        clsxc14n_DocC14NNode(kCallbacks, nullptr, document.get(), 1, nullptr, 0, nullptr, &buf);
    clsxbuf_Free(&buf);
    return result;
  };
  // Each p:a takes 22 characters besides the URI, so this writes about 12.2 million from an input
  // of 0.6 million.
  EXPECT_EQ(CLSXERR_OK, result(100, 100'000));
  // Here about 20 million would come from an input of 0.1 million, and the call refuses.
  EXPECT_EQ(CLSXERR_MEMORY, result(100'000, 200));
}

}  // namespace
