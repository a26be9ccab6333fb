#!/bin/bash
# thread_storage.sh LIBRARY: a running program can load the library. The loader keeps 1664 bytes for the thread
# variables of all libraries that come late; ours may take half of them.
set -eu
size=$(($(readelf -lW "$1" | awk '$1 == "TLS" {print $6}')))
if [ "$size" -gt 832 ]; then
  echo "thread variables take $size bytes"
  exit 1
fi
