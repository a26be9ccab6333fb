/*
 * Opens wallets from bytes or from a directory and takes keys, certificates or the wallet itself
 * out of them as key records. Errors of the security functions pass through step, which turns them
 * into a WalletStepFailure with a profile status and the name of the step. In take_key, choose
 * first picks the certificate, then the type decides which bytes are copied into the record.
 * KeyRecord owns those copies until release hands them on.
 */
#include "profile/keys/wallets.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/whole_file.h"
#include "profile/core/calls.h"
#include "xml/open_wallets.h"
#include "xml/security_step.h"

namespace qvx::profile {
namespace {

constexpr size_t kLongestLocation = 260;

constexpr char kOpenStep[] = "drovaSWB_SetWalletArray";

/// Does the work of one step of the security functions. What they refuse has the result `refused`.
template <class Work>
auto step(const char* name, uint32_t refused, SecurityError error, const Work& work) try {
  return security_step(name, CLSXERR_FAIL, error, work);
} catch (const StepFailure& failure) {
  const uint32_t status = failure.code == CLSXERR_MEMORY ? uint32_t(CLSKIVEO_MEMORY)
                          : failure.code == CLSXERR_IO   ? uint32_t(CLSKIVEO_IO)
                                                         : refused;
  throw WalletStepFailure(status, failure.step, uint32_t(failure.error));
}

std::string read_wallet_file(const Context& context, const std::string& path) {
  try {
    std::string image = read_whole_file(path, kLargestWallet);
    // An empty file isn't an error to the reader, so it drops out of the try block to the last
    // KIVEO_FAIL. That macro doesn't come back, which is why the function can end without a
    // return.
    if (!image.empty()) return image;
  } catch (const std::system_error& error) {
    const int reason = error.code().value();
    if (reason == ENOENT) {
      KIVEO_FAIL(context, CLSKIVEO_WALLET_NONE, "Wallet file not found: '%s'", path.c_str());
    }
    KIVEO_FAIL(context, reason == EFBIG ? CLSKIVEO_WALLET_BIG : CLSKIVEO_IO,
               "Cannot read wallet file: '%s': %s", path.c_str(), error.what());
  }
  KIVEO_FAIL(context, CLSKIVEO_WALLET_BAD, "Wallet file: '%s' is empty. Wallet invalid.", path.c_str());
}

/// Memory for a key record, with a zero byte behind the bytes.
char* copy_for_record(std::string_view bytes) {
  // Comes from malloc because the record is later given to clsxsec_DisposeCK, not to a delete.
  // Five bytes take six here, while fill records a length of 5.
  auto* const copy = static_cast<char*>(std::malloc(bytes.size() + 1));
  if (!copy) throw std::bad_alloc();
  std::memcpy(copy, bytes.data(), bytes.size());
  copy[bytes.size()] = '\0';
  return copy;
}

/// The certificate that is meant, and whose it is.
struct Choice {
  const Certificate* certificate = nullptr;
  const Key* private_key = nullptr;  ///< null for somebody else's certificate
};

// The first identity is preferred unless a trusted type is asked for. With an own subject "CN=a",
// a request for the public key of "CN=b" passes it over and searches the trusted certificates; a
// request for the private key of "CN=b" fails with WALLET_VKEY. Without a subject the first
// identity is taken or, if there is none, the first trusted certificate.
Choice choose(const Wallet& wallet, uint32_t type, const char* subject) {
  if (wallet.identities.empty() && wallet.trusted.empty()) throw Failure(CLSKIVEO_WALLET_BAD);
  const bool wants_trusted = type == CLSKIVEO_KEY_TRUSTED_PUBLIC || type == CLSKIVEO_KEY_TRUSTED_CERTIFICATE;
  if (wants_trusted && !subject) throw Failure(CLSKIVEO_WALLET_CERT);
  if (!wants_trusted && !wallet.identities.empty()) {
    const Identity& own = wallet.identities.front();
    if (!subject || own.certificate.subject() == subject) return {&own.certificate, &own.key};
  }
  if (type == CLSKIVEO_KEY_PRIVATE) throw Failure(CLSKIVEO_WALLET_VKEY);
  const Certificate* const trusted = subject                  ? wallet.find_trusted(subject)
                                     : wallet.trusted.empty() ? nullptr
                                                              : &wallet.trusted.front();
  if (!trusted) throw Failure(CLSKIVEO_WALLET_CERT);
  return {trusted, nullptr};
}

}  // namespace

std::shared_ptr<Wallet> open_wallet(std::string_view image, const char* password) {
  return step(kOpenStep, CLSKIVEO_WALLET_ERR, SecurityError::bad_wallet,
              [&] { return std::make_shared<Wallet>(Wallet::open(image, password)); });
}

std::string wallet_file(std::string_view directory, const char* password) {
  return std::string(directory) + (password && *password ? "/ewallet.p12" : "/cwallet.sso");
}

std::shared_ptr<Wallet> open_wallet_in(const Context& context, std::string_view directory,
                                       const char* password) {
  constexpr std::string_view kPrefix = "file:";
  if (directory.starts_with(kPrefix)) directory.remove_prefix(kPrefix.size());
  // Measured without the prefix: 260 characters pass, 261 don't.
  if (directory.size() > kLongestLocation) throw Failure(CLSKIVEO_ERR);
  // From here on null is the only form of "no password", which open_wallet and the trace below
  // rely on.
  if (password && !*password) password = nullptr;
  const std::string path = wallet_file(directory, password);
  try {
    auto wallet = open_wallet(read_wallet_file(context, path), password);
    KIVEO_TRACE(context, 3, "Opened %swallet: '%s'", password ? "" : "SSO ", path.c_str());
    return wallet;
  } catch (const Failure& failure) {
    // The directory is a view without a zero byte of its own, hence the explicit length.
    KIVEO_TRACE_RESULT(context, 0, failure.status, "Cannot open wallet: 'file:%.*s'", int(directory.size()),
                       directory.data());
    // Rethrows the same object, so a WalletStepFailure keeps its step and number for the caller.
    throw;
  }
}

KeyRecord take_key(const std::shared_ptr<Wallet>& wallet, uint32_t identity, uint32_t type,
                   const char* subject) {
  if (type > CLSKIVEO_KEY_WALLET) throw Failure(CLSKIVEO_UNSUPPORTED);
  // Runs before the test for KEY_NONE, so even a request for nothing fails when the wallet has no
  // fitting certificate.
  const Choice choice = choose(*wallet, type, subject);
  KeyRecord made;
  clsxsecCK& record = *made.get();
  record.identity = identity;
  record.record_type = type;
  if (type == CLSKIVEO_KEY_NONE) return made;

  // The bytes are obtained before the record is touched. If the step fails, data is still null; if
  // something fails later, the destructor of made disposes of the copy.
  const auto fill = [&record](uint32_t kind, const char* name, uint32_t refused, const auto& bytes) {
    const auto data = step(name, refused, SecurityError::bad_key, bytes);
    record.data = copy_for_record({data.data(), data.size()});
    record.length = uint32_t(data.size());
    record.kind = kind;
  };
  switch (type) {
    case CLSKIVEO_KEY_PRIVATE:
      // choice.private_key isn't null here, because choose throws for this type when it finds no
      // own identity.
      fill(CLSXSEC_RSA_PRIVATE, "drovatePriKey", CLSKIVEO_WALLET_VKEY,
           [&] { return choice.private_key->private_bytes(); });
      break;
    case CLSKIVEO_KEY_PUBLIC:
    case CLSKIVEO_KEY_TRUSTED_PUBLIC:
      fill(CLSXSEC_RSA_PUBLIC, "drovatiGKC_Get_publicKey_Context", CLSKIVEO_WALLET_UKEY,
           [&] { return choice.certificate->public_key().public_bytes(); });
      break;
    case CLSKIVEO_KEY_CERTIFICATE:
    case CLSKIVEO_KEY_TRUSTED_CERTIFICATE:
      fill(CLSXSEC_CERTIFICATE, "drovatGetPublicKey",
           type == CLSKIVEO_KEY_CERTIFICATE ? CLSKIVEO_WALLET_CERT : CLSKIVEO_WALLET_UKEY,
           [&] { return choice.certificate->bytes(); });
      break;
    case CLSKIVEO_KEY_IMAGE:
      fill(CLSXSEC_WALLET_IMAGE, "drovaGWB_GetWalletArray", CLSKIVEO_WALLET_ERR,
           [&] { return wallet->image(nullptr); });
      break;
    default:
      // The record holds a handle to the shared wallet instead of copied bytes, so length stays 0.
      // Its kind tells whether the choice came with a private key.
      record.data = open_wallets().add(wallet);
      record.kind = choice.private_key ? CLSXSEC_OWN_WALLET : CLSXSEC_TRUSTING_WALLET;
  }
  if (subject) record.name = copy_for_record(subject);
  return made;
}

void KeyRecord::reset() {
  // Skipped for a record without data, such as one that release has emptied. Clearing it
  // afterwards makes a repeated reset harmless.
  if (record_.data) clsxsec_DisposeCK(nullptr, nullptr, &record_, nullptr, nullptr);
  record_ = {};
}

}  // namespace qvx::profile
