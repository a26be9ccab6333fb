/*
 * Checks how messages between client and daemon are read and made: the SOAP envelope with its
 * arguments and faults, the HTTP header lines around it, and the daemon's address. Most tests are
 * tables that change one thing in a good input and name the status it must lead to. A message is
 * read in steps, first the envelope, then its Kiveo element, then the parts of that element, and
 * the first step that fails gives the result.
 */
#include "profile/core/calls.h"
#include "profile/daemon/daemon_address.h"
#include "profile/daemon/http.h"
#include "profile_fixture.h"
#include "qvx/clskiveom.h"

namespace qvx::profile_test {
namespace {

class MessageTest : public ProfileTest {
 protected:
  // One message is held at a time, and it may be missing if reading failed or the test made none.
  ~MessageTest() override {
    if (message_) clskiveom_Destroy(message_);
  }

  /// Reads a message and what it says.
  uint32_t read(const std::string& text, uint32_t half) {
    const uint32_t status =
        clskiveom_newWiredMsg(context_, text.c_str(), uint32_t(text.size()), half, &message_);
    // If the envelope is refused, the parts are not looked at and parts_ keeps what it held.
    return status ? status : parts(half);
  }
  // Works on a message that was read as well as on one that was just made, which lets a test take
  // apart its own requests.
  uint32_t parts(uint32_t half) {
    qvx_xml_node* element = nullptr;
    const uint32_t status = clskiveom_getKiveoElem(message_, half, &element);
    if (status) return status;
    return clskiveom_disassembleKiveoElem(context_, clskiveom_getXMLcx(message_), element, &parts_);
  }

