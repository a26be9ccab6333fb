/*
 * Collects the parameters of one error record as triples of type, length and 64-bit value. They
 * come as a counted list with types, as message items up to an end mark, or as texts built here.
 * Just the built texts are owned; whatever else is a pointer must stay valid until the record is
 * written. An unknown type ends in a panic, since the size of its argument is unknown and the rest
 * of the list cannot be read.
 */
#include "base/error_parameters.h"

#include <algorithm>
#include <cstring>

#include "platform/text.h"
#include "qvx/clsem_gen.h"
#include "qvx/slos.h"

namespace qvx {

void ErrorParameters::add(std::span<const clskParm> parameters) {
  parameters_.insert(parameters_.end(), parameters.begin(), parameters.end());
}

void ErrorParameters::add(uint32_t type, const void* bytes, uint64_t length) {
  parameters_.push_back({type, uint32_t(length), reinterpret_cast<uint64_t>(bytes)});
}

void ErrorParameters::add_text(std::string text) {
  // The array never moves its strings, so the pointers already stored stay good as texts are
  // added. A sixth text makes at() throw.
  const std::string& kept = texts_.at(text_count_++) = std::move(text);
  add(CLSK_ZSTR, kept.c_str(), kept.size());
}

void ErrorParameters::add_labelled(const char* word, const char* value) {
  if (value) add_text(std::string(word) + "=" + value);
}

void ErrorParameters::add_list(uint32_t count, va_list list) {
  constexpr uint64_t kMost = 1024;
  for (; count > 0; --count) {
    switch (const int type = va_arg(list, int)) {
      case CLSK_RAW: {
        const void* bytes = va_arg(list, const void*);
        add(CLSK_RAW, bytes, std::min(va_arg(list, uint64_t), kMost));
        break;
      }
      case CLSK_ZSTR: {
        const char* text = va_arg(list, const char*);
        // The terminator counts: "abc" has length 4. A text of 2000 characters is cut to 1024 and
        // then has no terminator within its length.
        add(CLSK_ZSTR, text, std::min(std::strlen(text) + 1, kMost));
        break;
      }
      case CLSK_PTR:
      case CLSK_SB8:
        parameters_.push_back({uint32_t(type), sizeof(uint64_t), va_arg(list, uint64_t)});
        break;
      case CLSK_SLOS:
        add(CLSK_SLOS, va_arg(list, const void*), sizeof(slosError));
        break;
      default: {
        const std::string text = format("OOPS unexpected type %d at clskpdva 717\n", type);
        clskGoPanic(text.c_str(), "clskpdva", "(:CLSK0030:)");
      }
    }
  }
}

void ErrorParameters::add_items(va_list items) {
  constexpr int kOtherAddress = 24;
  // Texts added earlier count towards the limit. Once it is reached the remaining items stay
  // unread.
  while (parameters_.size() < kMostParameters) {
    switch (const int type = va_arg(items, int)) {
      case CLSEM_END:
        return;
      case CLSEM_NUMBER:
        parameters_.push_back({CLSK_SB8, sizeof(int64_t), va_arg(items, uint64_t)});
        break;
      case CLSEM_ADDRESS:
      case kOtherAddress:
        parameters_.push_back({CLSK_PTR, sizeof(void*), va_arg(items, uint64_t)});
        break;
      case CLSEM_TEXT: {
        const char* text = va_arg(items, const char*);
        add(CLSK_RAW, text, std::strlen(text) + 1);
        break;
      }
      case CLSEM_BYTES: {
        const void* bytes = va_arg(items, const void*);
        // The length comes as a pointer to a 32-bit number, not as the number itself.
        add(CLSK_RAW, bytes, *va_arg(items, const uint32_t*));
        break;
      }
      default: {
        const std::string text = format("OOPS unexpected LSF type %d at clskpdva_lsf 941\n", type);
        clskGoPanic(text.c_str(), "clskpdva_lsf", "(:CLSK00031:)");
      }
    }
  }
}

}  // namespace qvx
