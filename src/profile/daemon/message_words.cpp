/*
 * Translates between the numbers of message types and results, the words that stand for them in
 * messages, and the library's status codes. Two tables hold the words, and a number is the
 * position of its word, so looking up a word is a search and looking up a number is an index.
 * Position 0 means unknown in both. The exported functions at the end wrap these lookups and trace
 * bad input, for which they need the context.
 */
#include "profile/daemon/message_words.h"

#include <algorithm>
#include <array>

#include "profile/core/calls.h"

namespace qvx::profile {
namespace {

// The order must match the CLSKIVEOM_ type numbers. Each request stands at an odd position with
// its reply right after it, as get-profile at 1 and get-response at 2; is_request and
// clskiveom_msgType2RespMsgType rely on that.
constexpr std::array kTypes{"",     "get-profile",  "get-response", "put-profile", "put-response",
                            "kill", "kill-response"};

struct Result {
  const char* text;
  uint32_t status;
};
// The position is the result number, so a new entry belongs at the end, together with its
// constant.
constexpr std::array kResults{Result{"", CLSKIVEO_ERR},
                              Result{"OK", CLSKIVEO_OK},
                              Result{"Error", CLSKIVEO_ERR},
                              Result{"Too_Old", CLSKIVEO_TOO_OLD},
                              Result{"Duplicate", CLSKIVEO_DUPLICATE},
                              Result{"Not_Saved", CLSKIVEO_NOT_SAVED},
                              Result{"Not_a_Member", CLSKIVEO_NOT_MEMBER},
                              Result{"Bad_Sig", CLSKIVEO_SIG_INVALID},
                              Result{"Bad_Host", CLSKIVEO_BAD_HOST},
                              Result{"Bad_Authority", CLSKIVEO_BAD_AUTH},
                              Result{"Retry", CLSKIVEO_CALL_AGAIN}};

constexpr const char* kPeer = "CN=Kiveo_peer";
constexpr const char* kAuthority = "CN=Kiveo_pa";

}  // namespace

const char* type_text(uint32_t type) { return type < kTypes.size() ? kTypes[type] : ""; }

uint32_t read_type(std::string_view text) {
  // Compares characters and minds case: "kill" gives 5, "Kill" gives 0. An empty text finds the
  // first entry and so gives 0 as well.
  const auto found = std::ranges::find(kTypes, text);
  return found == kTypes.end() ? 0 : uint32_t(found - kTypes.begin());
}

const char* result_text(uint32_t result) { return result < kResults.size() ? kResults[result].text : ""; }

uint32_t read_result(std::string_view text) {
  const auto found = std::ranges::find(kResults, text, &Result::text);
  return found == kResults.end() ? 0 : uint32_t(found - kResults.begin());
}

uint32_t result_of_status(uint32_t status) {
  // These two have no entry of their own and are told to the client as a bad signature.
  if (status == CLSKIVEO_SIG_UNSIGNED || status == CLSKIVEO_SIG_WALLETDIF) return CLSKIVEOM_BAD_SIGNATURE;
  // The search skips the first entry, which also holds CLSKIVEO_ERR. Otherwise that status would
  // give 0, the unknown result, and not 2 for "Error".
  const auto found = std::ranges::find(kResults.begin() + 1, kResults.end(), status, &Result::status);
  return found == kResults.end() ? uint32_t(CLSKIVEOM_ERROR) : uint32_t(found - kResults.begin());
}

uint32_t status_of_result(uint32_t result) {
  return result < kResults.size() ? kResults[result].status : uint32_t(CLSKIVEO_ERR);
}

}  // namespace qvx::profile

using namespace qvx::profile;

namespace {

/// Whether a type is known; says so if not.
bool check_type(clskiveocx* context, uint32_t type) {
  // The context is looked up only to trace a bad type, so a known type never touches it.
  if (!is_type(type)) KIVEO_TRACE(*look_up<Context>(context), 0, "Bad msgtype=%d", int(type));
  return is_type(type);
}

}  // namespace

const char* clskiveom_msgTyp2Str(clskiveocx* context, uint32_t type) {
  return check_type(context, type) ? type_text(type) : "";
}

uint32_t clskiveom_str2MsgTyp(clskiveocx* context, const char* text) {
  if (!text) return 0;
  const uint32_t type = read_type(text);
  if (!type) KIVEO_TRACE(*look_up<Context>(context), 0, "Bad msgtype '%s'", text);
  return type;
}

uint32_t clskiveom_msgType2ReqType(clskiveocx* context, uint32_t type) {
  if (!check_type(context, type)) return 0;
  return is_request(type) ? CLSKIVEOM_REQUEST : CLSKIVEOM_REPLY;
}

uint32_t clskiveom_msgType2RespMsgType(clskiveocx* context, uint32_t type) {
  // The range is checked as well, because is_request looks only at whether the number is odd.
  if (is_type(type) && is_request(type)) return type + 1;
  KIVEO_TRACE(*look_up<Context>(context), 0, "Bad msgtype=%d", int(type));
  return 0;
}

const char* clskiveom_msgRes2Str(clskiveocx* context, uint32_t result) {
  // Only traces; result_text itself gives "" for a number beyond the table.
  if (result > CLSKIVEOM_RETRY) KIVEO_TRACE(*look_up<Context>(context), 0, "Bad msgres=%d", int(result));
  return result_text(result);
}

uint32_t clskiveom_str2MsgRes(clskiveocx* context, const char* text) {
  // A null or empty text gives 0 without a trace, whereas clskiveom_str2MsgTyp is silent only for
  // null.
  if (!text || !*text) return 0;
  const uint32_t result = read_result(text);
  if (!result) KIVEO_TRACE(*look_up<Context>(context), 0, "Bad msg res '%s'", text);
  return result;
}

uint32_t clskiveom_clskiveoerr2MsgRes(clskiveocx*, uint32_t status) { return result_of_status(status); }

uint32_t clskiveom_authnam2clskiveoid(const char* name) {
  if (name && name == std::string_view(kPeer)) return CLSKIVEO_PEER;
  return name && name == std::string_view(kAuthority) ? uint32_t(CLSKIVEO_AUTHORITY) : 0;
}

const char* clskiveom_clskiveoid2authnam(uint32_t identity) {
  // Tests bits, so an identity with both gives the peer's name. One with neither gives "*", which
  // clskiveom_authnam2clskiveoid turns into 0.
  if (identity & CLSKIVEO_PEER) return kPeer;
  return identity & CLSKIVEO_AUTHORITY ? kAuthority : "*";
}
