#!/usr/bin/env bash
# Runs the subcommands of a built program as an installation would, each on an empty data folder.
#   scripts/try-program.sh build/kestrowandelin
set -euo pipefail
program=$(realpath "$1")
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT
unset DISPLAY WAYLAND_DISPLAY KESTROWANDELIN_DB KESTTROWANDELIN_DB
export GDK_BACKEND=x11 GSK_RENDERER=cairo GSETTINGS_BACKEND=memory

KESTROWANDELIN_DATA_ROOT=$scratch/headless "$program" pipe-cleaner --headless-safe

KESTROWANDELIN_DATA_ROOT=$scratch/gui \
  xvfb-run --auto-servernum --server-args="-screen 0 1280x800x24 -noreset" "$program" pipe-cleaner --gui
if ! grep -q '^PASS [0-9]*   FAIL 0   SKIP 0 ' "$scratch/gui/pipe-cleaner-report.txt"; then
  echo "With a screen, the self-check must skip no phase." >&2
  exit 1
fi

KESTROWANDELIN_DATA_ROOT=$scratch/tp5 "$program" tp5 muster
