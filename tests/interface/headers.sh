#!/bin/bash
# Each public header compiles alone, as C and as C++, with GCC and clang.
set -u
cd "$(dirname "$0")/../../include" || exit 1
result=0
check() {  # COMPILER LANGUAGE HEADER
  echo "#include \"$3\"" | "$1" -Wall -Wextra -Werror -I. -x "$2" -fsyntax-only - || result=1
}
for header in qvx/*.h; do
  check gcc c "$header"
  check g++ c++ "$header"
  check clang c "$header"
  check clang++ c++ "$header"
done
exit $result
