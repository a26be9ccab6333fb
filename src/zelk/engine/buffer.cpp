/*
 * Allocates memory for received bytes with room for a 16-byte head in front, and later makes it an
 * object whose handle is written there, so that a bare address leads back to the object.
 */
#include "zelk/engine/buffer.h"

#include <cstring>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/context.h"

namespace qvx::zelk {

// The padding puts what follows the front part on a multiple of 16. With 20 to take off it is 12:
// the data starts at 28 and the rest at 48.
Buffer::Buffer(uint32_t size, uint32_t taken_off) : at_(sizeof(Head) + -taken_off % 16), size_(size) {
  memory_.reset(static_cast<char*>(::operator new(at_ + size_t(size))));
}

void* Buffer::give_out(const Work& work, Buffer& buffer, uint32_t used,
                       const std::shared_ptr<Context>& context, const Site& site) {
  const auto object = std::make_shared<BufferObject>(context, site);
  // Entering may refuse, so it comes before hold(): until then the bytes stay in the caller's
  // `buffer`.
  object->enter(work);
  object->hold(std::move(buffer), used);
  ZELK_TRACE(work, kFieldGeneral, 5, "allocated new buffer %s", object->text().c_str());
  return const_cast<void*>(object->data());
}

BufferObject::BufferObject(std::shared_ptr<Context> context, const Site& site)
    : Object(std::move(context), site) {}

void BufferObject::hold(Buffer buffer, uint32_t used) {
  buffer_ = std::move(buffer);
  used_ = used;
  const Buffer::Head head{id, buffer_.size(), used};
  std::memcpy(buffer_.data() - sizeof head, &head, sizeof head);
}

uint64_t BufferObject::handle_of(const void* data) {
  Buffer::Head head;
  std::memcpy(&head, static_cast<const char*>(data) - sizeof head, sizeof head);
  return head.handle;
}

void BufferObject::check_data(const Work& work, const void* data, const char* what) const {
  if (buffer_.data() == data) return;
  refuse(work, zelkretInvalidObject, "%s buffer mismatch obj %p != lookup %p, oid %s", what, data,
         static_cast<const void*>(this), oid_text(id).c_str());
}

}  // namespace qvx::zelk
