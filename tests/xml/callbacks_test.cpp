#include <gtest/gtest.h>

#include <cstdarg>
#include <string>

#include "qvx/clsxutil.h"
#include "xml/xml_fixture.h"

namespace {

using qvx::xml_test::Traces;

TEST(Callbacks, PrefixAndCutTraces) {
  Traces traces;
  clsxutil_Tprintf(&traces.callbacks, nullptr, nullptr, 1, "%d%%", 5);
  clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "%s", "%d");
  EXPECT_EQ("5%|f: %d|", traces.text);
  traces.text.clear();
  clsxutil_Tprintf(&traces.callbacks, std::string(5000, 'f').c_str(), nullptr, 1, "a");
  clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "%5000d", 1);
  EXPECT_EQ(2 * 4096u, traces.text.size());
  traces.callbacks.tracef = nullptr;
  EXPECT_EQ(0u, clsxutil_Tprintf(&traces.callbacks, "f", nullptr, 1, "a"));
}

TEST(Callbacks, NameErrors) {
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

TEST(Callbacks, DumpFailedCalls) {
  Traces traces;
  clsxutil_dumpdrovaerr(&traces.callbacks, nullptr, 0, nullptr, "open", 29106);
  EXPECT_EQ("open: DROVA security api open failed\n|open: DROVA error code : 29106\n|", traces.text);
  traces.text.clear();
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
