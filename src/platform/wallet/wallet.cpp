#include "platform/wallet/wallet.h"

#include <openssl/evp.h>

#include <algorithm>

namespace qvx {

namespace {

/// Puts an item in the place of the one with its name, or behind all others.
template <class Item, class NameOf>
void replace_or_add(std::vector<Item>& items, Item item, NameOf name_of) {
  const auto found = std::find_if(items.begin(), items.end(),
                                  [&](const Item& old) { return name_of(old) == name_of(item); });
  if (found == items.end()) {
    items.push_back(std::move(item));
  } else {
    *found = std::move(item);
  }
}

}  // namespace

Identity::Identity(Certificate own, Key its_key) : certificate(std::move(own)), key(std::move(its_key)) {
  const CryptoCall call;
  call.must(EVP_PKEY_eq(certificate.public_key().get(), key.get()), "find a key's certificate");
}

const Certificate* Wallet::find_trusted(std::string_view subject) const {
  const auto found = std::find_if(trusted.begin(), trusted.end(),
                                  [&](const Certificate& item) { return item.subject() == subject; });
  return found == trusted.end() ? nullptr : &*found;
}

void Wallet::put(Identity identity) {
  replace_or_add(identities, std::move(identity),
                 [](const Identity& item) { return item.certificate.subject(); });
}

void Wallet::put_trusted(Certificate certificate) {
  replace_or_add(trusted, std::move(certificate), [](const Certificate& item) { return item.subject(); });
}

}  // namespace qvx
