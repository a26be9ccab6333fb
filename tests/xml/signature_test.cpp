/*
 * Signs XML documents with an RSA key, changes or rereads them, and checks the verdict and the
 * error code of each verification. Most tests go through sign(), which puts a fresh template into
 * a text and returns the signed text, and verify(), which loads a text anew and turns code and
 * verdict into a short string. Others build templates by hand to reach the limits of what can be
 * signed. The key pair is made once and shared, while each test has its own signing context and
 * its own traces.
 */
#include "qvx/clsxc14n.h"
#include "qvx/clsxdsig.h"
#include "qvx/clsxutil_dom.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"
#include "support/test_identity.h"
#include "xml/xml_fixture.h"

using namespace qvx;
using namespace qvx::xml_test;

namespace {

// The record borrows the bytes of the string, which must outlive it; a temporary string would
// leave it dangling. The cast only suits the field's type.
clsxsecCK record(uint32_t kind, const std::string& data) {
  clsxsecCK record{};
  record.kind = kind;
  record.data = const_cast<char*>(data.data());
  record.length = uint32_t(data.size());
  return record;
}

/// A key in the two records that callers would have.
struct Key {
  // Must stay the first member: the two records below point into its strings, so it has to be
  // built before them and destroyed after them.
  const TestIdentity identity{"signer"};
  const clsxsecCK private_key = record(CLSXSEC_RSA_PRIVATE, identity.private_key);
  const clsxsecCK public_key = record(CLSXSEC_RSA_PUBLIC, identity.public_key);
};

// Made on first use and then shared by the tests. It is handed out by reference, because the
// records in a copy would still point into the original.
const Key& own_key() {
  static const Key key;
  return key;
}

struct Signatures : testing::Test {
  Signatures() { clsxdsig_Init(&traces.callbacks, 0, 0, 0, nullptr, nullptr, &context); }
  ~Signatures() override { clsxdsig_Term(&context); }

  // The node still belongs to the document and must not be used after it. It is null when there is
  // no signature, which verify() relies on.
  static qvx_xml_node* signature_in(const OwnedDocument& document) {
    qvx_xml_node* signature;
    clsxdsig_UtilGet1stSignature(nullptr, document.get(), &signature, nullptr);
    return signature;
  }

  /// Signs a text as the profile service does, and returns the signed text.
  std::string sign(const std::string& text, bool inclusive = false) {
    const OwnedDocument document = load(text);
    // Without this, signing a text a second time would leave the former signature beside the new
    // one.
    clsxdsig_UtilUnsign(nullptr, document.get());
    EXPECT_EQ(0u, clsxdsig_AddEnvlpdRSASha1Templ(nullptr, kCallbacks, document.get(), nullptr, inclusive));
    EXPECT_EQ(0u, clsxdsig_CKSign(context, &own_key().private_key, signature_in(document)));
    return written(document.get());
  }

  /// "1" for a valid signature, "2" for an invalid one; "code 0" for a failed check, whose result means
  /// nothing.
  std::string verify(const std::string& text, const clsxsecCK& key = own_key().public_key) {
    const OwnedDocument document = load(text);
    qvx_xml_node* const signature = signature_in(document);
    if (!signature) return "none";
    // Taken after the lookup, because that may itself remove further signatures, as
    // AreRemovedOnceEach shows. Only what the verification does to the document is compared.
    const std::string before = written(document.get());
    // 7 is no verdict, so a verification that leaves the variable alone shows in the answer.
    uint32_t found = 7;
    const uint64_t result = clsxdsig_CKVerify(context, &key, signature, &found);
    EXPECT_EQ(before, written(document.get()));
    // A code stands in front only when it isn't 0: code 10007 with verdict 0 gives "10007 0", code
    // 0 with verdict 1 gives "1".
    return (result ? std::to_string(result) + " " : "") + std::to_string(found);
  }

  // The context gets a pointer to the callbacks in here, and these point back to the record. The
  // destructor ends the context in its body, before this member goes.
  Traces traces;
  clsxdsigctx* context;
};

// Changes the first occurrence only. A text that isn't there fails the expectation, and then
// replace() throws, so a row that has gone stale can't pass unnoticed.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
  const size_t place = text.find(from);
  EXPECT_NE(std::string::npos, place) << from;
  return text.replace(place, from.size(), to);
}

