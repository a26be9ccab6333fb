/*
 * Reads and writes single keys of the cluster's registry while holding its mutex. A read goes from
 * one store to the next for as long as judge() returns instead of throwing. write_key takes no
 * lock itself and turns a store's errors into false, so clsssSetPEGRAKeys locks around it.
 */
#include "css/core/registry_values.h"

#include "css/daemon/failure.h"

namespace qvx::css {
namespace {

void clsssPrintPEGRAErr(uint32_t level, const KeyStoreError& error, const char* caller, const char* call,
                        const char* key) {
  CSS_TRACE(level, "%s: failure %d in (%s) for key (%s)\n", caller, int(error.code()), call, key);
  CSS_TRACE(level, "%s: %s\n", caller, error.what());
}

/// Throws Failure, or returns when another registry may know better.
void judge(const KeyStoreError& error, const char* key) {
  // Missing rights and bad arguments end the search, as CSS_FAIL throws. A handle that is gone and
  // all unexpected troubles return, and the caller then fails over.
  switch (error.trouble()) {
    case KeyTrouble::handle_gone:
      CSS_TRACE(0, "clsssReadPEGRA: PEGRA context went bad. Trying failover.\n");
      return;
    case KeyTrouble::no_right:
      CSS_FAIL(CLSSRET_NOACCESS, "clsssReadPEGRA: insufficient privileges to read %s.\n", key);
    case KeyTrouble::bad_argument:
    case KeyTrouble::bad_name:
      CSS_FAIL(CLSSRET_BADARG, "clsssReadPEGRA: PEGRA parameters invalid\n");
    default:
      clsssPrintPEGRAErr(1, error, "clsssReadPEGRA", "prpegra_get_value", key);
  }
}

}  // namespace

std::optional<KeyValue> find_in_registry(ClusterRegistry& registry, const char* key) {
  const std::lock_guard lock(registry.mutex);
  // The loop has no limit of its own: it ends when a read returns, even with nothing for a missing
  // key, or when something throws.
  for (const KeyStore* store = &registry.open();; store = &registry.fail_over()) {
    try {
      auto value = store->read(key);
      if (!value) CSS_TRACE(3, "clsssReadPEGRA: PEGRA key %s does not exist.\n", key);
      return value;
    } catch (const KeyStoreError& error) {
      judge(error, key);
    }
  }
}

KeyValue clsssReadPEGRA(ClusterRegistry& registry, const char* key) {
  if (auto value = find_in_registry(registry, key)) return *std::move(value);
  throw Failure(CLSSRET_REGISTRY);
}

bool write_key(const KeyStore& store, const char* key, const KeyValue& value, const char* function) {
  // Tells the trace how far this got: when contains() throws, it still says "opening".
  const char* step = "opening";
  try {
    step = store.contains(key) ? "setting" : "creating";
    store.set(key, value, {KeyRights::kAll, KeyRights::kRead, KeyRights::kRead});
    return true;
  } catch (const KeyStoreError& error) {
    CSS_TRACE(0, "%s: error(%d) %s key(%s)\n", function, int(error.code()), step, key);
    return false;
  }
}

bool clsssSetPEGRAKeys(ClusterRegistry& registry, const char* key, std::string_view value) {
  const std::lock_guard lock(registry.mutex);
  // A Failure from open() passes through to the caller, since write_key catches KeyStoreError
  // only.
  return write_key(registry.open(), key, KeyValue::bytes(value), "clsssSetPEGRAKeys");
}

}  // namespace qvx::css
