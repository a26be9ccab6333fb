#ifndef QVX_DNS_SD_H
#define QVX_DNS_SD_H

// The standard DNS-SD interface, spoken to the Avahi responder. The system's header <dns_sd.h> holds the
// types and the contract; this library brings the functions, so programs don't link a DNS-SD library beside
// it.
//
// What differs: DNSServiceProcessResult doesn't wait when there is no reply. When the responder is gone it
// answers kDNSServiceErr_Unknown, and nothing but a lost or missing responder gives that code. Call it for
// registrations without a callback, too: otherwise a service whose name another host has already gets no
// other name, and is never offered.
//
// Each reference has a connection to the system bus, of which an account may have 256:
// kDNSServiceErr_Refused. Reply handlers may open and close references, their own included.
// DNSServiceRegister refuses names with control characters. DNSServiceAddRecord, DNSServiceReconfirmRecord
// and DNSServiceSetDefaultDomainForUser answer kDNSServiceErr_Unsupported, and DNSServiceUpdateRecord changes
// the TXT record of a service only.

#include <dns_sd.h>

#include "qvx/export.h"

QVX_API int DNSServiceRefSockFD(DNSServiceRef reference);
QVX_API DNSServiceErrorType DNSServiceProcessResult(DNSServiceRef reference);
QVX_API void DNSServiceRefDeallocate(DNSServiceRef reference);

QVX_API DNSServiceErrorType DNSServiceCreateConnection(DNSServiceRef* reference);
QVX_API DNSServiceErrorType DNSServiceRegisterRecord(DNSServiceRef connection, DNSRecordRef* record,
                                                     DNSServiceFlags flags, uint32_t interface_index,
                                                     const char* full_name, uint16_t type,
                                                     uint16_t record_class, uint16_t length, const void* data,
                                                     uint32_t ttl, DNSServiceRegisterRecordReply callback,
                                                     void* context);
QVX_API DNSServiceErrorType DNSServiceRemoveRecord(DNSServiceRef connection, DNSRecordRef record,
                                                   DNSServiceFlags flags);

QVX_API DNSServiceErrorType DNSServiceRegister(DNSServiceRef* reference, DNSServiceFlags flags,
                                               uint32_t interface_index, const char* name, const char* type,
                                               const char* domain, const char* host, uint16_t port,
                                               uint16_t txt_length, const void* txt_record,
                                               DNSServiceRegisterReply callback, void* context);
QVX_API DNSServiceErrorType DNSServiceAddRecord(DNSServiceRef reference, DNSRecordRef* record,
                                                DNSServiceFlags flags, uint16_t type, uint16_t length,
                                                const void* data, uint32_t ttl);
QVX_API DNSServiceErrorType DNSServiceUpdateRecord(DNSServiceRef reference, DNSRecordRef record,
                                                   DNSServiceFlags flags, uint16_t length, const void* data,
                                                   uint32_t ttl);

QVX_API DNSServiceErrorType DNSServiceBrowse(DNSServiceRef* reference, DNSServiceFlags flags,
                                             uint32_t interface_index, const char* type, const char* domain,
                                             DNSServiceBrowseReply callback, void* context);
QVX_API DNSServiceErrorType DNSServiceResolve(DNSServiceRef* reference, DNSServiceFlags flags,
                                              uint32_t interface_index, const char* name, const char* type,
                                              const char* domain, DNSServiceResolveReply callback,
                                              void* context);
QVX_API DNSServiceErrorType DNSServiceQueryRecord(DNSServiceRef* reference, DNSServiceFlags flags,
                                                  uint32_t interface_index, const char* full_name,
                                                  uint16_t type, uint16_t record_class,
                                                  DNSServiceQueryRecordReply callback, void* context);
QVX_API DNSServiceErrorType DNSServiceEnumerateDomains(DNSServiceRef* reference, DNSServiceFlags flags,
                                                       uint32_t interface_index,
                                                       DNSServiceDomainEnumReply callback, void* context);
QVX_API DNSServiceErrorType DNSServiceReconfirmRecord(DNSServiceFlags flags, uint32_t interface_index,
                                                      const char* full_name, uint16_t type,
                                                      uint16_t record_class, uint16_t length,
                                                      const void* data);
QVX_API DNSServiceErrorType DNSServiceSetDefaultDomainForUser(DNSServiceFlags flags, const char* domain);

/// 0 when the name was written, with room for kDNSServiceMaxDomainName bytes.
QVX_API int DNSServiceConstructFullName(char* full_name, const char* service, const char* type,
                                        const char* domain);

QVX_API void TXTRecordCreate(TXTRecordRef* record, uint16_t size, void* buffer);
QVX_API void TXTRecordDeallocate(TXTRecordRef* record);
QVX_API DNSServiceErrorType TXTRecordSetValue(TXTRecordRef* record, const char* key, uint8_t size,
                                              const void* value);
QVX_API DNSServiceErrorType TXTRecordRemoveValue(TXTRecordRef* record, const char* key);
QVX_API uint16_t TXTRecordGetLength(const TXTRecordRef* record);
QVX_API const void* TXTRecordGetBytesPtr(const TXTRecordRef* record);
QVX_API int TXTRecordContainsKey(uint16_t length, const void* record, const char* key);
QVX_API const void* TXTRecordGetValuePtr(uint16_t length, const void* record, const char* key,
                                         uint8_t* value_length);
QVX_API uint16_t TXTRecordGetCount(uint16_t length, const void* record);
QVX_API DNSServiceErrorType TXTRecordGetItemAtIndex(uint16_t length, const void* record, uint16_t index,
                                                    uint16_t key_size, char* key, uint8_t* value_length,
                                                    const void** value);

#endif
