// What the responder answers, as results of operations. Names and records come from the network.

#include <arpa/inet.h>

#include <cstring>

#include "platform/service_name.h"
#include "platform/text.h"
#include "rd/dns_sd_provider.h"

namespace qvx::rd {
namespace {

/// Whether a text can stand in a field of an identifier's text form without ending it.
bool fits_field(const char* text) { return text && !std::strpbrk(text, ":/^"); }

/// Whether a search may report these. Service types with other characters are escaped. What a stranger
/// publishes against that is passed over, as an error would end the search.
bool is_proper(const char* name, const char* type, const char* domain) {
  // The order of the tests counts: fits_field turns a null type away before strchr would read it.
  return name && is_service_name(name) && fits_field(type) && !std::strchr(type, '\\') && fits_field(domain);
}

/// How traces show the flags of a reply.
std::string flag_words(DNSServiceFlags flags) {
  // Both commas are there whatever the flags, so the position tells which word is missing: the add
  // flag alone gives ",add," and no flag at all gives ",,".
  return std::string(flags & kDNSServiceFlagsMoreComing ? "more" : "") + "," +
         (flags & kDNSServiceFlagsAdd ? "add" : "") + "," +
         (flags & kDNSServiceFlagsDefault ? "default" : "");
}

/// "_http" without its underscore.
std::string_view without_mark(std::string_view label) {
  // At most one underscore goes, and a label without one comes back unchanged. The result is a
  // view, so the text behind the label has to outlive it.
  if (label.starts_with('_')) label.remove_prefix(1);
  return label;
}

/// Tells the instance of the reply's interface while the reply is being handled.
class FromInterface {
 public:
  // Only a reference to the operation's member is kept, so the operation has to outlive this
  // object. The destructor puts -1 back on each way out of a callback, early returns included.
  FromInterface(int32_t& place, uint32_t index) : place_(place) { place = static_cast<int32_t>(index); }
  FromInterface(const FromInterface&) = delete;
  ~FromInterface() { place_ = -1; }

