#!/bin/bash
# Classes that two headers define under one name: the linker would keep the functions of one for both.
set -euo pipefail
cd "$(dirname "$0")/../.."
find src -name '*.h' | sort | xargs awk '
  FNR == 1 { space = "" }
  /^namespace / { space = $2 }
  /^(class|struct|union|enum|enum class) [A-Za-z_]+( final)?( :[^;]*)?( \{.*)?$/ {
    sub(/^(enum )?[a-z]+ /, "")
    name = space "::" $1
    if (name in file && file[name] != FILENAME) { print name " in " file[name] " and " FILENAME; found = 1 }
    file[name] = FILENAME
  }
  END { if (length(file) < 100) { print "no classes found"; found = 1 }; exit found }'