// Has what canonical form writes in its own way: escaped line breaks, tabs and quotes in an
// attribute, a carriage return in text, an empty element, and a prefix that is declared above its
// use.
constexpr char kProfile[] =
    "<?xml version=\"1.0\" encoding=\"UTF-8\"?><p:profile xmlns:p=\"urn:p\" xmlns=\"urn:d\" "
    "xmlns:b=\"urn:b\" "
    "name=\"one&#10;two&#9;&quot;\"><b:list>a &amp; b&#13;</b:list><!--note--><item id=\"1\"/></p:profile>";

// Much of this content comes from the document type: the entity e brings an element and a text,
// and each b gets a namespace and the attribute p:d by default. These must count when signing as
// they do when verifying.
constexpr char kWithType[] =
    "<!DOCTYPE a [<!--note--><?do it?><!ENTITY e '<b/>&amp;'><!ATTLIST b c CDATA '1' xmlns:p CDATA 'urn:p' "
    "p:d CDATA '2'>]><a><b c='3'/>&e;<!--note--></a>";

TEST_F(Signatures, HoldForTheDocumentThatWasSigned) {
  // A second key pair, whose public key must not fit what own_key() signed.
  const Key stranger;
  for (const char* text :
       {"<a/>", kProfile, kWithType, "<a xmlns=\"urn:a\"><b c=\"1\"><d xmlns=\"\"/></b></a>"}) {
    for (const bool inclusive : {false, true}) {
      const std::string text_with_signature = sign(text, inclusive);
      EXPECT_EQ("1", verify(text_with_signature));
      EXPECT_EQ("2", verify(text_with_signature, stranger.public_key));
      // sign() takes out the old signature first, so a signed text can be signed again and holds
      // for the new signature.
      EXPECT_EQ("1", verify(sign(text_with_signature, inclusive)));
    }
  }
}

