#!/bin/sh
# The machine's Chromium with a DevTools port beside the application's own pipe, so that a test can steer it, too.
exec "$(command -v chromium || command -v chromium-browser)" --remote-debugging-port=0 "$@"