 private:
  int32_t& place_;
};

/// The entries of a TXT record, up to the first that doesn't lie within it.
void read_txt_record(std::string_view record, Identifier& identifier) {
  // An entry is one length byte followed by that many characters. The bytes 3, 'a', '=', '1' give
  // length 3 in a record of size 4, so "a=1" is read under the key "a".
  while (!record.empty()) {
    // Without the cast, a byte of 200 would be negative where char is signed, and a huge number as
    // a size_t.
    const size_t length = static_cast<unsigned char>(record[0]);
    // The length byte counts in the size too, so equality already means that a character is
    // missing: length 3 needs 4 bytes. Entries read before this point stay set.
    if (length >= record.size()) return;
    std::string_view entry = record.substr(1, length);
    record.remove_prefix(1 + length);
    const std::string key(take_field(entry, '='));
    // An empty entry, or one that starts with '=', has no key and is passed over. Reading goes on
    // behind it.
    if (!key.empty()) identifier.set_attribute(key, std::string(entry), 0);
  }
}

}  // namespace

// The handlers below all reach the caller's callback through here. The callback's result is handed
// back, and it is left to each handler whether to put it on record.
uint32_t DnsSdProvider::srd_appleComplete(const char* location, Operation& operation, Identifier* found,
                                          const char* text, uint32_t status) {
  // The caller has heard of a registration already when it is made again after a lost connection.
  const bool is_known = operation.active && operation.replays > 0;
  // The traces after the callback use these plain addresses, so they read nothing from the
  // operation or the identifier once the callback has run.
  void *const instance = operation.instance->handle, *const address = &operation, *const self = this;
  void* const identifier = found ? found->handle : nullptr;
  context_.trace(location, 3, "Calling appleComplete si %p, poi %p cx %p\n", identifier, address, self);
  context_.trace(__func__, 4,
                 "Calling RD OI completion: si=%p oi=%p poi=%p poistate=%u buf='%s' cxstate=%u\n", identifier,
                 instance, address, status, text ? text : "", unsigned(link_));
  // Marks the time in which the caller's code runs. It restores the former value instead of false,
  // so that a completion nested in another one doesn't clear the mark for the outer one.
  struct Calling {
    explicit Calling(bool& flag) : flag(flag), before(std::exchange(flag, true)) {}
    ~Calling() { flag = before; }
    bool& flag;
    const bool before;
  };
  uint32_t result;
  {
    const Calling calling(in_callback_);
    result =
        operation.instance->rdoi_Complete(found, operation.operated ? this : nullptr, text, status, is_known);
  }
  context_.trace(location, 3, "appleComple si %p, poi %p cx %p, rv=%u\n", identifier, address, self, result);
  // RDRET_INUSE counts as success here just as RDRET_OK does. Other results are traced at level 0,
  // the lowest level in use.
  if (result != RDRET_OK && result != RDRET_INUSE) {
    context_.trace(__func__, 0, "RD OI completion failed with error %u. oi=%p poi=%p\n", result, instance,
                   address);
  }
  return result;
}

/// Keeps the result with which a caller's callback has ended a search. It may be a number of the caller's
/// own.
void DnsSdProvider::record_refusal(uint32_t callback_result) {
  constexpr uint32_t kEndedByCaller = 69;
  // Neither of these two results ends a search, so nothing is recorded for them. A result of 7 is
  // recorded as "RDE-00007".
  if (callback_result == RDRET_OK || callback_result == RDRET_INUSE) return;
  context_.record("srd_apple", kEndedByCaller, format("RDE-%05u", callback_result));
}

// Ends an operation in two steps: the caller first hears RDRET_PROVIDER_ERR without an identifier,
// then the dns_sd error goes on record. What the callback returns is dropped.
void DnsSdProvider::fail(Operation& operation, DNSServiceErrorType error) {
  srd_appleComplete("srd_applePDErr", operation, nullptr, nullptr, RDRET_PROVIDER_ERR);
  record_dns_sd(this, error);
}

void DnsSdProvider::srd_appleRCB(DNSServiceRef, DNSServiceFlags flags, DNSServiceErrorType error,
                                 const char* name, const char*, const char*, void* argument) {
  // The operation is the context argument that dns_sd hands back, so it has to live for as long as
  // its service reference can still bring replies.
  Operation& operation = *static_cast<Operation*>(argument);
  DnsSdProvider& self = *operation.provider;
  operation.reply_flags = flags;
  uint32_t status = RDRET_PROVIDER_ERR;
  if (error == kDNSServiceErr_NoError) {
    self.context_.trace(__func__, 3, "dns_sd Service %s now registered and active\n", shown(name));
    // If the connection was lost before the first success, replays is above 0 although the caller
    // was told nothing. Setting it to 0 makes srd_appleComplete report the registration as new.
    // This has to come before active is set.
    if (!operation.active) operation.replays = 0;  // the caller hasn't heard of it yet
    operation.active = true;
    status = RDRET_OK;
  } else if (error == kDNSServiceErr_NameConflict) {
    self.context_.trace(__func__, 3, "dns_sd name conflict on %s\n", shown(name));
    // A name conflict has its own status, so the test at the end doesn't record it as an error of
    // the provider.
    status = RDRET_ERR;
  } else {
    self.context_.trace(__func__, 3, "registration of %s failed with %s-%d (Bonjour error %d)\n", shown(name),
                        "CLSDNSSD", int(clsdnssdErrorToQuarvex(error)), int(error));
  }
  // The callback gets a clone, not the operation's own identifier, and found holds that clone
  // until the handler returns.
  const OwnedIdentifier found(clone(*operation.identifier));
  self.srd_appleComplete(__func__, operation, found.get(), nullptr, status);
  if (status == RDRET_PROVIDER_ERR) self.srd_applePDErr(error, "DNSServiceRegister Callback");
}

void DnsSdProvider::srd_appleICB(DNSServiceRef, DNSServiceFlags flags, uint32_t interface_index,
                                 DNSServiceErrorType error, const char* name, const char* type,
                                 const char* domain, void* argument) {
  Operation& operation = *static_cast<Operation*>(argument);
  DnsSdProvider& self = *operation.provider;
  operation.reply_flags = flags;
  self.context_.trace(__func__, 4, "name='%s' type='%s' domain='%s' intfidx=%d flags %s err %d\n",
                      shown(name), shown(type), shown(domain), int(interface_index),
                      flag_words(flags).c_str(), int(error));
  // The error is looked at before the names, because dns_sd gives them no meaning when it reports
  // a failure.
  if (error != kDNSServiceErr_NoError) return self.fail(operation, error);
  if (!is_proper(name, type, domain)) return;
  const FromInterface from(operation.interface_index, interface_index);
  const bool found = flags & kDNSServiceFlagsAdd;

  // "_kiveo._tcp." is service type "kiveo" and protocol "tcp".
  std::string_view text = without_mark(type);
  // The final dot has to go before the split, or it would end up in the protocol as "tcp.".
  if (text.ends_with('.')) text.remove_suffix(1);
  // The last "._" divides the two parts. In "kiveo._tcp" it is at 5, so the service type is the
  // first 5 characters and the protocol starts at 7. Without a "._" the whole text is the service
  // type, and the protocol keeps what the clone brought along.
  const size_t split = text.rfind("._");
  self.context_.trace("srd_appleParseMDNSType", 4, "type='%s'\n", type);
  const OwnedIdentifier identifier(clone(*operation.identifier));
  auto& fields = identifier->fields;
  fields[RDSIT_UNIVERSE] = "mdns";
  fields[RDSIT_UNIVPART] = name;
  fields[RDSIT_SRVTYPE] = text.substr(0, split);
  if (split != std::string_view::npos) fields[RDSIT_NETPROTO] = text.substr(split + 2);
  self.context_.trace("srd_appleParseMDNSType", 4, "service type='%s' protocol='%s'\n",
                      fields[RDSIT_SRVTYPE]->c_str(), identifier->text_or(RDSIT_NETPROTO, "").c_str());
  fields[RDSIT_DOMAIN] = domain;
  // The clone may carry a host, a port and attributes from the search itself. This reply tells
  // nothing about them, so they must not appear as if they were found.
  fields[RDSIT_HOST].reset();
  fields[RDSIT_PORT].reset();
  identifier->clear_attributes();
  self.record_refusal(
      self.srd_appleComplete(__func__, operation, identifier.get(), found ? "found" : "lost", RDRET_INUSE));
}

void DnsSdProvider::srd_appleTCB(DNSServiceRef, DNSServiceFlags flags, uint32_t interface_index,
                                 DNSServiceErrorType error, const char* name, const char* type,
                                 const char* domain, void* argument) {
  Operation& operation = *static_cast<Operation*>(argument);
  DnsSdProvider& self = *operation.provider;
  operation.reply_flags = flags;
  self.context_.trace(__func__, 4, "state=%s name='%s', type='%s', domain='%s'\n",
                      flags & kDNSServiceFlagsAdd ? "found" : "lost", shown(name), shown(type),
                      shown(domain));
  if (error != kDNSServiceErr_NoError) return self.fail(operation, error);
  const bool is_there = flags & kDNSServiceFlagsAdd;  // callers hear of nothing else
  // In this kind of reply the name holds the service label and the type holds protocol and domain.
  // They are therefore checked as type and domain, which also keeps null out of the code below.
  if (!is_there || !is_proper("", name, type)) return;
  const FromInterface from(operation.interface_index, interface_index);

  // "_ipp" of "_tcp.local." is service type "ipp" and protocol "tcp.local.".
  std::string protocol(without_mark(type));
  // Takes the underscore from each later label, so "tcp._x." becomes "tcp.x.". The text gets
  // shorter with each round, so the loop ends, and a double underscore goes in two rounds.
  for (size_t at; (at = protocol.find("._")) != std::string::npos;) protocol.erase(at + 1, 1);
  const OwnedIdentifier identifier(clone(*operation.identifier));
  auto& fields = identifier->fields;
  fields[RDSIT_SRVTYPE] = without_mark(name);
  fields[RDSIT_NETPROTO] = protocol;
  for (const uint32_t field : {RDSIT_DOMAIN, RDSIT_HOST, RDSIT_PORT, RDSIT_UNIVPART}) fields[field].reset();
  identifier->clear_attributes();
  const auto text = to_text(*identifier);
  self.context_.trace(__func__, 6, "new address: \"%s\"\n", text ? text->c_str() : "");
  // Here the caller gets the text form and no identifier. The text lives only until the handler
  // returns.
  self.srd_appleComplete(__func__, operation, nullptr, text ? text->c_str() : nullptr, RDRET_INUSE);
}

void DnsSdProvider::srd_appleDCB(DNSServiceRef, DNSServiceFlags flags, uint32_t interface_index,
                                 DNSServiceErrorType error, const char* full_name, const char* host,
                                 uint16_t port, uint16_t txt_length, const unsigned char* txt_record,
                                 void* argument) {
  Operation& operation = *static_cast<Operation*>(argument);
  DnsSdProvider& self = *operation.provider;
  operation.reply_flags = flags;
  self.context_.trace(__func__, 4, "fullname='%s' flags %s\n", shown(full_name), flag_words(flags).c_str());
  if (error != kDNSServiceErr_NoError) return self.fail(operation, error);
  // A host that is null or holds a separator fails the whole operation, whereas the search
  // handlers pass such a reply over.
  if (!fits_field(host)) return self.fail(operation, kDNSServiceErr_BadParam);
  const FromInterface from(operation.interface_index, interface_index);

  std::string_view name = host;
  if (name.ends_with('.')) name.remove_suffix(1);
  const OwnedIdentifier identifier(clone(*operation.identifier));
  auto& fields = identifier->fields;
  fields[RDSIT_UNIVERSE] = "mdns";
  fields[RDSIT_HOST] = name;
  // The port comes in network byte order. Port 5060 is 0x13C4, which a little-endian machine reads
  // as 0xC413 until ntohs swaps the bytes.
  fields[RDSIT_PORT] = std::to_string(ntohs(port));
  identifier->clear_attributes();
  // The old attributes are cleared first, so the result holds those of this record alone. A null
  // record simply leaves none.
  if (txt_record) read_txt_record({reinterpret_cast<const char*>(txt_record), txt_length}, *identifier);
  self.record_refusal(self.srd_appleComplete(__func__, operation, identifier.get(), nullptr, RDRET_OK));
}

}  // namespace qvx::rd
