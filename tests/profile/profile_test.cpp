// Profiles: their text, document, version and values.

#include "profile/profile_fixture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace qvx::profile_test {
namespace {

constexpr uint32_t kAltered = 1;

using Profiles = ProfileTest;

TEST_F(Profiles, are_read_only_when_the_document_is_asked_for) {
  clskiveop* const profile = make("<not-closed>");
  uint32_t length = 9;
  qvx_xml_node* document = reinterpret_cast<qvx_xml_node*>(1);
  EXPECT_EQ(clskiveo_profileGetXmlDom(profile, &document), uint32_t(CLSKIVEO_BAD_PROFILE));
  EXPECT_EQ(document, nullptr);
  EXPECT_EQ(text_of(profile), "<not-closed>");

  ASSERT_EQ(clskiveo_profileSetXmlText(profile, nullptr), 0u);
  char buffer[4] = "abc";
  EXPECT_EQ(clskiveo_profileGetXmlTextLen(profile, &length), uint32_t(CLSKIVEO_BAD_PROFILE));
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(clskiveo_profileGetXmlText(profile, buffer), uint32_t(CLSKIVEO_BAD_PROFILE));
  EXPECT_STREQ(buffer, "");
  EXPECT_EQ(clskiveo_profileGetXmlDom(profile, &document), uint32_t(CLSKIVEO_BAD_PROFILE));
  EXPECT_EQ(clskiveo_profileSetXmlText(nullptr, "<a/>"), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(clskiveo_profileGetKiveoCx(nullptr), nullptr);
}

TEST_F(Profiles, get_a_new_text_when_they_change) {
  clskiveop* const profile = make(profile_text("<sp:CSS-Profile id='css'/>"));
  EXPECT_FALSE(clskiveo_profileIsAltered(profile));
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, "a<b", "DiscoveryString", &kCss, nullptr), 0u);
  EXPECT_EQ(clskiveo_profileIsAltered(profile), kAltered);
  EXPECT_THAT(text_of(profile), HasSubstr("DiscoveryString=\"a&lt;b\""));
  EXPECT_THAT(text_of(profile), StartsWith("<?xml version=\"1.0\" encoding=\"UTF-8\"?>"));
  EXPECT_EQ(clskiveo_profileIsAltered(profile), kAltered);

  clskiveop* copy;
  ASSERT_EQ(clskiveo_profileClone(profile, &copy), 0u);
  keep(copy);
  EXPECT_FALSE(clskiveo_profileIsAltered(copy));
  EXPECT_EQ(text_of(copy), text_of(profile));
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(copy, "other", "DiscoveryString", &kCss, nullptr), 0u);
  EXPECT_THAT(text_of(profile), HasSubstr("a&lt;b"));
}

TEST_F(Profiles, take_over_a_part_of_another_document) {
  clskiveop* const outer = make("<a>" + profile_text() + "</a>");
  clskiveop* const profile = make("<b/>");
  ASSERT_EQ(clskiveo_profileSetXmlDom(profile, clskiveo_profileGetXmlElem(outer, &kRoot, nullptr)), 0u);
  EXPECT_THAT(text_of(profile), EndsWith(profile_text().replace(profile_text().find("></"), 20, "/>")));
  uint32_t value = 0;
  EXPECT_EQ(clskiveo_profileGetSequenceRef(profile, nullptr, &value), 0u);
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(clskiveo_profileSetXmlDom(profile, nullptr), 0u);
  EXPECT_EQ(clskiveo_profileGetSequenceRef(profile, nullptr, &value), uint32_t(CLSKIVEO_BAD_PROFILE));
}

TEST_F(Profiles, of_more_than_a_mebibyte_have_no_text) {
  clskiveop* const profile = make(profile_text("<sp:CSS-Profile id='css'/>"));
  const std::string long_value(1 << 20, 'x');
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, long_value.c_str(), "DiscoveryString", &kCss, nullptr),
            0u);
  uint32_t length;
  EXPECT_EQ(clskiveo_profileGetXmlTextLen(profile, &length), uint32_t(CLSKIVEO_ERR));
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, "short", "DiscoveryString", &kCss, nullptr), 0u);
  EXPECT_EQ(clskiveo_profileGetXmlTextLen(profile, &length), 0u);
}

