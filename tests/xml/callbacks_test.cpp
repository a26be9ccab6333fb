/*
 * Checks the helpers around the library's callbacks: formatted traces, names of error codes, dumps
 * of failed calls, and the answers of calls whose needed arguments are null. Traces gathers what
 * goes through its trace function into one string, with '|' after each trace, so a test can
 * compare a whole sequence at once and clears the string before the next one.
 */
#include <gtest/gtest.h>

#include <cstdarg>
#include <string>

#include "qvx/clsxbuf.h"
#include "qvx/clsxdsig.h"
#include "qvx/clsxutil_dom.h"
#include "xml/xml_fixture.h"

namespace {

using namespace qvx::xml_test;

TEST(Callbacks, PrefixAndCutTraces) {
  Traces traces;
  clsxutil_Tprintf(&traces.callbacks, nullptr, nullptr, 1, "%d%%", 5);
  // The formatted text must not serve as a format again: the %d comes out as it went in.
  clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "%s", "%d");
  EXPECT_EQ("5%|f: %d|", traces.text);
  traces.text.clear();
  clsxutil_Tprintf(&traces.callbacks, std::string(5000, 'f').c_str(), nullptr, 1, "a");
  clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "%5000d", 1);
  // Each trace is cut to 4095 characters, whether the name or the message is too long, and '|'
  // makes it 4096.
  EXPECT_EQ(2 * 4096u, traces.text.size());
  traces.callbacks.tracef = nullptr;
  // Without a trace function the call still succeeds.
  EXPECT_EQ(0u, clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "a"));
}

TEST(Callbacks, NameErrors) {
  // Codes without a name of their own fall back to the name of the general error: 10017 is named,
  // 10018 and the largest number are not.
  const std::pair<uint64_t, const char*> results[] = {{0, "CLSXERR_OK"},
                                                      {1, "CLSXERR_ERROR"},
                                                      {10000, "CLSXERR_FAIL"},
                                                      {10009, "CLSXERR_BUFFER_TOO_SMALL"},
                                                      {10017, "CLSXERR_SEC_BSAFE_DATA"},
                                                      {10018, "CLSXERR_ERROR"},
                                                      {UINT64_MAX, "CLSXERR_ERROR"}};
  for (const auto& [code, name] : results) EXPECT_STREQ(name, clsxutil_getErrStr(code));
  const std::pair<uint32_t, const char*> xml[] = {{9, "XMLERR_ERROR"},
                                                  {286, "XMLERR_MAXDEPTH"},
                                                  {706, "XMLERR_SOAP_NO_FAULT"},
                                                  {999, "XMLERR_DF_INTERNAL"},
                                                  {1000, "XMLERR_ERROR"}};
  for (const auto& [code, name] : xml) EXPECT_STREQ(name, clsxutil_getXmlErrStr(code));
  EXPECT_STREQ("XMLURLERR_FTP_PROTO", clsxutil_getXmlUrlErrStr(402));
  EXPECT_STREQ("XMLURLERR_ERROR", clsxutil_getXmlUrlErrStr(23));
}

TEST(Calls, AnswerWhenWhatTheyNeedIsNull) {
  const OwnedDocument document = load("<a/>");
  uint64_t size = 0;
  // Starts as 7 so that the check below shows that even a refused verification has written its
  // verdict.
  uint32_t verdict = 7;
  clsxbuf* buffer = nullptr;
  qvx_xml_node* node = nullptr;
  ASSERT_EQ(clsxbuf_CreatePtr(kCallbacks, 10, 10, &buffer), 0u);
  // The calls run while this table is built, from top to bottom; the loop below only compares
  // their results.
  const std::pair<const char*, uint64_t> results[] = {
      {"text", clsxbuf_AppendTextN(buffer, nullptr, 1)},
      {"bytes to encode", clsxbuf_CreateEncodedBase64(nullptr, 0, &buffer)},
      {"text to decode", clsxbuf_CreateDecodedBase64(nullptr, &buffer)},
      {"node to write", clsxutil_Node2Text(kCallbacks, nullptr, nullptr, nullptr, &size, nullptr)},
      {"tree to write", clsxutil_XML2Text(kCallbacks, nullptr, nullptr, nullptr, &size)},
      {"node to trace", clsxutil_Txml(kCallbacks, "f", nullptr, 0, nullptr, "x", nullptr, 1, 0)},
      {"place for a document", clsxutil_XmlLoadDom(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr, "<a/>",
                                                   4, 0, nullptr, nullptr)},
      {"place for a copy", clsxutil_XmlDomDeepCloneNode(kCallbacks, nullptr, 0, nullptr, nullptr, nullptr,
                                                        document.get(), nullptr, nullptr)},
      {"document of a piece",
       clsxutil_Text2Frag(nullptr, kCallbacks, nullptr, "<a/>", nullptr, 0, &node, nullptr)},
      {"context to sign with", clsxdsig_Sign(nullptr, nullptr, document.get())},
      {"context to verify with", clsxdsig_CKVerify(nullptr, nullptr, document.get(), &verdict)}};
  for (const auto& [missing, result] : results) EXPECT_EQ(result, CLSXERR_NULL) << missing;
  EXPECT_EQ(verdict, CLSXDSIG_UNDEFINED);
  // This call answers its null arguments with CLSXERR_FAIL, not CLSXERR_NULL.
  EXPECT_EQ(clsxutil_XmlElemListTraverse(nullptr, document.get(), nullptr, nullptr, &size), CLSXERR_FAIL);
  clsxbuf_FreePtr(&buffer);
}

TEST(Callbacks, DumpFailedCalls) {
  Traces traces;
  clsxutil_dumpdrovaerr(&traces.callbacks, nullptr, 0, nullptr, "open", 29106);
  EXPECT_EQ("open: DROVA security api open failed\n|open: DROVA error code : 29106\n|", traces.text);
  traces.text.clear();
  // The name of a call, when given, opens each trace and stands within the first. Here it is
  // missing, and the fourth argument, no longer null, adds a third trace with the message for the
  // code.
  clsxutil_dumpdrovaerr(&traces.callbacks, nullptr, 0, &traces, nullptr, 29106);
  EXPECT_EQ(
      "DROVA security failed\n|DROVA error code : 29106\n|"
      "DROVA error message : The password does not fit the wallet.\n|",
      traces.text);
  traces.text.clear();
  clsxutil_dumpxmlerr(&traces.callbacks, nullptr, 0, nullptr, nullptr, 204);
  EXPECT_EQ("Presk error\n|Presk error code : 204\n|", traces.text);
}

}  // namespace
