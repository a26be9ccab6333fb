/*
 * Turns the caller's typed items, from a variable argument list or a counted array, into message
 * arguments. Texts and bytes are only viewed, so they must outlive the result.
 */
#include "base/message_items.h"

#include <cstring>

namespace qvx {
namespace {

constexpr int kOtherNumber = 39, kOtherAddress = 24;

}  // namespace

std::vector<MessageArgument> read_items(va_list items) noexcept {
  std::vector<MessageArgument> arguments;
  for (;;) {
    // An unknown code ends the list, so the caller has to put one behind the last item.
    switch (va_arg(items, int)) {
      case CLSEM_NUMBER:
      case kOtherNumber:
        arguments.emplace_back(va_arg(items, int64_t));
        break;
      case CLSEM_ADDRESS:
      case kOtherAddress:
        arguments.emplace_back(MessageArgument::Address{va_arg(items, const void*)});
        break;
      case CLSEM_TEXT:
        arguments.emplace_back(va_arg(items, const char*));
        break;
      case CLSEM_BYTES: {
        const char* const bytes = va_arg(items, const char*);
        // The length follows the bytes as a pointer to it, not as a value.
        arguments.emplace_back(std::string_view(bytes, *va_arg(items, const uint32_t*)));
        break;
      }
      default:
        return arguments;
    }
  }
}

std::vector<MessageArgument> read_items(const clsemitems& items) noexcept {
  std::vector<MessageArgument> arguments;
  for (uint32_t i = 0; i < items.count; ++i) {
    const clsemitem& item = items.items[i];
    const auto* const text = static_cast<const char*>(item.address);
    if (item.type == CLSEM_NUMBER || item.type == kOtherNumber) {
      arguments.emplace_back(item.number);
    } else if (item.type == CLSEM_TEXT) {
      arguments.emplace_back(text);
    } else if (item.type == CLSEM_BYTES) {
      arguments.emplace_back(std::string_view(text, item.length));
    } else {
      // Here the count ends the list, so any other type is taken as an address.
      arguments.emplace_back(MessageArgument::Address{item.address});
    }
  }
  return arguments;
}

}  // namespace qvx