/// A profile of that version; null for one without any.
std::string version(const char* number) {
  return number ? std::string("<kp:Kiveo-Profile xmlns:kp='" CLSKIVEO_PROFILE_URI "' ProfileSequence='") +
                      number + "'/>"
                : "<kp:Kiveo-Profile xmlns:kp='" CLSKIVEO_PROFILE_URI "'/>";
}

TEST_F(Profiles, only_get_newer_versions) {
  const struct {
    const char *old, *wanted;
    uint32_t result;
  } cases[] = {
      {"7", "8", 0},
      {"7", "007", CLSKIVEO_DUPLICATE},
      {"7", "6", CLSKIVEO_TOO_OLD},
      {"4294967290", "5", 0},
      {"5", "4294967290", CLSKIVEO_TOO_OLD},
      {"", "1", 0},
      {"7", "", CLSKIVEO_NOT_FOUND},
      {"7", nullptr, CLSKIVEO_BAD_VALUE},
      {"7", "4294967296", CLSKIVEO_BAD_VALUE},
      {"7", "8 ", CLSKIVEO_BAD_VALUE},
      {"seven", "8", CLSKIVEO_BAD_PROFILE},
      {nullptr, "8", CLSKIVEO_BAD_PROFILE},
  };
  for (const auto& [old, wanted, result] : cases) {
    SCOPED_TRACE(testing::Message() << (old ? old : "none") << " to " << (wanted ? wanted : "null"));
    clskiveop* const profile = make(version(old));
    EXPECT_EQ(clskiveo_profileSetSequence(profile, wanted), result);
    char* text;
    if (clskiveo_profileGetSequence(profile, &text, nullptr) != 0) continue;
    EXPECT_EQ(taken(text), result == 0 ? wanted : old);
  }
  clskiveop* const last = make(version("4294967295"));
  ASSERT_EQ(clskiveo_profileIncrSequence(last), 0u);
  uint32_t value;
  ASSERT_EQ(clskiveo_profileGetSequenceRef(last, nullptr, &value), 0u);
  EXPECT_EQ(value, 1u);
}

TEST_F(Profiles, are_ordered_by_version) {
  clskiveop *const old = make(version("4294967290")), *const young = make(version("5")),
                   *const none = make(version(nullptr));
  EXPECT_EQ(clskiveo_profileCompare(young, old), 11);
  EXPECT_EQ(clskiveo_profileCompare(old, young), -11);
  EXPECT_EQ(clskiveo_profileCompare(old, none), 1);
  EXPECT_EQ(clskiveo_profileCompare(none, old), -1);
  EXPECT_EQ(clskiveo_profileCompare(none, none), 0);
  EXPECT_EQ(clskiveo_profileCompare(nullptr, none), -1);
  EXPECT_EQ(clskiveo_profileCompare(none, nullptr), 1);
  EXPECT_EQ(clskiveo_profileCompare(nullptr, nullptr), 0);
}

