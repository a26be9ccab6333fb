#pragma once

#include <memory>

#include "platform/registry/key_store.h"
#include "qvx/registry.h"

namespace qvx {

/// The store behind a caller's handle, kept open while it is used; null for anything that is not one.
std::shared_ptr<const KeyStore> open_registry(const qvx_registry* handle);

}  // namespace qvx
