/*
 * Checks path traversal, namespace lookup, editing and dumping of XML nodes against small literal
 * documents. The fixture parses one shared text for each test and reduces a found element to a
 * short string, so an expectation names the element by its number. Tests that change the tree
 * check the written document afterwards. The dump tests collect the output that the callbacks
 * receive and compare its exact layout, including where long output is shortened or refused.
 */
#include "qvx/clsxutil_dom.h"
#include "qvx/clsxutil_dump.h"
#include "xml/xml_fixture.h"

using namespace qvx::xml_test;

namespace {

// The numbers in n follow document order. Both p and q stand for the namespace u, and names
// without a prefix are in d. The b with n='3' lies one level deeper than its siblings and has Id,
// not id.
constexpr char kText[] =
    "<r xmlns='d' xmlns:p='u' xmlns:q='u' id='1'>"
    "<a><b n='0'/><b n='1'/></a><a><b n='2'/><c><b n='3' Id='2'/></c></a>"
    "<p:b n='4' id='2'> \n<x> y </x></p:b></r>";

struct Navigation : testing::Test {
  // The traversal takes a path that ends with a null pointer, so one is appended here. An empty
  // path yields the start element itself.
  std::string at(std::vector<const char*> path) {
    path.push_back(nullptr);
    return number(clsxutil_XmlElemTraverse(nullptr, root, path.data()));
  }
  // Falls back to the element's name if it has no n, as for the root, and to "none" if nothing was
  // found.
  static std::string number(const qvx_xml_node* element) {
    const char* const value = element ? qvx_xml_attribute(element, "n") : nullptr;
    return value ? value : element ? qvx_xml_name(element) : "none";
  }