TEST_F(Signatures, FailForAnythingElse) {
  const std::string text = sign(kProfile);
  // The tag has 16 characters, so 18 include the first two of the Base64 text. The tag of the
  // signature value has 19, hence 21 below.
  const std::string digest = text.substr(text.find("<ds:DigestValue>"), 18);
  const std::string value = text.substr(text.find("<ds:SignatureValue>"), 21);
  // Swaps the last character for another from the Base64 alphabet: "qA" becomes "qB", and "qZ"
  // becomes "qA". The text stays decodable but stands for other bytes.
  const auto changed = [](std::string tag) {
    tag.back() = tag.back() == 'A' ? 'B' : 'A';
    return tag;
  };
  const std::string forged = "<item id=\"2\"/>";
  // Each row changes the signed profile in one place. "2" means that the check was made and
  // failed, while a code in front means that it was refused. A default attribute for item shows
  // the difference: "other" adds something unsigned and gives "2", but "id" changes nothing, since
  // the element has its own id, and gives "1". The bare "0" is a call that succeeds without a
  // verdict.
  struct {
    std::string from, to, result;
  } const cases[] = {
      {"one&#10;two", "one two", "2"},
      {"id=\"1\"", "id=\"2\"", "2"},
      {"<item", forged + "<item", "2"},
      {"<!--note-->", "<!--other-->", "1"},
      // A reader would see "a" only.
      {"a &amp; b", "a<!-- --> &amp; b", "10007 0"},
      {"a &amp; b", "a<!-- --> <!-- -->&amp; b", "10007 0"},
      {"a &amp; b", "a<![CDATA[ & b]]>", "1"},
      {"a &amp; b", "<![CDATA[a]]> &amp; b", "1"},
      {"a &amp; b", "<!-- -->a &amp; b", "1"},
      {"a &amp; b", "<![CDATA[a & b]]>", "1"},
      {digest, changed(digest), "2"},
      {value, changed(value), "2"},
      {"</ds:DigestValue>", "\n</ds:DigestValue>", "2"},
      {"<ds:SignedInfo>", "<ds:SignedInfo> ", "2"},
      // What nobody signed must not look like a part of the document.
      {"</ds:SignatureValue>", forged + "</ds:SignatureValue>", "10007 0"},
      {"</ds:Signature>", "<ds:KeyInfo>" + forged + "</ds:KeyInfo></ds:Signature>", "10007 0"},
      {"</ds:Signature>",
       "<ds:KeyInfo><item xmlns='http://www.w3.org/2000/09/xmldsig#'/></ds:KeyInfo></ds:Signature>",
       "10007 0"},
      {"</ds:Signature>", "<ds:KeyInfo id='1'/></ds:Signature>", "10007 0"},
      {"<ds:Signature ", "<ds:Signature id='1' ", "10007 0"},
      {"<p:profile", "<!DOCTYPE p [<!ATTLIST item name ID #IMPLIED>]><p:profile", "10007 0"},
      {"<p:profile", "<!DOCTYPE p><p:profile", "1"},
      {"<p:profile", "<!DOCTYPE p [<!ATTLIST item id CDATA '2'>]><p:profile", "1"},
      {"<p:profile", "<!DOCTYPE p [<!ATTLIST item other CDATA '2'>]><p:profile", "2"},
      {"</ds:Signature>", "<ds:KeyInfo><ds:KeyName>k</ds:KeyName></ds:KeyInfo></ds:Signature>", "1"},
      {"</ds:Signature>", forged + "</ds:Signature>", "10007 0"},
      {"</ds:Signature>", "<ds:Object/></ds:Signature>", "10001 0"},
      {"</ds:Signature>", "<ds:KeyInfo/><ds:Object/></ds:Signature>", "10001 0"},
      {"URI=\"\"", "URI=\"#a\"", "10001 0"},
      {"xmldsig#rsa-sha1", "xmldsig#hmac-sha1", "10001 0"},
      {"xmldsig#rsa-sha1", "xmldsig#sha1", "0"},
      // No digest is made before the signature fits.
      {"xmldsig#sha1", "xmldsig#rsa-sha1", "2"},
      {"xmldsig#rsa-sha1", "xmldsig#other", "10008 0"},
      {"<ds:DigestValue>", "<ds:DigestValue/><ds:DigestValue>", "10007 0"},
      {"xml-exc-c14n#\"> <", "xml-exc-c14n#\"> <b/> <", "10007 0"},
  };
  for (const auto& [from, to, result] : cases) {
    EXPECT_EQ(result, verify(replaced(text, from, to))) << from << " -> " << to;
  }
  EXPECT_EQ("none", verify(kProfile));

  // Here the odd digest method is in place before signing, so the signature fits and the check
  // goes on to the digest, where it ends with 10002. The same change after signing gave only "2"
  // above.
  const OwnedDocument document = load(replaced(text, "xmldsig#sha1", "xmldsig#rsa-sha1"));
  EXPECT_EQ(0u, clsxdsig_CKSign(context, &own_key().private_key, signature_in(document)));
  EXPECT_EQ("10002 0", verify(written(document.get())));
}

// Two equal mistakes in signing and verifying would cancel each other out.
TEST_F(Signatures, ConvinceAnotherProgram) {
  const OwnedDocument document = load(sign(kProfile));
  // The path is a list of names that ends with null; here it has a single step.
  const auto find = [&](const char* name) {
    const char* const path[] = {name, nullptr};
    return clsxutil_XmlElemTraverse(nullptr, document.get(), path);
  };
  const TempDir folder;
  clsxbuf info, *value;
  clsxbuf_Create(kCallbacks, 0, 0, &info);
  // What was signed is the canonical form of SignedInfo, not its text in the document, so openssl
  // must be given exactly that.
  clsxc14n_DocC14NNode(kCallbacks, nullptr, document.get(), 1, nullptr, 0, find("ds:SignedInfo"), &info);
  write_file(folder.file("info"), info.buf_clsxbuf);
  clsxbuf_Free(&info);
  clsxbuf_CreatePtr(kCallbacks, 0, 0, &value);
  clsxbuf_AppendText(value, qvx_xml_value(qvx_xml_first_child(find("ds:SignatureValue"))));
  clsxbuf_DecodeBase64(value);
  // Written with its length, because the decoded signature is binary and may contain zero bytes;
  // the canonical text above can be taken up to its terminator.
  write_file(folder.file("value"), {value->buf_clsxbuf, value->curlen_clsxbuf});
  clsxbuf_FreePtr(&value);
  write_file(folder.file("key"), own_key().identity.public_key);
  const std::string command =
      "cd " + folder.path() + " && openssl dgst -sha1 -verify key -keyform DER -signature value info";
  // openssl ends with 0 only if the signature fits the file and the key.
  EXPECT_EQ(0, std::system(command.c_str()));
}

