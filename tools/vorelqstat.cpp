#include "qvx/vorel_qstat_client.h"

int main(int count, char** arguments) { return vorelqstatmai(count, arguments); }
