#!/bin/sh
# Starts the current version of a release. While `previous` is there, that one has yet to prove itself, and the one that
# it replaced watches over it (src/main/update/install/VersionTrial.ts).
here=$(dirname "$(readlink -f "$0")")
trial=$here/previous/dist/main/version-trial.js
[ ! -f "$trial" ] || exec "$here/previous/node" "$trial" "$@"
exec "$here/current/node" "$here/current" "$@"
