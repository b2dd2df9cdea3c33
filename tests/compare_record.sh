#!/usr/bin/env bash
# compare_record.sh PROGRAM RECORD
# Compares what `PROGRAM --words` prints with its record, to find changes that nobody intended.
set -euo pipefail
cd "$(dirname "$0")/.."
program=$1 record=$2
shown=$("$program" --words)

# Above each difference, diff prints the last line that isn't indented: the name of the view, effect or scene.
if diff -U 1 -F '^[^ ]' --label recorded "$record" --label shown <(echo "$shown"); then exit; fi
name=$(basename "$program")
echo "If this is right, save it:"
echo "cmake --build build --target $name && build/$name --words > $record"
exit 1