TEST_F(Signatures, RefuseUnsoundOnes) {
  const std::string begin = "<a><ds:Signature xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\">";
  const std::string end = "<ds:SignatureValue/></ds:Signature></a>";
  const std::string form =
      "<ds:CanonicalizationMethod Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"/>";
  const std::string method = "<ds:SignatureMethod Algorithm=\"http://www.w3.org/2000/09/xmldsig#rsa-sha1\"/>";
  // An empty argument leaves out the Transforms element altogether instead of writing an empty
  // one.
  const auto reference = [](const std::string& transforms) {
    std::string text = "<ds:Reference>";
    if (!transforms.empty()) text += "<ds:Transforms>" + transforms + "</ds:Transforms>";
    return text +
           "<ds:DigestMethod "
           "Algorithm=\"http://www.w3.org/2000/09/xmldsig#sha1\"/><ds:DigestValue/></ds:Reference>";
  };
  const auto transform = [](const char* uri) {
    return "<ds:Transform Algorithm=\"http://www.w3.org/" + std::string(uri) + "\"/>";
  };
  const std::string envelope = transform("2000/09/xmldsig#enveloped-signature");
  // Renames the element only: the first "Transform", with its 9 characters, stands in the tag, and
  // the closed tag has no second name to change.
  const auto as_form = [](std::string element) {
    return element.replace(element.find("Transform"), 9, "CanonicalizationMethod");
  };
  // Each row is the inside of a SignedInfo and the code that signing it must give. Order counts,
  // as the canonicalization comes before the signature method, and so do numbers: 30 references
  // are taken and 31 refused, and 11 transforms in one reference are too many. A reference without
  // transforms is refused with 10002, since nothing would take the signature out of the text to be
  // digested.
  struct {
    std::string info;
    uint64_t result;
  } const cases[] = {
      {form + method + reference(envelope), 0},
      // Otherwise nobody would have signed what SignedInfo says.
      {as_form(envelope) + method + reference(envelope), 10002},
      {form + "<!--c--> " + method + reference(envelope + transform("TR/2001/REC-xml-c14n-20010315#Cmnts")),
       0},
      {form + method + reference(transform("TR/2001/REC-xml-c14n-20010315#WithComments")), 10008},
      {form + method, 10007},
      {method + form + reference(envelope), 10007},
      {form + method + reference(envelope) + "<b/>", 10007},
      {form + method + reference(""), 10002},
      {form + method + reference(envelope + envelope), 10002},
      {form + method + reference(envelope + transform("2000/09/xmldsig#base64")), 10002},
      // Canonical text can be read again to take the signature out.
      {form + method + reference(transform("2001/10/xml-exc-c14n#") + envelope), 0},
      {form + method + reference(transform("2000/09/xmldsig#hmac-sha1")), 10001},
      {form + method + reference("<![CDATA[ ]]>" + envelope), 10007},
      {form + method + repeated(30, reference(envelope)), 0},
      {form + method + repeated(31, reference(envelope)), 10007},
      {form + method + reference(repeated(11, transform("2001/10/xml-exc-c14n#"))), 10007},
  };
  for (const auto& [info, result] : cases) {
    const std::string text = begin + "<ds:SignedInfo>" + info + "</ds:SignedInfo>" + end;
    const OwnedDocument document = load(text);
    EXPECT_EQ(result, clsxdsig_CKSign(context, &own_key().private_key, signature_in(document))) << info;
    // What can be signed must also hold after writing and rereading. What is refused must still
    // have its signature element in the document.
    if (result == 0) {
      EXPECT_EQ("1", verify(written(document.get())));
    } else {
      EXPECT_NE(nullptr, signature_in(document));
    }
  }
  // The kinds of keys are swapped here. Signing with a public key and verifying with a private one
  // have different codes, and the refused signing must leave the document fit for the next check.
  const OwnedDocument document = load(sign("<a/>"));
  EXPECT_EQ(10013u, clsxdsig_CKSign(context, &own_key().public_key, signature_in(document)));
  EXPECT_EQ("10015 0", verify(written(document.get()), own_key().private_key));
  // The first child of the document is the element a, not a signature.
  EXPECT_EQ(10007u, clsxdsig_CKSign(context, &own_key().private_key, qvx_xml_first_child(document.get())));
}

