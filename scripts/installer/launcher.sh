#!/bin/sh
resources=$(dirname "$(readlink -f -- "$0")")/resources
cd "$HOME" || exit 1
exec "$resources/runtime/node" "$resources/app/build/main/index.js" "$@"