TEST_F(Profiles, find_values_by_path) {
  clskiveop* const profile = make(profile_text("<sp:CSS-Profile n='1'/><sp:CSS-Profile n='2' u='\u00e9'/>"));
  clsxutil_step second = kCss, third = kCss;
  second.index = 1;
  third.index = 2;
  char* value = nullptr;
  uint32_t length = 0;
  EXPECT_EQ(clskiveo_profileGetXmlAttrVal(profile, &value, &length, "ClusterName", &kRoot, nullptr), 0u);
  EXPECT_EQ(taken(value), "clu");
  EXPECT_EQ(length, 3u);
  EXPECT_EQ(clskiveo_profileGetXmlAttrVal(profile, &value, &length, "u", &kRoot, &second, nullptr), 0u);
  EXPECT_EQ(taken(value), "\u00e9");
  const char* reference = "";
  for (const auto& [name, step] : {std::pair("n", &third), std::pair("m", &second)}) {
    EXPECT_EQ(clskiveo_profileGetXmlAttrValRef(profile, &reference, &length, name, step, nullptr),
              uint32_t(CLSKIVEO_NOT_FOUND));
    EXPECT_EQ(reference, nullptr);
    EXPECT_EQ(length, 0u);
  }
  clskiveop* const broken = make("<a");
  EXPECT_EQ(clskiveo_profileGetXmlAttrVal(broken, &value, nullptr, "n", &kRoot, nullptr),
            uint32_t(CLSKIVEO_BAD_PROFILE));
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(broken, "v", "n", &kRoot, nullptr), uint32_t(CLSKIVEO_ERR));
  EXPECT_EQ(clskiveo_profileGetXmlElem(broken, &kRoot, nullptr), nullptr);
}

TEST_F(Profiles, make_only_sections_that_are_known) {
  clskiveop* const profile = make(profile_text("<kp:Network-Profile/>"));
  clsxutil_step other{"Other-Profile", 0, CLSKIVEO_SECTION_URI, 0, 0};
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(profile, "v", "n", &other, nullptr), uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(profile, nullptr, "n", &kCss, nullptr),
            uint32_t(CLSKIVEO_NOT_FOUND));
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(profile, "v", nullptr, &kCss, nullptr), uint32_t(CLSKIVEO_ERR));
  EXPECT_FALSE(clskiveo_profileIsAltered(profile));
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(profile, "v", "n", &kCss, nullptr), 0u);
  EXPECT_THAT(text_of(profile),
              EndsWith("<kp:Network-Profile/><sp:CSS-Profile id=\"css\" n=\"v\"/></kp:Kiveo-Profile>"));
  ASSERT_EQ(clskiveo_profileSetXmlElemVal(profile, "text & more", &kCss, nullptr), 0u);
  EXPECT_THAT(text_of(profile), HasSubstr(">text &amp; more</sp:CSS-Profile>"));
  ASSERT_EQ(clskiveo_profileSetXmlElemVal(profile, nullptr, &kCss, nullptr), 0u);
  EXPECT_THAT(text_of(profile), testing::Not(HasSubstr("more")));

  clskiveop* const without_prefix = make(version("1"));
  EXPECT_EQ(clskiveo_profileSetXmlAttrVal(without_prefix, "v", "n", &kCss, nullptr),
            uint32_t(CLSKIVEO_NOT_FOUND));
}

TEST_F(Profiles, refuse_what_would_make_them_unreadable) {
  clskiveop* const profile = make(profile_text());
  for (const char* const value : {"\x01", "\xff", "\xed\xa0\x80"}) {
    EXPECT_EQ(clskiveo_profileSetXmlAttrVal(profile, value, "n", &kRoot, nullptr), uint32_t(CLSKIVEO_ERR));
    char* out;
    EXPECT_EQ(clskiveou_CurEncToUtf8(context_, value, &out, nullptr), uint32_t(CLSKIVEO_ERR));
    EXPECT_EQ(out, nullptr);
  }
  EXPECT_FALSE(clskiveo_profileIsAltered(profile));
}

TEST_F(Profiles, keep_a_text_that_has_no_document) {
  clskiveop* const profile = make(profile_text());
  EXPECT_EQ(clskiveo_profileSyncXmlText(profile), 0u);
  EXPECT_EQ(text_of(profile), profile_text());
}

TEST_F(Profiles, that_are_gone_end_the_process) {
  clskiveop* profile;
  ASSERT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
  ASSERT_EQ(clskiveo_profileDestroy(profile), 0u);
  EXPECT_DEATH(clskiveo_profileSyncXmlText(profile), "invalid clskiveop context tag");
}

}  // namespace
}  // namespace qvx::profile_test
