// Offers a service for some seconds, and prints what others find of services of its kind. Needs the host's
// Avahi daemon.

#include <stdio.h>

#include "qvx/rd.h"

typedef struct results {
  rd_cx* context;
  rdsi* server;  // the first that was found
} results;

static uint32_t offered(void* user, rdoi* instance, rdsi* service, const char* text, uint32_t state,
                        uint32_t operation) {
  (void)user, (void)instance, (void)service, (void)text, (void)operation;
  printf("Offering a clock: %s\n", rdret_ToString(state));
  return RDRET_OK;
}

static uint32_t found(void* user, rdoi* instance, rdsi* service, const char* text, uint32_t state,
                      uint32_t operation) {
  (void)instance;
  results* seen = user;
  char* form = NULL;
  if (!service) {
    printf("The search has ended: %s\n", rdret_ToString(state));
    return RDRET_OK;
  }
  rdsi_ToString(service, 0, &form);
  printf("%s: %s\n", operation == RDOP_FIND_DETAILS ? "details" : text, form);
  rd_cxStrFree(seen->context, form);
  if (!seen->server) rdsi_Clone(service, &seen->server);
  return RDRET_OK;
}

int main(void) {
  results seen = {0};
  rdsi *clock = NULL, *kind = NULL;
  rdoi *offer = NULL, *search = NULL, *details = NULL;
  if (rd_cxInit(&seen.context, NULL, 0, 0, NULL, NULL) != RDRET_OK) return 1;

  rd_cxStringToSi(seen.context, 0, "mdns:clock._tcp://:2016/zone=utc/Tower clock", &clock);
  if (rd_cxRegister(seen.context, clock, RDOP_REGISTER, offered, NULL, &offer) != RDRET_OK) {
    fprintf(stderr, "%s\n", rd_cxGetErrStr(seen.context));
    rd_cxTerm(seen.context);
    return 1;
  }
  rd_cxStringToSi(seen.context, 0, "mdns:clock._tcp", &kind);
  rd_cxFind(seen.context, RDOP_FIND_SERVERS, kind, found, &seen, &search);
  rd_cxWork(seen.context, 3000);

  if (seen.server) {
    rd_cxFind(seen.context, RDOP_FIND_DETAILS, seen.server, found, &seen, &details);
    rd_cxWork(seen.context, 1000);
  }
  rd_cxTerm(seen.context);  // withdraws the service and ends all that belongs to the context
  return 0;
}
