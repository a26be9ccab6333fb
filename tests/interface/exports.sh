#!/bin/bash
# exports.sh LIBRARY: the functions that the library exports are those that the public headers declare.
set -eu
cd "$(dirname "$0")/../../include"

# The preprocessor puts each declaration behind a mark; the name is what stands before the first parenthesis.
declared=$(for header in qvx/*.h; do echo "#include \"$header\""; done |
  g++ -std=c++20 -I. -x c++ -E -P -D'QVX_EXPORT_H' -D'QVX_API=@export' -D'QVX_PRINTF(format,first)=' - |
  tr '\n' ' ' | grep -oE '@export[^;{]*[;{]' |
  sed -E 's/__attribute__ *\(\([^)]*(\([^)]*\))?[^)]*\)\)//g; s/^[^(]*[^A-Za-z0-9_(]([A-Za-z0-9_]+) *[(;[].*/\1/' | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{print $3}' | sed 's/@.*//' | grep -vE '^(__asan|__tsan|__ubsan|__odr_asan|_init$|_fini$)' | sort -u)

if ! diff <(echo "$declared") <(echo "$exported"); then
  echo "'<' is declared but not exported, '>' is exported but not declared"
  exit 1
fi