/// A document, which ends in "</a>", with an empty signature.
std::string with_template(std::string text, const std::string& transforms) {
  const std::string uri = "http://www.w3.org/2000/09/xmldsig#";
  const std::string signature =
      "<ds:Signature xmlns:ds='" + uri +
      "'><ds:SignedInfo><ds:CanonicalizationMethod "
      "Algorithm='http://www.w3.org/TR/2001/REC-xml-c14n-20010315#Cmnts'/><ds:SignatureMethod Algorithm='" +
      uri + "rsa-sha1'/><ds:Reference><ds:Transforms>" + transforms +
      "</ds:Transforms><ds:DigestMethod Algorithm='" + uri +
      "sha1'/><ds:DigestValue/></ds:Reference></ds:SignedInfo><ds:SignatureValue/></ds:Signature>";
  // The last "</a>" is taken, so the signature becomes the last child of the root even when
  // comments follow it. A text with "<a/>" would make insert() throw, which is why the documents
  // below spell out "<a></a>".
  return text.insert(text.rfind("</a>"), signature);
}

// Whatever can be signed is valid when it is read again, and at once unless its type declares identifiers.
TEST_F(Signatures, AreMadeForWhatIsValid) {
  const auto transform = [](const char* uri) {
    return "<ds:Transform Algorithm='http://www.w3.org/" + std::string(uri) + "'/>";
  };
  const std::string envelope = transform("2000/09/xmldsig#enveloped-signature");
  const std::string plain = transform("TR/2001/REC-xml-c14n-20010315");
  const std::string commented = transform("TR/2001/REC-xml-c14n-20010315#Cmnts");
  // Comments are signed only if no transform drops them on the way: once the plain form has
  // removed them, the commented one behind it can't bring them back.
  const struct {
    std::string transforms;
    bool signs_comments;
  } algorithms[] = {
      {envelope, false},
      {envelope + plain, false},
      {envelope + transform("2001/10/xml-exc-c14n#"), false},
      {envelope + commented, true},
      {envelope + transform("2001/10/xml-exc-c14n#Cmnts"), true},
      {envelope + commented + plain, false},
      {envelope + plain + commented, false},
      {plain + envelope + commented, true},  // begins with the document anew
  };
  // Says when a document can be signed: with any algorithm, only with one that signs comments, or
  // with any but without being valid in place. The last are those whose type declares an ID
  // attribute. The word ID as a name, a default value or a choice in a list declares none.
  enum Signed { always, with_comments, without_type };
  const struct {
    std::string text;
    Signed is_signed;
  } documents[] = {
      {"<a>one<!--c-->two</a>", with_comments},
      {"<a>one <!--c--><![CDATA[two]]></a>", with_comments},
      {"<a><!--c-->one<!--c--><b/>two<!--c--> <!--c--></a>", always},
      {"<!--c--><a></a><!--c-->", always},
      {"<a>one<![CDATA[ two]]> three<b/><![CDATA[one]]> <![CDATA[two]]>three</a>", always},
      {"<a>\n<![CDATA[one]]>\n</a>", always},
      {"<?do it?><a>one<?do it?>two</a><?do it?>", always},
      {"<!DOCTYPE a><a id='1'></a>", always},
      {"<!DOCTYPE a [<!ENTITY e 'two<b/>'><!ATTLIST b c CDATA '1'>]><a>one&e;</a>", always},
      {"<!DOCTYPE a [<!ATTLIST a ID CDATA ' ID '><!ATTLIST ID a (ID|b) 'ID'>]><a></a>", always},
      {"<!DOCTYPE a [<!ATTLIST a b CDATA #IMPLIED c\nID\n#IMPLIED>]><a></a>", without_type},
      {"<!DOCTYPE a [<!ATTLIST a b ID 'c'>]><a></a>", without_type},
  };
  for (const auto& algorithm : algorithms) {
    for (const auto& [text, is_signed] : documents) {
      SCOPED_TRACE(text + " " + algorithm.transforms);
      const OwnedDocument document = load(with_template(text, algorithm.transforms));
      qvx_xml_node* const signature = signature_in(document);
      // For "<a>one<!--c-->two</a>" the comment splits a text. With the envelope transform alone,
      // signing gives CLSXERR_WRONG_NODE; with the commented form behind it, signing works and the
      // result is valid at once.
      const bool can_be = is_signed != with_comments || algorithm.signs_comments;
      const bool is_valid_at_once = can_be && is_signed != without_type;
      const auto expected = [](bool works) -> uint64_t { return works ? CLSXERR_OK : CLSXERR_WRONG_NODE; };
      EXPECT_EQ(expected(can_be), clsxdsig_CKSign(context, &own_key().private_key, signature));
      uint32_t found = 0;
      EXPECT_EQ(expected(is_valid_at_once),
                clsxdsig_CKVerify(context, &own_key().public_key, signature, &found));
      EXPECT_EQ(is_valid_at_once ? CLSXDSIG_VALID : CLSXDSIG_UNDEFINED, found);
      // This also covers documents with declared identifiers, which are refused in place but valid
      // once written and read again.
      if (can_be) {
        EXPECT_EQ("1", verify(written(document.get())));
      }
    }
  }
  // Here the comments are signed, so changing one breaks the signature, unlike the changed note in
  // the profile above.
  const OwnedDocument document = load(with_template("<a>one<!--c-->two</a>", envelope + commented));
  clsxdsig_CKSign(context, &own_key().private_key, signature_in(document));
  EXPECT_EQ("2", verify(replaced(written(document.get()), "<!--c-->", "<!--d-->")));
}