  OwnedDocument document = load(kText);
  qvx_xml_node* root = qvx_xml_first_child(document.get());
};

TEST_F(Navigation, FollowsPaths) {
  EXPECT_EQ("r", at({}));
  EXPECT_EQ("r", at({"r"}));
  EXPECT_EQ("1", at({"a", "b,1"}));
  // An index counts from zero over descendants in document order, not just children: in the second
  // a, b,0 is number 2 and b,1 is number 3 inside c.
  EXPECT_EQ("3", at({"a,1", "b,1"}));
  EXPECT_EQ("4", at({"p:b"}));
  EXPECT_EQ("none", at({"a,2", "b"}));
  EXPECT_EQ("none", at({"a,-1"}));
  const std::string too_long(1024, 'a');
  EXPECT_EQ("none", at({too_long.c_str()}));

  // The last member is the zero-based index, here the second a and then its second b. The p step
  // selects by the namespace u, whatever the prefix.
  const clsxutil_step a{"a", 1, "d", 1, 1}, b{"b", 1, "d", 1, 1}, p{"b", 1, "u", 1, 0}, end{};
  // A list of steps may end with an empty step, as here, or with a null pointer, as below.
  const clsxutil_step* const qualified[] = {&a, &b, &end};
  EXPECT_EQ("3", number(clsxutil_XmlElemTraverseNS(nullptr, root, qualified)));
  const clsxutil_step* const other[] = {&p, nullptr};
  EXPECT_EQ("4", number(clsxutil_XmlElemTraverseNS(nullptr, root, other)));
}

TEST_F(Navigation, ListsWhatTheLastStepMatches) {
  const std::string too_long(1024, 'a');
  // An index on the last step has no effect: b,7 still lists numbers 2 and 3. Earlier steps do use
  // theirs, so a,5 finds nothing. A plain b does not match p:b, which leaves four from the root.
  struct {
    std::vector<const char*> path;
    uint64_t result, count;
    const char* last;
  } const cases[] = {{{"a", "b", nullptr}, 0, 2, "1"},
                     {{"a,1", "b,7", nullptr}, 0, 2, "3"},
                     {{"b", nullptr}, 0, 4, "3"},
                     {{"a", "z", nullptr}, 10000, 0, "none"},
                     {{"a,5", "b", nullptr}, 10000, 0, "none"},
                     {{nullptr}, 10000, 0, "none"},
                     {{too_long.c_str(), nullptr}, 10009, 0, "none"}};
  for (const auto& [path, result, count, last] : cases) {
    // Neither variable is initialised, so the call has to set both even when it fails: a null list
    // and a count of 0.
    qvx_xml_list* list;
    uint64_t found;
    EXPECT_EQ(result, clsxutil_XmlElemListTraverse(nullptr, root, path.data(), &list, &found));
    EXPECT_EQ(count, found);
    EXPECT_EQ(last, list ? number(qvx_xml_list_item(list, count - 1)) : "none");
    if (list) {
      EXPECT_EQ(nullptr, qvx_xml_list_item(list, count));
    }
    // Runs for the null list of a failed call too. The call after it shows that both outputs are
    // optional and do not affect the result.
    qvx_xml_list_release(list);
    EXPECT_EQ(result, clsxutil_XmlElemListTraverse(nullptr, root, path.data(), nullptr, nullptr));
  }
}

TEST_F(Navigation, FindsIdentifiersAndNamespaces) {
  // The comparison respects case: number 3 comes first but has Id='2', so number 4 is found.
  EXPECT_EQ("4", number(clsxutil_XmlElemGetById(nullptr, root, "2")));
  EXPECT_EQ("none", number(clsxutil_XmlElemGetById(nullptr, root, "3")));
  // A declared ID type takes precedence over the name: the outer a has id='1' and comes first, yet
  // the b whose k is 1 is found. Without such a declaration, as in the next document, id counts by
  // its name.
  const OwnedDocument typed =
      load("<!DOCTYPE a [<!ATTLIST b k ID #IMPLIED>]><a id='1'><b n='0' k='2'/><b n='1' k='1'/></a>");
  EXPECT_EQ("1", number(clsxutil_XmlElemGetById(nullptr, typed.get(), "1")));
  const OwnedDocument untyped = load("<!DOCTYPE a><a><b n='2' id='1'/></a>");
  EXPECT_EQ("2", number(clsxutil_XmlElemGetById(nullptr, untyped.get(), "1")));

  // Of the two prefixes for u, the one declared first is used. The default namespace has no prefix
  // to build a name from, so d gives null.
  EXPECT_STREQ("p:x", clsxutil_GetQNameByHRef(nullptr, document.get(), "u", "x"));
  EXPECT_EQ(nullptr, clsxutil_GetQNameByHRef(nullptr, document.get(), "d", "x"));
  EXPECT_EQ(nullptr, clsxutil_GetQNameByHRef(nullptr, document.get(), "other", "x"));
  // The result is cut to 127 characters: 125 of the prefix, the colon and one letter of the local
  // name.
  EXPECT_EQ(std::string(125, 'p') + ":x",
            clsxutil_GetQName(nullptr, document.get(), std::string(130, 'p').c_str(), "xyz"));
  EXPECT_STREQ("u", clsxutil_GetNSURIFromPrefix(nullptr, root, "q"));
  // Only declarations on the element itself count, so the child does not see the q of its parent.
  EXPECT_EQ(nullptr, clsxutil_GetNSURIFromPrefix(nullptr, qvx_xml_first_child(root), "q"));
}

TEST_F(Navigation, RemovesWhiteSpace) {
  EXPECT_EQ(0u, clsxutil_RemoveWS(nullptr, root));
  // The text between p:b and x is only white space and goes. The spaces around y stay, as they are
  // part of a text with other characters.
  EXPECT_THAT(written(document.get()), testing::EndsWith("id=\"2\"><x> y </x></p:b></r>"));
}

// A text that a document cannot hold would make it unreadable, or change its meaning.
TEST_F(Navigation, SetsOnlyWhatCanBeWritten) {
  // The rows run in order on the same element. p:new is refused because q:new is already there and
  // both prefixes mean u, which would make one attribute appear twice.
  struct {
    const char *name, *value;
    uint64_t result;
  } const attributes[] = {{"id", "a\n\"<", 0},
                          {"q:new", "1", 0},
                          {"p:new", "2", 10000},
                          {"none:new", "1", 10000},
                          {"a b", "1", 10000},
                          {"a='' b", "1", 10000},
                          {"xmlns:p", "v", 10000},
                          {"xmlns", "v", 10000},
                          {"", "1", 10000},
                          {"1a", "1", 10000},
                          {"b", "\x01", 10000},
                          {"b", "\xed\xa0\x80", 10000},
                          {"b", "\xc0\x80", 10000},
                          {"\xc3\xa4", "\xf0\x9f\x98\x80", 0},
                          // Letters in today's XML, but not for the parser.
                          {"\xc4\xb2", "1", 10000},
                          {"q:\xf0\x90\x80\x80", "1", 10000},
                          {"q:", "1", 10000},
                          {":a", "1", 10000}};
  for (const auto& [name, value, result] : attributes) {
    EXPECT_EQ(result, qvx_xml_set_attribute(root, name, value)) << name << "=" << value;
  }
  EXPECT_EQ(0u, qvx_xml_set_text(root, "t\r<"));
  EXPECT_EQ(10000u, qvx_xml_set_text(root, "\xff"));
  EXPECT_EQ(10007u, qvx_xml_set_text(document.get(), "t"));
  const std::string text = written(document.get());
  EXPECT_THAT(text, testing::StartsWith(
                        "<r xmlns=\"d\" xmlns:p=\"u\" xmlns:q=\"u\" id=\"a&#10;&quot;&lt;\" q:new=\"1\" "
                        "\xc3\xa4=\"\xf0\x9f\x98\x80\"><a>"));
  EXPECT_THAT(text, testing::EndsWith("t&#13;&lt;</r>"));
  // Reading the text back must give the same document. That needs the references for line feed and
  // carriage return, since a parser would turn the plain characters into a space and a line feed.
  EXPECT_EQ(text, written(load(text).get()));
}

TEST_F(Navigation, DumpsNodes) {
  Traces traces;
  traces.separator = "";
  const OwnedDocument small = load("<p:a xmlns:p='u'>t</p:a>");
  clsxutil_DumpDomNode(&traces.callbacks, nullptr, qvx_xml_first_child(small.get()), 1, 2, 0);
  // A pattern is needed because the node's address differs between runs.
  EXPECT_THAT(traces.text, testing::MatchesRegex(R"(
  NODE @0x[0-9a-f]+ p:a, level 1, has 1 child 
             Type: XMLDOM_ELEM
            QName: "p:a"
           Prefix: "p"
            Local: "a"
               NS: "u"
            Value: null

      NODE p:a ATTRIBUTES: 

                    QName: "xmlns:p"
                    Value: "u"
                       NS: "http://www.w3.org/2000/xmlns/"
                    Local: "p"
                   Prefix: "xmlns"
                    Spec\?: yes

     NODE @0x[0-9a-f]+ #text, level 2, childless 
                Type: XMLDOM_TEXT
               QName: "#text"
              Prefix: null
               Local: null
                  NS: null
               Value: "t"
)"));
  traces.text.clear();
  // The element takes 3 + 10233 + 4 = 10240 characters, the size named in the message that
  // replaces the dump.
  clsxutil_DumpXmlText(&traces.callbacks, nullptr, load("<a>" + std::string(10233, 'b') + "</a>").get(), 1,
                       0);
  EXPECT_EQ("<!-- Error: dumping error 10009, reqsize: 10240 -->\n", traces.text);
  EXPECT_STREQ("XMLDOM_CPEND", clsxutil_DomNodeTypeName(22));
  EXPECT_STREQ("???", clsxutil_DomNodeTypeName(23));
}

TEST(HexDump, ShortensRepeatedLines) {
  Traces traces;
  clsxutil_HexDump(&traces.callbacks, 0x10, "0123456789abcde\xff\nxyz", 20, 0);
  EXPECT_EQ(
      "00000010  30 31 32 33 34 35 36 37  38 39 61 62 63 64 65 ff  0123456789abcde.\n|"
      "00000020  0a 78 79 7a                                       .xyz\n|",
      traces.text);
  traces.separator = "";
  // Counts the output lines for a block of bytes.
  const auto lines = [&](const std::string& bytes) {
    traces.text.clear();
    clsxutil_HexDumpRuns(&traces.callbacks, 0, bytes.data(), bytes.size(), 0);
    return std::count(traces.text.begin(), traces.text.end(), '\n');
  };
  // 256 bytes make 16 rows: three are shown, 11 are replaced by one line, and the last two follow,
  // from e0 on. The 7 rows of 111 bytes are all shown.
  EXPECT_EQ(6, lines(std::string(256, '\0')));
  EXPECT_THAT(traces.text, testing::HasSubstr("........  .. ..  11 lines omitted\n000000e0  00 "));
  EXPECT_EQ(7, lines(std::string(111, '\0')));
  // The 2 + 7 + 2 rows give 11 lines, so seven equal rows are not shortened in the middle of other
  // data either.
  EXPECT_EQ(11, lines("0123456789abcdef0123456789abcdef" + std::string(112, '\0') +
                      "0123456789abcdef0123456789abcdef"));
}

}  // namespace
