/*
 * Builds the time and thread prefixes of trace lines. Each thread keeps both as finished text:
 * put_stamp() formats anew only when the second has changed and then fills in the milliseconds,
 * and put_thread() formats the number once, and again in a child process.
 */
#include "diag/line_prefix.h"

#include <pthread.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "platform/clock.h"

namespace qvx {
namespace {

struct ThreadTexts {
  // Differs from the clock's second at the first call, so the stamp is built then.
  time_t second = -1;
  char stamp[kStampLength];
  size_t thread_length = 0;
  // Room for two brackets and the ten digits of the largest int.
  char thread[12];
};

thread_local ThreadTexts texts;

// Fills from the right, with leading zeros: 7 in two digits gives "07". Higher digits that don't
// fit are dropped.
char* put_digits(char* out, int number, int digits) {
  for (int i = digits; i-- > 0; number /= 10) out[i] = char('0' + number % 10);
  return out + digits;
}

void keep_second(time_t second) {
  const tm local = to_local(second);
  char* out = put_digits(texts.stamp, local.tm_year + 1900, 4);
  const struct {
    char separator;
    int number;
  } fields[] = {{'-', local.tm_mon + 1},
                {'-', local.tm_mday},
                {' ', local.tm_hour},
                {':', local.tm_min},
                {':', local.tm_sec}};
  for (const auto& [separator, number] : fields) {
    *out++ = separator;
    out = put_digits(out, number, 2);
  }
  // Year and five fields take 4 + 5 * 3 = 19 characters; these six make it 25.
  std::memcpy(out, ".000: ", 6);
  texts.second = second;
}

// The child's only thread inherits its parent's text but has another number. Length 0 makes
// put_thread() build it again.
const bool learns_of_forks = ::pthread_atfork(nullptr, nullptr, [] { texts.thread_length = 0; }) == 0;

void keep_thread() {
  texts.thread[0] = '[';
  char* end = std::to_chars(texts.thread + 1, texts.thread + sizeof texts.thread - 1, ::gettid()).ptr;
  *end++ = ']';
  texts.thread_length = size_t(end - texts.thread);
}

}  // namespace

char* put_stamp(char* out) {
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME, &now);
  if (now.tv_sec != texts.second) keep_second(now.tv_sec);
  std::memcpy(out, texts.stamp, kStampLength);
  // The digits begin at place 20, behind the point, and go into the caller's copy only.
  put_digits(out + kStampLength - 5, int(now.tv_nsec / 1'000'000), 3);
  return out + kStampLength;
}

char* put_thread(char* out) {
  if (texts.thread_length == 0) keep_thread();
  std::memcpy(out, texts.thread, texts.thread_length);
  return out + texts.thread_length;
}

void print_stamped(std::string_view text) {
  constexpr size_t kTimeLength = kStampLength - 2;  // without the colon and the blank behind it
  std::array<char, kStampLength + 16> prefix;
  put_stamp(prefix.data());
  // Replaces the colon at place 23; the thread's text then overwrites the blank at 24.
  prefix[kTimeLength] = ' ';
  char* const end = put_thread(prefix.data() + kTimeLength + 1);
  std::printf("%.*s %.*s\n", int(end - prefix.data()), prefix.data(), int(text.size()), text.data());
}

}  // namespace qvx