TEST_F(Signatures, LeaveTheDocumentWholeWhenTheyFail) {
  // A relative namespace name has no canonical form, so signing fails after the template is
  // already in place. The text must then be the same as before the attempt.
  const OwnedDocument document = load("<a xmlns=\"/relative\"><b/></a>");
  clsxdsig_AddEnvlpdRSASha1Templ(nullptr, kCallbacks, document.get(), nullptr, 0);
  const std::string before = written(document.get());
  EXPECT_EQ(10001u, clsxdsig_CKSign(context, &own_key().private_key, signature_in(document)));
  EXPECT_EQ(before, written(document.get()));
}

// A check that could not be made must not pass, nor count as one that failed.
TEST_F(Signatures, AreNotJudgedWithoutMemory) {
  const std::string text = sign("<a/>");
  const OwnedDocument document = load(text);
  qvx_xml_node* const signature = signature_in(document);
  run_short_of_memory([&] {
    // Left without a value on purpose: the verification has to set a verdict even when it runs out
    // of memory.
    uint32_t found;
    const bool is_checked =
        worked(clsxdsig_CKVerify(context, &own_key().public_key, signature, &found), CLSXERR_MEMORY);
    EXPECT_EQ(is_checked ? CLSXDSIG_VALID : CLSXDSIG_UNDEFINED, found);
    // Lifts the shortage for the test's own work; otherwise written() could fail instead of the
    // verification.
    const EnoughMemory enough;
    EXPECT_EQ(text, written(document.get()));
  });
}

