#include <gtest/gtest.h>

#include "platform/wire.h"
#include "reply_bytes.h"
#include "resapi/message.h"
#include "support.h"

using namespace qvx::resapi;
using namespace qvx::resapi_test;

namespace {

TEST(WireFormat, RequestHasItsExactBytes) {
  Message request{"UI_FAIL", {}};
  request.set("RESOURCE", "r1");
  const std::string body = number(1) + text("UI_FAIL") + text("RESOURCE") + text("TextMessage") + text("r1");
  EXPECT_EQ(48u, body.size());
  EXPECT_EQ(message_of(body), encode(request));
}

TEST(WireFormat, NestedReplyIsReadAndWrittenBack) {
  const std::string bytes =
      message("REPLY", {nested("r1", {attribute("NAME", "r1"), nested("STATE", {})}), attribute("", ""),
                        attribute("long", std::string(40'000, 'x'))});
  const Message reply = decode(bytes);
  ASSERT_EQ(3u, reply.attributes.size());
  EXPECT_EQ("r1", *reply.attributes[0].container()->text("NAME"));
  EXPECT_EQ(nullptr, reply.text("r1"));
  EXPECT_EQ(40'000u, reply.text("long")->size());
  EXPECT_EQ(bytes, encode(reply));
}

TEST(WireFormat, SettingAnAttributeAgainKeepsItsPlace) {
  Message message;
  message.set("A", "1");
  message.set_tagged("B", "1");
  message.set("A", "2");
  ASSERT_EQ(3u, message.attributes.size());
  EXPECT_EQ("A", message.attributes[0].key);
  EXPECT_EQ("2", *message.text("A"));
  EXPECT_TRUE(message.has_tag("B"));
  EXPECT_FALSE(message.has_tag("A"));
}

TEST(WireFormat, DumpShowsHeaderAndBytes) {
  TestContext context(CLSVOREL_DEBUG);
  context.texts.clear();
  clsvorelmsgDump(context, "Sent", message_of(text("ABCDEFGHIJKL") + "MNO\n"));
  EXPECT_EQ((Texts{
                "Sent:",
                "Fixed size:   160 type 5a51 flags 0000 vers 11.2 2.0",
                "  kind 0, typelen 9, typenm 'Container', varlen 20",
                "Data:\n",
                "0c 00 00 00 41 42 43 44 45 46 47 48 49 4a 4b 4c    ....ABCDEFGHIJKL",
                "4d 4e 4f 0a                                        MNO.",
            }),
            context.texts);
}

TEST(WireFormat, BrokenMessagesAreRefused) {
  const std::string sound = container("REPLY", {attribute("A", "1"), attribute("B", "2")});
  std::string too_many = sound;
  too_many[0] = 3;
  std::string endless_text = number(1) + text("REPLY") + number(0xFFFFFFFF);
  std::string deep;
  for (int depth = 0; depth < 50'000; ++depth) deep += number(1) + text("") + text("") + text("Container");
  deep += container("", {});

  struct {
    const char* what;
    std::string bytes;
  } cases[] = {
      {"kind 1", message_of(sound, {.kind = 1})},
      {"another type", message_of(sound, {.type_name = "TextMessage", .type_length = 11})},
      {"type name beyond its field", message_of(sound, {.type_length = 200})},
      {"body shorter than announced", message_of(sound, {.body_length_error = 1})},
      {"body longer than announced", message_of(sound, {.body_length_error = -1})},
      {"body length that wraps", message_of(sound, {.body_length_error = -140 - int(sound.size())})},
      {"three attributes announced, two there", message_of(too_many)},
      {"text beyond the end", message_of(endless_text)},
      {"thousands of nested containers", message_of(deep)},
      {"count without attributes", message_of(number(0xFFFFFFFF) + text("REPLY"))},
      {"no body", message_of("")},
      {"less than a header", std::string(100, '\0')},
  };
  EXPECT_NO_THROW(decode(message_of(sound)));
  for (const auto& [what, bytes] : cases) EXPECT_THROW(decode(bytes), qvx::WireError) << what;
}

}  // namespace
