#!/bin/sh
# Starts the current version of a release. While `previous` is there, that version has yet to show that it works: if it
# fails before, the one it replaced takes its place again, and finds in `failed` what to tell the user.
here=$(dirname "$(readlink -f "$0")")
if [ -d "$here/previous/" ]; then
  # For the application alone, which quits in order.
  trap : HUP INT TERM
  "$here/current/node" "$here/current" "$@"
  status=$?
  case $status in 0 | 129 | 130 | 143) exit $status ;; esac
  [ -d "$here/previous/" ] || exit $status
  ln -sfn "$(readlink "$here/current")" "$here/failed"
  mv -fT "$here/previous" "$here/current"
  # Somebody has killed it, and may not want another one now.
  [ $status -ne 137 ] || exit $status
  trap - HUP INT TERM
fi
exec "$here/current/node" "$here/current" "$@"
