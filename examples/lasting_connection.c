// A connection that outlives a failure of its network: `lasting_connection` waits for others, and
// `lasting_connection HOST` sends a number there each second. Take the network away for some seconds: the
// numbers go on where they stopped. Needs no daemon. Two network namespaces can play the hosts (as root):
//
//   ip netns add a; ip netns add b
//   ip link add eth9 netns a type veth peer name eth9 netns b
//   ip -n a address add 10.9.0.1/24 dev eth9; ip -n a link set eth9 up
//   ip -n b address add 10.9.0.2/24 dev eth9; ip -n b link set eth9 up
//   export RUVO_DEVELOPMENT_ENVIRONMENT=true ZELK_CLUSTER_GUID=example
//   export QVX_NETWORK_CLASS=eth9:10.9.0.0,cluster_interconnect
//   ZELK_HOST_NAME=a ip netns exec a lasting_connection &
//   ZELK_HOST_NAME=b ip netns exec b lasting_connection a

#include <semaphore.h>
#include <stdio.h>
#include <unistd.h>

#include "qvx/zelk.h"
#include "qvx/zelkha.h"

static const char kProcess[] = "lasting_connection", kPort[] = "numbers";

static uint64_t layer;
static sem_t has_news;          // of this program's own endpoint
static volatile uint32_t lost;  // why that has ended

/// `endpoint`: of accepted connections, else 0.
static void hear(uint64_t endpoint, uint64_t cookie, const zelkhaCbInfo* info) {
  (void)cookie;
  switch (info->reqType) {
    case zelkhaRequestTypeAccept:
      zelkhaAcceptF(ZELK_HERE, layer, info->endpId, info->endpId, hear, 0);
      break;
    case zelkhaRequestTypeRecv:
      printf("%.*s from %s\n", (int)info->len, (const char*)info->data, info->addr);
      break;
    case zelkhaRequestTypeDisconnect:
      if (endpoint) {
        printf("A connection has ended: %s\n", zelkretTranslate(info->ret));
        zelkhaEndpointCloseF(ZELK_HERE, layer, endpoint, 0);
        break;
      }
      // fall through
    case zelkhaRequestTypeConnect:
    case zelkhaRequestTypeSend:
      if (info->ret) lost = info->ret;
      sem_post(&has_news);
      break;
  }
}

static uint32_t serve(uint64_t endpoint) {
  uint64_t group;
  uint32_t result = zelkhaGroupCreateF(ZELK_HERE, layer, &group, 0);
  if (!result) result = zelkhaGroupAssociateF(ZELK_HERE, layer, group, endpoint, 0);
  if (!result) result = zelkhaPublishF(ZELK_HERE, layer, endpoint, kPort, 0);
  if (!result) sem_wait(&has_news);  // its end is all that a listener hears of itself
  return result ? result : lost;
}

static uint32_t count(uint64_t endpoint, const char* host) {
  uint32_t result = zelkhaConnectF(ZELK_HERE, layer, endpoint, host, kPort, kProcess, 0, 0);
  for (int number = 1; !result; ++number) {
    char text[16];
    const int length = snprintf(text, sizeof text, "%d", number);
    sem_wait(&has_news);
    result = lost;
    if (!result) result = zelkhaSendF(ZELK_HERE, layer, endpoint, NULL, NULL, NULL, text, length, 0, 0);
    sleep(1);
  }
  return result;
}

int main(int argc, char** argv) {
  const char* const name = argc > 1 ? NULL : kProcess;  // NULL: one that no other process has
  uint64_t endpoint;
  setvbuf(stdout, NULL, _IOLBF, 0);
  sem_init(&has_news, 0, 0);
  uint32_t result = zelkInitializeF(ZELK_HERE, NULL, ZELK_THREADED);
  if (!result) result = zelkhaInitializeF(ZELK_HERE, &layer, 0);
  if (!result) result = zelkhaSetAttributeStringF(ZELK_HERE, layer, layer, "haBootstrap", "true", 4, 0);
  if (!result) result = zelkhaRegisterF(ZELK_HERE, layer, name, 0);
  if (!result) result = zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, 0, hear, 0);
  if (!result) result = argc > 1 ? count(endpoint, argv[1]) : serve(endpoint);
  fprintf(stderr, "%s: %s\n", kProcess, zelkretTranslate(result));
  if (layer) zelkhaShutdownF(ZELK_HERE, layer, 0);
  zelkShutdownF(ZELK_HERE, 0);
  return result != 0;
}
