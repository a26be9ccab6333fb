#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/message_format.h"
#include "base/message_table.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsu_message.h"

using namespace qvx;

namespace {

constexpr uint16_t kHeaderSize = 24;
constexpr uint32_t kMostArguments = 15;
constexpr int kOtherEnd = 0x7fffffff;
constexpr int kNoRoom = -11;

struct MessageRecord {
  uint32_t number;
  std::string_view product, facility;
  std::vector<MessageArgument> arguments;
};

/// Takes a text and the zero byte behind it.
std::string_view take_text(std::string_view& texts) {
  const size_t end = texts.find('\0');
  if (end == texts.npos) throw WireError("text without an end");
  const std::string_view text = texts.substr(0, end);
  texts.remove_prefix(end + 1);
  return text;
}

/// Reads a record that another process may have made: nothing outside its own size is looked at.
MessageRecord read_record(const void* bytes) {
  uint32_t size;
  std::memcpy(&size, bytes, sizeof size);
  WireReader reader(bytes, size);
  reader.skip(sizeof size);
  MessageRecord record;
  record.number = reader.number<uint32_t>();
  reader.skip(6);  // size of this header, zero, length of the product's name
  const auto texts_at = reader.number<uint16_t>();
  reader.skip(4);  // length and place of the facility's name
  const auto count = reader.number<uint16_t>();
  reader.skip(2);  // place of the first argument
  if (texts_at != kHeaderSize || count > kMostArguments) throw WireError("header");
  std::string_view texts = reader.bytes(reader.left());
  record.product = take_text(texts);
  record.facility = take_text(texts);
  for (uint16_t i = 0; i < count; ++i) record.arguments.emplace_back(take_text(texts));
  return record;
}

/// Reads the arguments of a record that is to be made. Answers what is wrong with them, if anything.
std::string take_arguments(va_list items, std::vector<std::string>& texts) {
  for (int i = 0;; ++i) {
    const int type = va_arg(items, int);
    if (type == 0 || type == kOtherEnd) return "";
    if (i == int(kMostArguments)) {
      return format("Too many data arguments passed; %d passed, max %d", i + 1, i);
    }
    if (type == CLSU_MESSAGE_NUMBER) {
      texts.push_back(std::to_string(va_arg(items, int)));
    } else if (type == CLSU_MESSAGE_TEXT) {
      texts.emplace_back(va_arg(items, const char*));
    } else {
      return format("Invalid data type %d passed as the %d datatype argument", type, i);
    }
  }
}

/// The record of a product, a facility and the arguments; nothing when the first two are too long.
std::string make_record(int32_t number, const std::vector<std::string>& texts) {
  const size_t product_size = texts[0].size() + 1, facility_size = texts[1].size() + 1;
  const size_t facility_at = kHeaderSize + product_size, arguments_at = facility_at + facility_size;
  if (arguments_at > UINT16_MAX) return "";
  WireWriter writer;
  writer.number<uint32_t>(0).number<uint32_t>(uint32_t(number));
  writer.number<uint16_t>(kHeaderSize).number<uint16_t>(0);
  writer.number<uint16_t>(uint16_t(product_size)).number<uint16_t>(kHeaderSize);
  writer.number<uint16_t>(uint16_t(facility_size)).number<uint16_t>(uint16_t(facility_at));
  writer.number<uint16_t>(uint16_t(texts.size() - 2)).number<uint16_t>(uint16_t(arguments_at));
  for (const std::string& text : texts) writer.bytes(text).zeros(1);
  writer.patch<uint32_t>(0, uint32_t(writer.size()));
  return writer.take();
}

}  // namespace

int clsuCreateNLSDataBuf(int32_t number, const char* product, const char* facility, clsuerrorfn error,
                         void* context, void** record, ...) try {
  const auto refuse = [&](const std::string& problem) {
    error(context, ("clsuCreateNLSDataBuf: " + problem).c_str());
    return 0;
  };
  std::vector<std::string> texts{product ? product : "VOREL", facility ? facility : "VOREL"};
  va_list items;
  va_start(items, record);
  const std::string problem = take_arguments(items, texts);
  va_end(items);
  if (!problem.empty()) return refuse(problem);
  const std::string bytes = make_record(number, texts);
  if (bytes.empty()) return refuse("Product or facility too long");
  void* const memory = std::malloc(bytes.size());
  if (!memory) return refuse(format("Unable to malloc memory of size %d", int(bytes.size())));
  *record = std::memcpy(memory, bytes.data(), bytes.size());
  return 1;
} catch (const std::bad_alloc&) {
  error(context, "clsuCreateNLSDataBuf: Unable to malloc memory");
  return 0;
}

int clsuFormatNLSMsgData(const void* bytes, char* buffer, uint32_t* size, void*, void*, void*,
                         clsuerrorfn error, void* context) try {
  const auto refuse = [&](const std::string& problem) {
    error(context, ("clsuFormatNLSMsgData: " + problem).c_str());
    return 0;
  };
  try {
    const MessageRecord record = read_record(bytes);
    const std::string product(record.product), facility(record.facility);
    const MessageFacility* const messages = find_messages(product, facility);
    if (!messages) {
      return refuse(format("Error opening message file for product %s, facility %s: 1, 0", product.c_str(),
                           facility.c_str()));
    }
    const MessageRow* const row = messages->find(int(record.number));
    if (!row) {
      return refuse(
          format("LMS error 1, 0 accessing msg %u for facility %s", record.number, facility.c_str()));
    }
    std::string text = format("%s-%d: ", facility.c_str(), int(record.number));
    int result = append_message_of_texts(text, row->text, record.arguments);
    if (result >= 0 && text.size() >= *size) result = kNoRoom;
    if (result < 0) return refuse(format("LSF error %d formatting message", result));
    put(buffer, *size, text);
    *size = uint32_t(text.size());
    return 1;
  } catch (const WireError& damage) {
    return refuse(format("Damaged message record: %s", damage.what()));
  }
} catch (const std::bad_alloc&) {
  error(context, "clsuFormatNLSMsgData: Unable to malloc memory");
  return 0;
}

void clsuDestroyNLSMsgData(void* record) { std::free(record); }
