/*
 * Checks the loading of XML into a tree and the way back to text. Documents and fragments are
 * parsed, written out again and compared, also after cloning or after moving nodes into another
 * document. Malformed text and entities that expand too far must give a fixed error number, a null
 * document and a trace. Further tests cover buffer sizes, escaping, the caller's mutex and failing
 * allocations. Nodes from the C interface are released by hand unless an OwnedDocument holds them.
 */
#include <pthread.h>

#include "platform/xml/parser.h"
#include "qvx/clsxutil_dom.h"
#include "support/short_of_memory.h"
#include "xml/xml_fixture.h"

using namespace qvx::xml_test;

namespace {

struct Case {
  std::string text;
  uint32_t error;
};

std::string levels(size_t count) { return repeated(count, "<a>") + repeated(count, "</a>"); }

// Each entity refers to the one before it. A count of 3 gives e0 = 'x', e1 = '&e0;' and e2 =
// '&e1;', and the body uses e2. The text stays small while the depth of expansion equals the
// count.
std::string nested_entities(int count) {
  std::string text = "<!DOCTYPE a [<!ENTITY e0 'x'>";
  for (int i = 1; i < count; ++i) {
    text += "<!ENTITY e" + std::to_string(i) + " '&e" + std::to_string(i - 1) + ";'>";
  }
  return text + "]><a>&e" + std::to_string(count - 1) + ";</a>";
}

TEST(Loading, RefusesWhatIsNoSoundDocument) {
  // Ten characters, multiplied by ten in each of the eleven further entities. Expanding e11 would
  // give 10^12 characters from a few hundred bytes of text.
  std::string laughs = "<!DOCTYPE a [<!ENTITY e0 '0123456789'>";
  for (int i = 1; i < 12; ++i) {
    laughs += "<!ENTITY e" + std::to_string(i) + " '";
    for (int j = 0; j < 10; ++j) laughs += "&e" + std::to_string(i - 1) + ";";
    laughs += "'>";
  }
  // The same growth through a default attribute: with a name or a value of 100,000 characters, the
  // 1000 elements would take 100 million.
  const auto with_default = [](const std::string& name, const std::string& value) {
    return "<!DOCTYPE a [<!ATTLIST b " + name + " CDATA '" + value + "'>]><a>" + repeated(1000, "<b/>") +
           "</a>";
  };
  const std::string long_text(100'000, 'x');
  // Left open so that the body can use e a chosen number of times, with 1000 elements for each
  // use.
  const std::string elements = "<!DOCTYPE a [<!ENTITY e '" + repeated(1000, "<b/>") + "'>]><a>";
  // An entity without a declaration gives 226, even if an external subset that is not loaded might
  // have declared it. One declared as external gives 223. Nesting that is too deep gives 286, and
  // expansion beyond the bounds 252.
  const Case cases[] = {
      {"", 202},
      {"<a>", 229},
      {"<a></b>", 225},
      {"<a/><b/>", 245},
      {"<a b='1' b='2'/>", 224},
      {"<a xmlns:p='u' xmlns:q='u' p:b='1' q:b='2'/>", 224},
      {"<p:a/>", 234},
      {"<a p:b=''/>", 234},
      {"<a xmlns:p=''/>", 234},
      {"<a xmlns:xml='u'/>", 209},
      {"<a:b:c xmlns:a='u'/>", 231},
      {"<a>&b;</a>", 226},
      {"<a>\x01</a>", 204},
      {"<a>\xc3</a>", 204},
      {"<!DOCTYPE a SYSTEM 'file:///etc/passwd'><a>&b;</a>", 226},
      // Where something else might declare an entity, it is unknown all the same.
      {"<!DOCTYPE a SYSTEM 'x'><a c='1&b;2'/>", 226},
      {"<!DOCTYPE a [<!ENTITY % p SYSTEM 'x'>%p;]><a c='1&b;2'/>", 226},
      {"<!DOCTYPE a SYSTEM 'x' [<!ENTITY d '&b;'>]><a c='&d;'/>", 226},
      {"<!DOCTYPE a SYSTEM 'x' [<!ENTITY d '<e c=\"&b;\"/>'>]><a>&d;</a>", 226},
      {"<!DOCTYPE a SYSTEM 'x' [<!ATTLIST a c CDATA '1&b;2'>]><a/>", 226},
      {"<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>", 223},
      {"<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a c='&b;'/>", 223},
      {levels(1001), 286},
      {levels(100'000), 286},
      {laughs + "]><a>&e11;</a>", 252},
      {nested_entities(100'000), 252},
      {with_default("x", long_text), 252},
      {with_default(long_text, "x"), 252},
      {elements + repeated(12, "&e;") + "</a>", 252},
  };
  for (const auto& [text, error] : cases) {
    Traces traces;
    qvx_xml_node* document;
    uint32_t found = 0;
    const uint64_t result = clsxutil_XmlLoadDom(&traces.callbacks, nullptr, 0, nullptr, nullptr, nullptr,
                                                text.data(), uint32_t(text.size()), 0, &found, &document);
    EXPECT_EQ(error, found) << text.substr(0, 100);
    // Empty text has a status of its own; the other cases share the general parse failure.
    EXPECT_EQ(error == 202 ? 10005u : 10006u, result);
    // A refused text must not leave a partial document behind.
    EXPECT_EQ(nullptr, document);
  }
  // Counterparts that still load. Ten uses of e make 10,000 elements where twelve were refused,
  // 50,000 elements written out are fine because they are not expanded, and 1000 levels pass where
  // 1001 did not.
  load(elements + repeated(10, "&e;") + "</a>");
  load("<a>" + repeated(50'000, "<b/>") + "</a>");
  load(levels(1000));
  load(nested_entities(1000));
}

// What is written reads back as the same document.
TEST(Loading, WritesWhatItReads) {
  // The pairs show what changes on the way. The document type is dropped, but its default
  // attributes are added after the given ones. Entities are replaced, and CDATA becomes escaped
  // text. The declared encoding is kept as a name only: under ISO-8859-1 the two bytes of a UTF-8
  // character come out unchanged.
  const std::pair<std::string, std::string> cases[] = {
      {"<a/>", "<a/>"},
      {"<?xml version='1.0'?>\n<a />", "<?xml version=\"1.0\" encoding=\"UTF-8\"?><a/>"},
      {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xc3\xa4</a>",
       "<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><a>\xc3\xa4</a>"},
      {"<p:a xmlns:p='u' xmlns='v' p:c=\"'\" b='\"'><b/>t<!-- c --><?i d?></p:a>",
       "<p:a xmlns:p=\"u\" xmlns=\"v\" p:c=\"'\" b=\"&quot;\"><b/>t<!-- c --><?i d?></p:a>"},
      {"<a b='&lt;&#9;&#10;&#13;'>x &amp; &lt;&#13;\n\t&gt;</a>",
       "<a b=\"&lt;&#9;&#10;&#13;\">x &amp; &lt;&#13;\n\t&gt;</a>"},
      {"<a><![CDATA[<&]]>&#65;</a>", "<a>&lt;&amp;A</a>"},
      {"<!DOCTYPE a [<!ENTITY e 'x<b/>'>]><a>1&e;&e;2</a>", "<a>1x<b/>x<b/>2</a>"},
      {"<!DOCTYPE p:a SYSTEM 'x' [<!-- c --><?i d?><!ENTITY e '&lt;'><!ATTLIST p:a b CDATA 'x&e;' xmlns:p "
       "CDATA 'u'>]><!--c--><p:a c='&e;&#65;'/>",
       "<!--c--><p:a c=\"&lt;A\" b=\"x&lt;\" xmlns:p=\"u\"/>"},
  };
  for (const auto& [text, expected] : cases) {
    const OwnedDocument document = load(text);
    EXPECT_EQ(expected, written(document.get()));
    qvx_xml_node* copy;
    ASSERT_EQ(0u, clsxutil_XmlDomDeepCloneNode(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr,
                                               document.get(), nullptr, &copy));
    // The clone must write the same text as the original, so nothing gets lost in copying.
    EXPECT_EQ(expected, written(copy));
    qvx_xml_release(copy);
  }
  // With the flag set, text made of white space alone is dropped, while " b " keeps its blanks.
  EXPECT_EQ("<a> b <c/></a>", written(load("<a> b <c>\n</c>\n</a>", true).get()));
}

// Whoever reads the first text has all of it.
TEST(Loading, JoinsTextToOneNode) {
  // Text, entities and CDATA sections next to each other become one node, and elements, comments
  // and instructions separate them. Blank text between sections is joined too, but before the
  // first section or after the last it stays a node of its own.
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"one\ntwo &amp; three\n&#52;", {"one\ntwo & three\n4"}},
      {"one<![CDATA[ & two]]>", {"one & two"}},
      {"<![CDATA[one]]><![CDATA[ ]]> <![CDATA[&]]> two ", {"one  & two "}},
      {"one<b/><![CDATA[two]]><!--c-->three<?do it?><![CDATA[four]]>",
       {"one", "<b>", "two", "c", "three", "it", "four"}},
      {"\n <![CDATA[one]]>\n", {"\n ", "one", "\n"}},
  };
  for (const auto& [text, expected] : cases) {
    const OwnedDocument document = load("<a>" + std::string(text) + "</a>");
    std::vector<std::string> found;
    // The first child of the document is its root element, whose children are the ones listed.
    const qvx_xml_node* child = qvx_xml_first_child(qvx_xml_first_child(document.get()));
    for (; child; child = qvx_xml_next_sibling(child)) {
      found.push_back(qvx_xml_type(child) == QVX_XML_ELEMENT ? "<b>" : qvx_xml_value(child));
    }
    EXPECT_EQ(expected, found) << text;
  }
}

TEST(Loading, TracesWhatItRefuses) {
  Traces traces;
  qvx_xml_node* document;
  // 3 + 87 = 90 bytes, the length passed below.
  const std::string text = "<a>" + std::string(87, 'b');
  // The place for the error number may be null; the number still appears in the trace.
  EXPECT_EQ(10006u, clsxutil_XmlLoadDom(&traces.callbacks, nullptr, 0, nullptr, nullptr, nullptr, text.data(),
                                        90, 0, nullptr, &document));
  const std::string f = "clsxutil_XmlLoadDom: ";
  EXPECT_EQ(f + "Presk api clsxutil_XmlLoadDom failed\n|" + f + "Presk error code : 229\n|" + f +
                "XML text failed to parse: |" + f + text + "[cont]|",
            traces.text);
  traces.text.clear();
  const OwnedDocument sound = load("<a>" + std::string(123, 'b') + "</a>");
  clsxutil_Txml(&traces.callbacks, nullptr, nullptr, 0, nullptr, "label", sound.get(), 1, 0);
  // Written text is traced in pieces of 64 characters: "<a>" with 61 letters, then the other 62
  // with "</", then the rest. Each piece but the last ends in "[cont]", even where that splits a
  // tag.
  EXPECT_EQ("label:|<a>" + std::string(61, 'b') + "[cont]|" + std::string(62, 'b') + "</[cont]|a>|",
            traces.text);
}

// Collects the errors reported through the handler. The function is static because the handler is
// a plain function pointer, and it finds its object through the first argument.
struct Heard {
  std::string text;
  static void hear(void* heard, const char* message, uint32_t error) {
    static_cast<Heard*>(heard)->text += std::to_string(error) + " " + message;
  }
};

TEST(Loading, ReadsFragments) {
  const OwnedDocument document = load("<a/>");
  Traces traces;
  Heard heard;
  qvx_xml* const xml = qvx_xml_create(Heard::hear, &heard);
  // The encoding is a parameter and does convert: the byte e4 in ISO-8859-1 becomes c3 a4. A null
  // text counts as an empty one, and an unknown encoding fails like malformed text.
  struct {
    const char *text, *encoding, *expected;
    uint64_t result;
    uint32_t error;
  } const cases[] = {{"<p:b xmlns:p='u' p:c='1'>t<!--c--></p:b>", "UTF-8",
                      "<p:b xmlns:p=\"u\" p:c=\"1\">t<!--c--></p:b>", 0, 0},
                     {"<b>\xe4</b>", "ISO-8859-1", "<b>\xc3\xa4</b>", 0, 0},
                     {"", "UTF-8", nullptr, 10005, 202},
                     {nullptr, "UTF-8", nullptr, 10005, 202},
                     {"<b>", "UTF-8", nullptr, 10006, 229},
                     {"<b/>", "klingon", nullptr, 10006, 281}};
  for (const auto& [text, encoding, expected, result, error] : cases) {
    qvx_xml_node* fragment;
    uint32_t found;
    heard.text.clear();
    EXPECT_EQ(result, clsxutil_Text2Frag(xml, &traces.callbacks, document.get(), text, encoding, 0, &fragment,
                                         &found));
    EXPECT_EQ(error, found);
    EXPECT_EQ(result != 0, fragment == nullptr);
    // The handler hears the same number that the call returns, and nothing at all when the call
    // succeeds.
    EXPECT_EQ(result != 0, heard.text.starts_with(std::to_string(error) + " "));
    if (expected) {
      EXPECT_EQ(expected, written(fragment));
    }
  }
  qvx_xml_destroy(xml);
}

// The source of a tag comes in pieces then. Searching all of it at each one would take many minutes.
TEST(Loading, FindsUnknownEntitiesInAnyEncoding) {
  const OwnedDocument document = load("<a/>");
  const auto error_of = [&](const std::string& value) {
    const std::string text = "<!DOCTYPE a SYSTEM 'x'><a b='" + value + "'/>";
    qvx_xml_node* fragment;
    uint32_t error;
    clsxutil_Text2Frag(nullptr, kCallbacks, document.get(), text.c_str(), "ISO-8859-1", 0, &fragment, &error);
    return error;
  };
  const std::string first_piece(1018, 'x');
  // The ten lengths shift the reference by one byte at a time, so that the end of a piece near
  // there cuts it at different places.
  for (size_t length = first_piece.size() - 9; length <= first_piece.size(); ++length) {
    EXPECT_EQ(226u, error_of(first_piece.substr(0, length) + "&lt;&b;>")) << length;
  }
  // 255 references of 4 bytes and 4 more characters make 1024 bytes, repeated 12,000 times: about
  // 12 million in a single tag. The ">" signs are legal inside the value and must not be taken for
  // its end.
  EXPECT_EQ(0u, error_of(first_piece + repeated(12'000, repeated(255, "&lt;") + ">>>>")));
}

TEST(Loading, MeasuresTexts) {
  const OwnedDocument document = load("<a b='1'><c/></a>");
  const qvx_xml_node* const root = qvx_xml_first_child(document.get());
  char buffer[18];
  uint64_t size = 17;
  // The text has 17 characters and needs 18 bytes with the final zero. The size that was too small
  // is left as it was.
  EXPECT_EQ(10009u, clsxutil_XML2Text(kCallbacks, nullptr, root, buffer, &size));
  EXPECT_EQ(17u, size);
  size = 18;
  EXPECT_EQ(0u, clsxutil_XML2Text(kCallbacks, nullptr, root, buffer, &size));
  EXPECT_STREQ("<a b=\"1\"><c/></a>", buffer);
  EXPECT_EQ(10003u, clsxutil_XML2Text(kCallbacks, nullptr, root, buffer, nullptr));
  uint32_t has_children;
  size = 18;
  EXPECT_EQ(0u, clsxutil_Node2Text(kCallbacks, nullptr, root, buffer, &size, &has_children));
  // Gives the start tag alone; the children are merely reported.
  EXPECT_STREQ("<a b=\"1\">", buffer);
  EXPECT_EQ(1u, has_children);

  // A limit of 0 means none. Without a hint, 145 is enough and 144 is not, which is 17 + 128; with
  // a hint of 100 the bound is 228, again 128 more. The largest hint must not overflow: it works
  // without a limit and is refused with one.
  struct {
    uint64_t hint, limit, result;
  } const cases[] = {{0, 0, 0},     {0, 145, 0},        {0, 144, 10009},
                     {1, 130, 0},   {100, 227, 10009},  {100, 228, 0},
                     {1, 1, 10009}, {UINT64_MAX, 0, 0}, {UINT64_MAX, 200, 10009}};
  for (const auto& [hint, limit, result] : cases) {
    char* text;
    uint64_t length;
    EXPECT_EQ(result, clsxutil_XML2TextAlloc(kCallbacks, nullptr, root, hint, limit, &text, &length))
        << hint << " " << limit;
    // The length leaves out the final zero and is set to 0 on failure.
    EXPECT_EQ(result ? 0u : 17u, length);
    if (text) clsxutil_Free(kCallbacks, text);
  }
}

TEST(Loading, EstimatesEscapedTexts) {
  // The second number is an estimate from above, not the exact size: "a1 _" counts as 14 although
  // its last number, 0, says that nothing has to be escaped. A null text counts as an empty one.
  struct {
    const char* text;
    uint32_t length, encoded, needed;
  } const cases[] = {{"", 0, 0, 0},   {nullptr, 0, 0, 0},    {"a1 _", 4, 14, 0},    {"&\t", 2, 10, 1},
                     {"<>", 2, 8, 1}, {"\"~\xc3", 3, 18, 1}, {"\x0e\x0f", 2, 11, 1}};
  for (const auto& [text, length, encoded, needed] : cases) {
    uint32_t found[3];
    EXPECT_EQ(0u, clsxutil_GetEncodedXmlTextLen(text, &found[0], &found[1], &found[2]));
    EXPECT_THAT(found, testing::ElementsAre(length, encoded, needed));
  }
  char text[] = "a&amp;";
  uint32_t length;
  // Starts out non-null, so that the null found afterwards must have been written by the call.
  char* encoded = text;
  EXPECT_EQ(0u, clsxutil_EncodeXmlText(kCallbacks, text, &encoded, &length));
  EXPECT_EQ(nullptr, encoded);
  EXPECT_EQ(10000u, clsxutil_EncodeXmlText(kCallbacks, nullptr, &encoded, &length));
  // Without a destination the call just measures. It reports the 6 characters of the escaped text,
  // which is enough room for the shorter decoded one.
  EXPECT_EQ(0u, clsxutil_DecodeXmlText(kCallbacks, text, nullptr, &length));
  EXPECT_EQ(6u, length);
  EXPECT_EQ(10000u, clsxutil_DecodeXmlText(kCallbacks, nullptr, text, &length));
}

// Messages take in elements of other documents, which may end before them.
TEST(Loading, MovesNodesBetweenDocuments) {
  const auto message = qvx::xml::parse("<message><old/></message>");
  {
    const auto profile = qvx::xml::parse(
        "<p:profile xmlns:p='urn:a-namespace-of-some-length' p:name='1'><p:item/>t</p:profile>");
    // Detaching hands over the ownership of the element, so its old document has no root any more.
    message->root()->insert(profile->root()->detach(), message->root()->first_child());
    EXPECT_EQ(nullptr, profile->root());
  }
  // The source document is gone by now, so the moved nodes must have kept their names and
  // namespaces without it.
  EXPECT_EQ(
      "<message><p:profile xmlns:p=\"urn:a-namespace-of-some-length\" "
      "p:name=\"1\"><p:item/>t</p:profile><old/></message>",
      written(message.get()));
  EXPECT_EQ(1u, qvx::xml::elements_named(*message, "urn:a-namespace-of-some-length", "item").size());
}

TEST(Loading, HoldsTheLockOnlyWhileItReads) {
  pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
  int thread;
  Traces traces;
  qvx_xml_node* document;
  // One text loads and the other fails, so both ways out are covered; both are 4 bytes long, as
  // passed below.
  for (const char* text : {"<a/>", "<a>>"}) {
    clsxutil_XmlLoadDom(&traces.callbacks, nullptr, 0, &thread, &mutex, nullptr, text, 4, 0, nullptr,
                        &document);
    qvx_xml_release(document);
    // Succeeds only if nobody holds the mutex, not even this thread.
    ASSERT_EQ(0, pthread_mutex_trylock(&mutex));
    pthread_mutex_unlock(&mutex);
  }
}

TEST(Loading, LeavesNothingWithoutMemory) {
  qvx::run_short_of_memory([] {
    // The strings are long so that they need memory of their own, which gives more places where an
    // allocation can fail.
    const char text[] =
        "<!DOCTYPE a [<!ENTITY e 'a longer entity than fits'><!ATTLIST a c CDATA '&e;'>]>"
        "<a xmlns:p='a longer namespace than fits' p:b='&e;'>a longer text than fits<!-- c --></a>";
    qvx_xml_node* document;
    if (!qvx::worked(int64_t(clsxutil_XmlLoadDom(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr, text,
                                                 sizeof text - 1, 0, nullptr, &document)),
                     10004)) {
      // After a failed load nothing is left for the caller to release.
      EXPECT_EQ(nullptr, document);
      return;
    }
    qvx_xml_node* copy;
    if (qvx::worked(int64_t(clsxutil_XmlDomDeepCloneNode(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr,
                                                         document, nullptr, &copy)),
                    10004)) {
      // Building and comparing the texts is not what is tested here and must not run out of
      // memory.
      const qvx::EnoughMemory enough;
      EXPECT_EQ(
          "<a xmlns:p=\"a longer namespace than fits\" p:b=\"a longer entity than fits\" "
          "c=\"a longer entity than fits\">a longer text than fits<!-- c --></a>",
          written(copy));
      qvx_xml_release(copy);
    }
    // Needed whether or not the clone succeeded, since a failed clone leaves the original with the
    // caller.
    qvx_xml_release(document);
  });
}

}  // namespace
