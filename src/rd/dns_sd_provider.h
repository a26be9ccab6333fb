#pragma once

#include "qvx/clsdnssd.h"
#include "rd/identifier.h"
#include "rd/instance.h"
#include "rd/provider.h"

namespace qvx::rd {

/// The calls to the responder. Tests put answers of their own in.
struct DnsSd {
  decltype(&DNSServiceCreateConnection) create_connection = DNSServiceCreateConnection;
  decltype(&DNSServiceRegister) register_service = DNSServiceRegister;
  decltype(&DNSServiceBrowse) browse = DNSServiceBrowse;
  decltype(&DNSServiceResolve) resolve = DNSServiceResolve;
  decltype(&DNSServiceConstructFullName) construct_full_name = DNSServiceConstructFullName;
  decltype(&DNSServiceRefSockFD) socket = DNSServiceRefSockFD;
  decltype(&DNSServiceProcessResult) process = DNSServiceProcessResult;
  decltype(&DNSServiceRefDeallocate) deallocate = DNSServiceRefDeallocate;
};
DnsSd& dns_sd();

/// Carries operations out over DNS-SD. Each has a reference of its own. When the responder is lost all of
/// them are closed, and the next connection begins every request again.
class DnsSdProvider : public Provider {
 public:
  static constexpr uint32_t kMostReferences = 100;

  using Provider::Provider;
  ~DnsSdProvider() override;

  const char* name() const override;
  std::span<const char* const> universes() const override;
  std::span<const char* const> protocols() const override;
  uint32_t initialise() override;
  void terminate() override;
  uint32_t work(uint32_t& wait) override;
  uint32_t find_domains(uint32_t type, List& domains) override;
  uint32_t validate(Identifier& identifier, uint32_t operation) override;
  uint32_t operate(Identifier& identifier, uint32_t operation, Instance& instance) override;
  void release(ProviderObject& object) override;
  uint32_t originator(const ProviderObject& object, uint32_t& source) const override;
  List& properties() override;

 private:
  enum class Link { idle, down, up, replaying };
  enum class Event { start = 1, connected, lost, needed, tick, replayed };

  /// What an operation holds open at the responder.
  enum class Request { none, find_types, find_servers, resolve, publish };

  struct Operation : ProviderObject {
    DnsSdProvider* provider;
    OwnedIdentifier identifier;  // a copy
    Instance* instance;
    uint32_t operation;
    bool active = false;           // a registration that the responder has confirmed
    bool operated = false;         // known to its instance
    int32_t interface_index = -1;  // of the reply that is being handled
    DNSServiceFlags reply_flags = 0;
    uint32_t replays = 0, last_replay = 0;                      // how often, and the tick of the last time
    DNSServiceErrorType replay_error = kDNSServiceErr_NoError;  // which the caller is still to hear of

    Request request = Request::none;
    DNSServiceRef reference = nullptr;
    std::string service_name, type, domain, host, txt_record;
    uint16_t port = 0;
  };
  using OperationPtr = std::shared_ptr<Operation>;

  /// How a request is made, and what traces call it.
  struct Row {
    const char* name;
    const char* call;
    const char* location;
    const char* tag;
    DNSServiceErrorType (*issue)(Operation& operation, uint32_t interface_index);
  };
  static const Row& row(Request request);

  // The connection (dns_sd_connection.cpp).
  void srd_apple_conevent(Event event);
  void srd_apple_contry();
  void connect_patiently();
  void srd_appleAllClean();
  void srd_apple_replay();
  bool retries() const;
  void leave_time_after(uint32_t start_of_call, uint32_t times);
  bool may_try() const;
  bool srd_apple_concheck(DNSServiceErrorType error, uint32_t start_of_call, const char* location,
                          const char* tag);
  uint32_t srd_applePDErr(DNSServiceErrorType error, const char* call);
  void record_dns_sd(Provider* provider, DNSServiceErrorType error);
  void wait_for_withdrawal();

  // Requests (dns_sd_operations.cpp).
  uint32_t srd_appleMakeRegData(Operation& operation);
  uint32_t make_txt_record(Operation& operation);
  uint32_t srd_appleUnregister(Operation& operation);
  uint32_t begin(Operation& operation);
  uint32_t request(Operation& operation, Request request);
  bool has_room(const char* location);
  DNSServiceErrorType issue(Operation& operation);
  void close(Operation& operation);
  void process(Operation& operation);
  void report_failed_replays();

  // Replies (dns_sd_replies.cpp).
  static void DNSSD_API srd_appleRCB(DNSServiceRef, DNSServiceFlags, DNSServiceErrorType, const char*,
                                     const char*, const char*, void*);
  static void DNSSD_API srd_appleICB(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType,
                                     const char*, const char*, const char*, void*);
  static void DNSSD_API srd_appleTCB(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType,
                                     const char*, const char*, const char*, void*);
  static void DNSSD_API srd_appleDCB(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType,
                                     const char*, const char*, uint16_t, uint16_t, const unsigned char*,
                                     void*);
  uint32_t srd_appleComplete(const char* location, Operation& operation, Identifier* found, const char* text,
                             uint32_t status);
  void record_refusal(uint32_t callback_result);
  void fail(Operation& operation, DNSServiceErrorType error);

  Link link_ = Link::idle;
  Link after_connecting_ = Link::up;
  DNSServiceErrorType last_error_ = kDNSServiceErr_NoError;  // of the connection
  uint32_t next_attempt_ = 0;  // the tick from which to connect again, unless an operation needs it
  bool ever_connected_ = false;
  bool lacks_room_ = false;  // some requests are still to be made again, once others have left room for them
  bool in_callback_ = false;
  uint32_t references_ = 0;
  uint32_t losses_ = 0;
  std::vector<OperationPtr> operations_;
  List* properties_ = nullptr;  // made when it is asked for
};

/// "kDNSServiceErr_BadParam" and the like.
std::string dns_sd_error_name(DNSServiceErrorType error);

/// When to look for replies again, in milliseconds.
uint32_t srd_apple_cxGetNextTime(uint32_t current, bool more_coming, bool processed);

std::shared_ptr<Provider> make_dns_sd_provider(Context& context);

}  // namespace qvx::rd
