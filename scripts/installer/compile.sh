#!/bin/sh
# Makes module.exe and launcher.exe, the same bytes every time. They are committed, so this is only needed after a change
# to their sources. It takes Debian's gcc-mingw-w64-x86-64-win32.
set -e
cd "$(dirname "$0")"
echo '1 24 "as-invoker.manifest"' | x86_64-w64-mingw32-windres -O coff -o manifest.o
for name in module launcher; do
  x86_64-w64-mingw32-gcc -Wall -Os -s -municode -mwindows -Wl,--no-insert-timestamp -o $name.exe $name.c manifest.o
done
rm manifest.o
