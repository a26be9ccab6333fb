#!/bin/bash
# stays_loaded.sh LIBRARY: a thread that nobody can stop may still run in it when a program closes it.
set -eu
readelf -dW "$1" | grep -q 'Flags:.*NODELETE'
