// Lists the networks that a cluster's profile names for a host: list_networks FILE [HOST]. Such a file:
//
//   <kp:Kiveo-Profile xmlns:kp="http://xmlns.quarvex/2005/11/kiveo-profile">
//     <kp:Network-Profile>
//       <kp:HostNetwork HostName="*">
//         <kp:Network IP="192.0.2.0" Adapter="eth0" Use="public"/>
//         <kp:Network IP="10.9.0.0" Adapter="eth1" Use="cluster_interconnect"/>
//       </kp:HostNetwork>
//     </kp:Network-Profile>
//   </kp:Kiveo-Profile>

#include <stdio.h>
#include <stdlib.h>

#include "qvx/clskiveo_network.h"

enum { LONGEST_PROFILE = 1 << 20, MOST_NETWORKS = 64 };

static int fail(const char* what, uint32_t result) {
  fprintf(stderr, "%s: %s\n", what, clskiveo_getErrStr(result));
  return EXIT_FAILURE;
}

int main(int argc, char** argv) {
  static char text[LONGEST_PROFILE + 1];
  FILE* const file = argc > 1 ? fopen(argv[1], "r") : NULL;
  if (!file) {
    fprintf(stderr, "usage: %s FILE [HOST]\n", argv[0]);
    return EXIT_FAILURE;
  }
  text[fread(text, 1, LONGEST_PROFILE, file)] = '\0';
  fclose(file);

  // Work on profiles alone needs neither the daemon nor keys.
  clskiveocx* context;
  uint32_t result = clskiveo_Init(&context, CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, NULL);
  if (result) return fail("cannot start", result);

  clskiveop* profile = NULL;
  clskiveox_netintf networks[MOST_NETWORKS];
  uint64_t count = MOST_NETWORKS;
  result = clskiveo_makeProfile(context, &profile);
  if (!result) result = clskiveo_profileSetXmlText(profile, text);
  if (!result) result = clskiveox_prfGetNetIntfs(profile, argc > 2 ? argv[2] : NULL, 0, &count, networks);
  for (uint64_t i = 0; !result && i < count; ++i) {
    printf("%-16s %-40s %s%s%s\n", networks[i].adapter, networks[i].address,
           networks[i].use & CLSKIVEO_NET_INTERCONNECT ? "interconnect " : "",
           networks[i].use & CLSKIVEO_NET_PUBLIC ? "public " : "",
           networks[i].use & CLSKIVEO_NET_STORAGE ? "storage" : "");
  }
  clskiveo_profileDestroy(profile);
  clskiveo_Term(context);
  return result ? fail(argv[1], result) : EXIT_SUCCESS;
}
