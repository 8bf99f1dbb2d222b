#!/bin/sh
resources=$(dirname "$(readlink -f -- "$0")")/resources
cd "$HOME" || exit 1
# Many systems have Python only under its numbered name.
[ -n "$PYTHON" ] || command -v python >/dev/null || export PYTHON=python3
# Each file that lies on a server which hangs keeps one of the runtime's few threads.
export UV_THREADPOOL_SIZE=32
exec "$resources/runtime/node" "$resources/app/build/main/index.js" "$@"
