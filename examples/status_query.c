// Prints the state of the resources that are named on the command line, or of all.

#include <stdio.h>

#include "qvx/clsvorel_status.h"

/// The library says in its own words why a daemon isn't reached.
static int complain(void* unused, const char* text, size_t length) {
  (void)unused;
  // The precision bounds the output to `length` bytes, so the text needs no terminating zero.
  // printf expects that precision as an int, hence the cast.
  return fprintf(stderr, "%.*s", (int)length, text);
}

// The strings start out empty, so a getter that leaves its output alone still gives printf
// something valid to print.
static void print(const clsvorel_res* resource) {
  const char* name = "";
  const char* state = "";
  const char* text = "";
  uint32_t code = 0;
  clsvorel_res_get_name(resource, &name);
  clsvorel_res_get_op_status(resource, &code, &text);
  clsvorel_res_get_attr(resource, "STATE", &state);
  printf("%s: %s\n", name, code == CLSVOREL_OK ? state : text);
}

int main(int count, char** arguments) {
  clsvorel_ctx context = {0};
  clsvorel_splist* names = NULL;
  clsvorel_reslist* resources = NULL;
  clsvorel_res* resource = NULL;

  if (clsvorel_init_api(&context, 0, NULL, complain, NULL, 0) != CLSVOREL_OK) return 1;
  clsvorel_splist_create(&context, &names);
  clsvorel_reslist_create(&context, &resources);
  // Index 0 is the program's own name. Without arguments nothing is added, and the query goes out
  // with an empty list, which stands for all resources.
  for (int i = 1; i < count; ++i) clsvorel_splist_append(names, arguments[i], NULL);

  const uint32_t result = clsvorel_stat2(names, CLSVOREL_RESOURCE, NULL, NULL, NULL, 0, resources);
  if (result == CLSVOREL_UNREACHABLE) fprintf(stderr, "The resource daemon does not answer.\n");
  // Runs whatever the query returned, so that resources which did arrive are shown even when the
  // exit code will be 1.
  for (uint32_t end = clsvorel_reslist_first(resources, &resource); end == CLSVOREL_OK;
       end = clsvorel_reslist_next(resources, &resource)) {
    print(resource);
  }

  clsvorel_reslist_destroy(&resources);
  clsvorel_splist_destroy(&names);
  clsvorel_term(&context);
  return result == CLSVOREL_OK ? 0 : 1;
}
