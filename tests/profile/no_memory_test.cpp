// The profile service when memory runs out.

#include <gmock/gmock.h>

#include "profile/profile_fixture.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_key.h"
#include "qvx/clskiveo_network.h"
#include "qvx/clskiveom.h"
#include "support/short_of_memory.h"
#include "xml/writer.h"

using testing::HasSubstr;

namespace qvx::profile_test {
namespace {

bool done(uint32_t result) { return worked(result, CLSKIVEO_MEMORY); }

struct ProfileWithoutMemory : ProfileTest {
  /// Makes a request that offers a profile. Its text is empty when that could not be done.
  std::string request_with(const qvx_xml_node* document) {
    clskiveom* message = nullptr;
    std::string text;
    const bool is_made = done(
        clskiveom_newPutProfileMsg(context_, 1, "node", "clu", "CN=Kiveo_peer", "7", document, &message));
    EXPECT_EQ(message != nullptr, is_made);
    if (!is_made) return text;
    const EnoughMemory enough;
    write_tree(*clskiveom_whichMsg(message, CLSKIVEOM_REQUEST), text);
    EXPECT_THAT(text, HasSubstr("<kp:Kiveo-Profile "));
    clskiveom_Destroy(message);
    return text;
  }

  /// A daemon's part: reads the request, takes the profile out of it and refuses it.
  void answer(const std::string& request, const std::string& profile) {
    clskiveom* message = nullptr;
    qvx_xml_node* element = nullptr;
    clskiveom_msgparts parts;
    clskiveop* received = nullptr;
    const bool is_read =
        done(clskiveom_newWiredMsg(context_, request.c_str(), uint32_t(request.size()), CLSKIVEOM_REQUEST,
                                   &message)) &&
        done(clskiveom_getKiveoElem(message, CLSKIVEOM_REQUEST, &element)) &&
        done(clskiveom_disassembleKiveoElem(context_, clskiveom_getXMLcx(message), element, &parts)) &&
        done(clskiveo_msgGetProfile(context_, clskiveom_getXMLcx(message), element, &received));
    const bool is_answered =
        is_read && done(clskiveom_newErrRespMsg(context_, CLSKIVEO_TOO_OLD, parts.type, 0, nullptr, nullptr,
                                                nullptr, nullptr, nullptr, &message));
    const EnoughMemory enough;
    if (is_read) {
      EXPECT_EQ(parts.type, uint32_t(CLSKIVEOM_PUT_PROFILE));
      EXPECT_STREQ(parts.cluster, "clu");
      EXPECT_THAT(text_of(received), HasSubstr(profile));
      clskiveo_profileDestroy(received);
    }
    if (is_answered) {
      std::string reply;
      write_tree(*clskiveom_whichMsg(message, CLSKIVEOM_REPLY), reply);
      EXPECT_THAT(reply, HasSubstr("Operation returned Too_Old"));
    }
    if (message) clskiveom_Destroy(message);
  }
};

TEST_F(ProfileWithoutMemory, stays_as_it_was) {
  const std::string text = profile_text("<sp:CSS-Profile id='css' DiscoveryString='old'/>");
  run_short_of_memory([&] {
    clskiveop* profile = nullptr;
    if (!done(clskiveo_makeProfile(context_, &profile))) return;
    const char* value;
    const bool changed =
        done(clskiveo_profileSetXmlText(profile, text.c_str())) &&
        done(clskiveo_profileSetXmlAttrVal(profile, "new", "DiscoveryString", &kCss, nullptr)) &&
        done(clskiveo_profileGetXmlAttrValRef(profile, &value, nullptr, "ClusterName", &kRoot, nullptr));
    const EnoughMemory enough;
    if (changed) {
      EXPECT_THAT(text_of(profile), HasSubstr("\"new\""));
    }
    clskiveo_profileDestroy(profile);
  });
}

TEST_F(ProfileWithoutMemory, keeps_a_sound_list_of_networks) {
  run_short_of_memory([&] {
    clskiveop* profile = nullptr;
    clskiveoxhi* networks = nullptr;
    {
      const EnoughMemory enough;
      ASSERT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
      ASSERT_EQ(clskiveo_profileSetXmlText(profile, profile_text().c_str()), 0u);
    }
    if (done(clskiveox_prfGetHostNetInfo(profile, nullptr, 1, &networks, nullptr, nullptr))) {
      clskiveox_netintf network{CLSKIVEO_NET_PUBLIC, 1, 1, "eth0", "10.0.0.0"};
      const bool added = done(clskiveox_prfSetNetIntf(networks, 0, 1, &network)) &&
                         done(clskiveox_prfSetNetAttrVal(networks, 1, 1, "Adapter", "eth1"));
      const EnoughMemory enough;
      clskiveox_prfFreeHostNetInfo(networks);
      if (added) {
        EXPECT_THAT(text_of(profile), HasSubstr("\"eth1\"/></kp:HostNetwork>"));
      }
    }
    const EnoughMemory enough;
    clskiveop* const copy = make(text_of(profile));  // it can still be read
    qvx_xml_node* document;
    EXPECT_EQ(clskiveo_profileGetXmlDom(copy, &document), 0u);
    clskiveo_profileDestroy(copy);
    clskiveo_profileDestroy(profile);
  });
}

TEST_F(ProfileWithoutMemory, is_sent_whole_or_not_at_all) {
  qvx_xml_node* document;
  ASSERT_EQ(clskiveo_profileGetXmlDom(make(profile_text()), &document), 0u);
  run_short_of_memory([&] { request_with(document); });
}

TEST_F(ProfileWithoutMemory, is_received_whole_or_not_at_all) {
  const std::string text = profile_text("<sp:CSS-Profile id=\"css\"/>");
  qvx_xml_node* document;
  ASSERT_EQ(clskiveo_profileGetXmlDom(make(text), &document), 0u);
  const std::string request = request_with(document);
  run_short_of_memory([&] { answer(request, text); });
}

TEST_F(ProfileWithoutMemory, answers_callers_who_give_long_texts) {
  const std::string host = "node-1.cluster.example.com", url = "tcp://" + host + ":4711";
  // Below this, errors that are recorded without memory end the process; but no call may throw.
  const auto expect_answer = [](const auto& call) { EXPECT_NO_THROW(EXPECT_NE(call(), 0u)); };
  run_short_of_memory(
      [&] {
        clskiveop* profile = nullptr;
        expect_answer([&] { return clskiveo_reqProfile(context_, 0, url.c_str(), 0, &profile); });
        expect_answer([&] {
          return clskiveo_profileCallUrl(context_, nullptr, url.c_str(), "discovered at noon",
                                         CLSKIVEOM_GET_PROFILE, &profile);
        });
        expect_answer([&] {
          return clskiveo_profileCallUrlInt(context_, nullptr, url.c_str(), nullptr, CLSKIVEOM_GET_PROFILE, 0,
                                            0, host.c_str(), nullptr, nullptr, nullptr, &profile);
        });
      },
      MayEnd::by_abort, 1, false);
  run_short_of_memory([&] {
    clskiveom* message = nullptr;
    const auto make = [&] {
      return clskiveom_newKillMsg(context_, 0, host.c_str(), host.c_str(), nullptr, nullptr, &message);
    };
    if (done(make())) clskiveom_Destroy(message);
    char text[256];
    done(clskiveo_getDaemonLocalName(context_, text, sizeof text));
    EXPECT_LT(clskiveou_GetEnv("NOBODY_SETS_THIS_VARIABLE", 25, text, sizeof text), 0);
  });
}

TEST_F(ProfileWithoutMemory, does_not_call_a_wallet_missing) {
  home_.add_wallets();
  const clskiveokops* operations;
  clskiveok* provider;
  ASSERT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_PEER, nullptr, nullptr, &operations, &provider), 0u);
  run_short_of_memory(
      [&] {
        clsxsecCK key;
        if (done(operations->readf(provider, CLSKIVEO_PEER, CLSKIVEO_KEY_PRIVATE, &key))) {
          clskiveokCKDispose(context_, &key);
        }
      },
      MayEnd::never, 3);
  operations->termf(provider);
}

TEST(ProfileContextWithoutMemory, is_whole_or_none) {
  const ProfileHome home;
  const auto scenario = [] {
    clskiveocx* context = nullptr;
    const uint32_t result =
        clskiveo_Init(&context, CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr);
    EXPECT_EQ(context != nullptr, result == 0) << result;
    if (context) clskiveo_Term(context);
  };
  scenario();
  run_short_of_memory(scenario, MayEnd::by_abort);
}

TEST(ProfileDaemonWithoutMemory, can_be_started_again) {
  ProfileHome home;
  home.add_wallets();
  const auto scenario = [] {
    clskiveocx* context = nullptr;
    {
      const EnoughMemory enough;
      ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_THREADED | CLSKIVEO_THREADS, CLSKIVEO_PEER, 0, nullptr), 0u);
    }
    const bool started = done(clskiveo_InitDaemon(context));
    const EnoughMemory enough;
    if (!started) {
      EXPECT_EQ(clskiveo_getInDaemon(context), 0u);
      EXPECT_EQ(clskiveo_InitDaemon(context), 0u);
    }
    clskiveo_Term(context);
  };
  run_short_of_memory(scenario, MayEnd::by_abort, 3, false);
}

}  // namespace
}  // namespace qvx::profile_test