  clskiveom* message_ = nullptr;
  clskiveom_msgparts parts_{};
};

constexpr char kUri[] = "http://xmlns.quarvex/2005/12/kiveo-message#";

std::string envelope(const std::string& body) {
  return "<e:Envelope xmlns:e=\"http://www.w3.org/2003/05/soap-envelope\"><e:Body>" + body +
         "</e:Body></e:Envelope>";
}

/// A reply with a profile, written by hand, after a change.
std::string reply(const std::string& from = "", const std::string& to = "") {
  std::string text = envelope(std::string("<m:Kiveo-Message xmlns:m=\"") + kUri +
                              "\" MessageType=\"get-response\" Version=\"1.0\" Flags=\"3\"><m:Arguments "
                              "Result=\"OK\" ClaimedHost=\"node1\" ClaimedName=\"*\" "
                              "ClaimedAuthority=\"CN=Kiveo_peer\" ClaimedVersion=\"7\"/><k:Kiveo-Profile "
                              "xmlns:k=\"" CLSKIVEO_PROFILE_URI "\"/></m:Kiveo-Message>");
  // Replaces the first place where the text occurs. With both arguments empty it is found at 0 and
  // nothing changes. A text that does not occur is reported here, and the replacement then throws,
  // so a misspelt row can't pass unnoticed.
  const size_t place = text.find(from);
  EXPECT_NE(place, text.npos) << from;
  return text.replace(place, from.size(), to);
}

TEST_F(MessageTest, SaysAllThatWasWritten) {
  EXPECT_EQ(read(reply(), CLSKIVEOM_REPLY), 0u);
  EXPECT_EQ(parts_.type, CLSKIVEOM_GET_RESPONSE);
  EXPECT_EQ(parts_.result, CLSKIVEOM_OK);
  // The message says 3, but the reader hands on 1; the bit of value 2 is left out.
  EXPECT_EQ(parts_.flags, 1u);
  EXPECT_STREQ(parts_.host, "node1");
  // The name "*" in the message comes back as no cluster at all.
  EXPECT_STREQ(parts_.cluster, nullptr);
  EXPECT_STREQ(parts_.authority, "CN=Kiveo_peer");
  EXPECT_EQ(parts_.version, 7u);
  EXPECT_TRUE(parts_.profile);
}

TEST_F(MessageTest, EachRuleHasItsResult) {
  // Each row changes one place in a good reply. The row with Version 2 and Flags x breaks two
  // rules at once and shows that the version is judged first. 4294967296 is one more than 32 bits
  // hold. Empty flags are allowed, while an empty message type or host is not, and names are
  // compared with regard to case.
  const struct {
    const char *from, *to;
    uint32_t status;
  } rows[] = {
      {"Version=\"1.0\"", "Version=\"1.1\"", CLSKIVEO_UNSUPPORTED},
      {"Version=\"1.0\"", "", CLSKIVEO_XML_NWF},
      {"Version=\"1.0\" Flags=\"3\"", "Version=\"2\" Flags=\"x\"", CLSKIVEO_UNSUPPORTED},
      {"Flags=\"3\"", "Flags=\"x\"", CLSKIVEO_XML_NWF},
      {"Flags=\"3\"", "Flags=\"4294967296\"", CLSKIVEO_XML_NWF},
      {"Flags=\"3\"", "Flags=\"\"", CLSKIVEO_OK},
      {"\"get-response\"", "\"\"", CLSKIVEO_XML_NWF},
      {"\"get-response\"", "\"Get-response\"", CLSKIVEO_UNSUPPORTED},
      {"m:Arguments", "m:Argument", CLSKIVEO_XML_NWF},
      {"Result=\"OK\"", "", CLSKIVEO_XML_NWF},
      {"Result=\"OK\"", "Result=\"ok\"", CLSKIVEO_XML_NWF},
      {"ClaimedHost=\"node1\"", "ClaimedHost=\"\"", CLSKIVEO_XML_NWF},
      {"ClaimedName=\"*\"", "", CLSKIVEO_XML_NWF},
      {"ClaimedAuthority=\"CN=Kiveo_peer\"", "", CLSKIVEO_XML_NWF},
      {"ClaimedVersion=\"7\"", "ClaimedVersion=\"x\"", CLSKIVEO_XML_NWF},
      {"<k:Kiveo-Profile xmlns:k=\"" CLSKIVEO_PROFILE_URI "\"/>", "", CLSKIVEO_XML_NWF},
      {"kiveo-message#", "kiveo-message", CLSKIVEO_XML_NWF},
      {"</e:Body>", "", CLSKIVEO_XML_ERR},
      {"<e:Envelope", "<!DOCTYPE e><e:Envelope", CLSKIVEO_XML_ERR},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(read(reply(row.from, row.to), CLSKIVEOM_REPLY), row.status) << row.from << " -> " << row.to;
  }
  // No text at all has a result of its own, different from a text that is no envelope. In the
  // third check the text has its right length of 4, but 3 is neither request nor reply.
  EXPECT_EQ(clskiveom_newWiredMsg(context_, nullptr, 0, CLSKIVEOM_REPLY, &message_), CLSKIVEO_XML_SOAP);
  EXPECT_EQ(clskiveom_str2MsgTyp(context_, nullptr), 0u);
  EXPECT_EQ(clskiveom_newWiredMsg(context_, "<x/>", 4, 3, &message_), CLSKIVEO_ERR);
  EXPECT_EQ(read("<x/>", CLSKIVEOM_REPLY), CLSKIVEO_XML_ERR);
}

TEST_F(MessageTest, RequestsNeedNoResultAndOnlySomeAProfile) {
  using Make = decltype(clskiveom_newGetProfileMsg)*;
  // Both functions have the same signature, so one loop serves them. Making a request to store a
  // profile without one succeeds; the lack shows when the message is taken apart.
  for (const auto& [make, expected] :
       {std::pair<Make, uint32_t>(clskiveom_newGetProfileMsg, CLSKIVEO_OK),
        std::pair<Make, uint32_t>(clskiveom_newPutProfileMsg, CLSKIVEO_XML_NWF)}) {
    ASSERT_EQ(make(context_, 2, "node", nullptr, nullptr, nullptr, nullptr, &message_), 0u);
    EXPECT_EQ(parts(CLSKIVEOM_REQUEST), expected);
    // The 2 that was passed in does not come back, just as in the reply above.
    EXPECT_EQ(parts_.flags, 0u);
    EXPECT_STREQ(parts_.host, "node");
  }
  // XML 1.0 has no way to hold the character 1, so no message can be made.
  EXPECT_EQ(clskiveom_newKillMsg(context_, 0, "bad \x01 text", nullptr, nullptr, nullptr, &message_),
            CLSKIVEO_ERR);
}

TEST_F(MessageTest, FaultsComeBackAsWhatTheyMean) {
  // The code counts only together with the right address: 4 means a duplicate there and a plain
  // error under another one. Codes outside the known ones, such as 0 and 11, and codes that are no
  // number become plain errors too.
  const struct {
    const char *uri, *code;
    uint32_t status;
  } rows[] = {
      {"kiveo-errors#", "1", CLSKIVEO_OK},
      {"kiveo-errors#", "4", CLSKIVEO_DUPLICATE},
      {"kiveo-errors#", "7", CLSKIVEO_SIG_INVALID},
      {"kiveo-errors#", "0", CLSKIVEO_ERR},
      {"kiveo-errors#", "11", CLSKIVEO_ERR},
      {"kiveo-errors#", "x", CLSKIVEO_ERR},
      {"others", "4", CLSKIVEO_ERR},
  };
  for (const auto& row : rows) {
    // The reason contains %s%n, which must pass through as text and not be taken for a format.
    const std::string text = envelope(
        std::string("<e:Fault><e:Code><e:Value>") + row.code +
        "</e:Value></e:Code><e:Reason><e:Text>%s%n</e:Text></e:Reason><e:Node>http://xmlns.quarvex/2005/12/" +
        row.uri + "</e:Node></e:Fault>");
    EXPECT_EQ(
        clskiveom_newWiredMsg(context_, text.c_str(), uint32_t(text.size()), CLSKIVEOM_REPLY, &message_),
        row.status)
        << row.uri << " " << row.code;
  }

  // A pointer of its own, so that the refused call does not touch message_.
  clskiveom* none = nullptr;
  EXPECT_EQ(clskiveom_newErrRespMsg(context_, 1, CLSKIVEOM_KILL, 0, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, &none),
            CLSKIVEO_UNSUPPORTED);
  // After clearing, the message has nothing that a fault could be set in. The next call makes a
  // new one that already holds a fault.
  clskiveom_clearMsg(CLSKIVEOM_REPLY, message_);
  EXPECT_EQ(clskiveom_setRespMsgFault(context_, CLSKIVEO_TOO_OLD, message_), CLSKIVEO_ERR);
  EXPECT_EQ(clskiveom_newErrRespMsg(context_, CLSKIVEO_TOO_OLD, CLSKIVEOM_GET_PROFILE, 0, nullptr, nullptr,
                                    nullptr, nullptr, nullptr, &message_),
            0u);
  EXPECT_EQ(clskiveom_setRespMsgFault(context_, CLSKIVEO_ERR, message_), CLSKIVEO_ERR);  // there is one
}

TEST(HttpHeader, TakesOnlyWhatBelongsThere) {
  // Lines are judged by direction: a request line belongs in requests, a status line and the
  // daemon's own Server line in replies. Field names may be in any case, but the content type must
  // match to its end, so one more semicolon is refused. 262143 is accepted as a length, while 0 is
  // not.
  const struct {
    const char* line;
    bool in_request, in_reply;
  } rows[] = {
      {"POST / HTTP/1.0", true, false},
      {"POST / HTTP/1.1", true, false},
      {"GET / HTTP/1.0", false, false},
      {"HTTP/1.0 200 OK", false, true},
      {"HTTP/1.0 x", false, false},
      {"Server: KiveoD/1.1", false, true},
      {"Server: Other/1.0", false, false},
      {"host: anything", true, true},
      {"Content-Type: application/soap+xml; charset=UTF-8", true, true},
      {"Content-Type: application/soap+xml; charset=UTF-8;", false, false},
      {"Content-Length: 262143", true, true},
      {"Content-Length: 0", false, false},
      {"Content-Length: 99999999999", false, false},
  };
  for (const auto& row : rows) {
    // A new header for each row, so that no line depends on those before it.
    profile::HttpHeader header;
    EXPECT_EQ(header.take(row.line, true), row.in_request) << row.line;
    EXPECT_EQ(header.take(row.line, false), row.in_reply) << row.line;
  }
}

TEST_F(MessageTest, AddressesAreTakenApart) {
  const auto context = profile::look_up<profile::Context>(context_);
  // Behind 28 zeros, "42" makes a port of 30 characters and "042" one of 31. Both have the value
  // 42, so the refusal of the second is about its length.
  const std::string port30(28, '0'), host276(276, 'h');
  // The expected text is scheme, host and port, then "local" for a name without a domain or with
  // ".local". For an address that is refused it is the part that was wrong. Of "9000/9010" the
  // first port is taken.
  const struct {
    std::string url, expected;
  } rows[] = {
      {"ipc://KIVEOD_x", "ipc"},
      {"udp://somewhere", "udp"},
      {"tcp://node1:9000", "tcp node1 9000 local"},
      {"TCP:node1:9000/9010", "TCP node1 9000 local"},
      {"tcp://node1.example:1", "tcp node1.example 1"},
      {"tcp://node1.local:1", "tcp node1.local 1 local"},
      {"tcp://10.1.2.3:65535", "tcp 10.1.2.3 65535"},
      {"tcp://node1:" + port30 + "42", "tcp node1 " + port30 + "42 local"},
      {"tcp://node1:" + port30 + "042", "port"},
      {"", "address type"},
      {"abcdefghij:x", "address type"},
      {"tcp://node1", "nodename"},
      {"tcp://" + host276 + ":1", "nodename"},
      {"tcp://node1:0", "port range"},
      {"tcp://node1:65536", "port range"},
  };
  for (const auto& row : rows) {
    // Tells which part was wrong once the constructor has thrown; no address exists then to ask.
    const char* wrong = "";
    std::string found;
    try {
      const profile::DaemonAddress address(*context, row.url.c_str(), wrong);
      found = address.scheme + (address.is_tcp ? " " + address.host + " " + address.port : "") +
              (address.has_local_name ? " local" : "");
    } catch (const profile::Failure&) {
      found = wrong;
    }
    EXPECT_EQ(found, row.expected) << row.url;
  }
}

}  // namespace
}  // namespace qvx::profile_test