TEST_F(Signatures, BeginAsTemplates) {
  const auto with_template = [](const char* text, uint32_t inclusive) {
    const OwnedDocument document = load(text);
    clsxdsig_AddEnvlpdRSASha1Templ(nullptr, kCallbacks, document.get(), nullptr, inclusive);
    return written(document.get());
  };
  // The prefix list has each declared prefix once and leaves out the default namespace: b is
  // declared twice and a only further down, yet the list is "a b".
  EXPECT_EQ(
      "<a xmlns:b=\"u\" xmlns=\"d\"><c xmlns:a=\"u\" xmlns:b=\"v\"/>"
      "<ds:Signature xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"><ds:SignedInfo>"
      "<ds:CanonicalizationMethod Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"/>"
      "<ds:SignatureMethod Algorithm=\"http://www.w3.org/2000/09/xmldsig#rsa-sha1\"/><ds:Reference "
      "URI=\"\"><ds:Transforms>"
      "<ds:Transform Algorithm=\"http://www.w3.org/2000/09/xmldsig#enveloped-signature\"/>"
      "<ds:Transform Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"> "
      "<InclusiveNamespaces xmlns=\"http://www.w3.org/2001/10/xml-exc-c14n#\" PrefixList=\"a "
      "b\"/></ds:Transform>"
      "</ds:Transforms><ds:DigestMethod "
      "Algorithm=\"http://www.w3.org/2000/09/xmldsig#sha1\"/><ds:DigestValue/>"
      "</ds:Reference></ds:SignedInfo><ds:SignatureValue/></ds:Signature></a>",
      with_template("<a xmlns:b='u' xmlns='d'><c xmlns:a='u' xmlns:b='v'/></a>", 0));
  // Without any prefixes the list is empty, but it is still written.
  EXPECT_THAT(with_template("<a/>", 0), testing::HasSubstr("PrefixList=\"\""));
  // The inclusive form needs no prefix list, so its transform is empty and the last one.
  EXPECT_THAT(
      with_template("<a/>", 1),
      testing::HasSubstr(
          "<ds:Transform Algorithm=\"http://www.w3.org/TR/2001/REC-xml-c14n-20010315\"/></ds:Transforms>"));
}

TEST_F(Signatures, AreRemovedOnceEach) {
  const std::string signature = "<s:Signature xmlns:s='http://www.w3.org/2000/09/xmldsig#'";
  // Numbers 2 and 4 stand inside other signatures, and the last element has the right name but no
  // namespace, so it isn't a signature.
  const std::string text = "<a>" + signature + " n='1'>" + signature + " n='2'/></s:Signature><b>" +
                           signature + " n='3'>" + signature + " n='4'/></s:Signature></b><Signature/></a>";
  OwnedDocument document = load(text);
  qvx_xml_node* first;
  uint32_t count;
  // The lookup does more than find: it counts all four, nested ones included, keeps the first and
  // removes the rest, even number 2 from inside the first.
  EXPECT_EQ(0u, clsxdsig_UtilGet1stSignature(nullptr, document.get(), &first, &count));
  EXPECT_EQ(4u, count);
  EXPECT_STREQ("1", qvx_xml_attribute(first, "n"));
  EXPECT_EQ("<a><s:Signature xmlns:s=\"http://www.w3.org/2000/09/xmldsig#\" n=\"1\"/><b/><Signature/></a>",
            written(document.get()));
  // Loaded again, because the lookup has already thinned out the other document.
  document = load(text);
  // The answer tells that something was removed, not how much: it is 1 for four signatures, and 0
  // when nothing is left.
  EXPECT_EQ(1u, clsxdsig_UtilUnsign(nullptr, document.get()));
  EXPECT_EQ("<a><b/><Signature/></a>", written(document.get()));
  EXPECT_EQ(0u, clsxdsig_UtilUnsign(nullptr, document.get()));
}

TEST_F(Signatures, TraceWhatTheyDo) {
  const std::string text = sign("<a/>");
  clsxdsig_SetLevels(context, 4, 0);
  // Drops what signing has traced, so that the expectations see the verification alone. Loading
  // and writing don't add to this text, as they use other callbacks.
  traces.text.clear();
  verify(text);
  EXPECT_THAT(traces.text, testing::StartsWith("clsxdsig_CKVerify: [at clsxdsig:4213] ENTRY|"));
  EXPECT_THAT(traces.text,
              testing::ContainsRegex("clsxdsig_CKVerify: \\[at clsxdsig:4219\\] Result: \\(0\\) CLSXERR_OK. "
                                     "XML-DSIG ck verify 0x[0-9a-f]+: valid.\\|"));
  EXPECT_THAT(traces.text,
              testing::EndsWith("clsxdsig_CKVerify: [at clsxdsig:4223] EXIT return (0) CLSXERR_OK |"));
}

}  // namespace
