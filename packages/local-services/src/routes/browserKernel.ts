import { createHash } from "node:crypto";
import { gzipSync } from "node:zlib";
import { bytes, json } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";

/** An application keeps the kernel it has until this changes, so it must change with the script. */
const VERSION = "local-1";
const PLATFORM_KEY = `${process.platform}-${process.arch}`;
const ARCHIVE_PATH = `/browser-kernel/${PLATFORM_KEY}/${VERSION}/korvane.tar.gz`;
const TAR_BLOCK = 512;

/** `exec`, so that the browser has the process id that its launcher knows. */
const CHROME_SCRIPT = `#!/bin/sh
[ "$(id -u)" = 0 ] && set -- --no-sandbox "$@"
[ -z "$DISPLAY$WAYLAND_DISPLAY" ] && set -- --headless=new "$@"
exec "\${KORVANE_TEST_CHROMIUM:-$(command -v chromium || command -v chromium-browser || echo /usr/bin/chromium)}" "$@"
`;

/** The kernel store. Its kernel is a script that starts the machine's own Chromium. */
export const browserKernelService: Service = {
  name: "browser-kernel",
  host: "api",
  routes: {
    "GET /browser-kernel/manifest.json": () => json({ [PLATFORM_KEY]: VERSION }),
    [`GET ${ARCHIVE_PATH}`]: () => {
      const archive = kernelArchive();
      const answer = bytes(archive, "application/gzip");
      return { ...answer, headers: { ...answer.headers, "content-length": String(archive.length) } };
    },
    [`GET ${ARCHIVE_PATH}.sha256`]: () => {
      const digest = createHash("sha256").update(kernelArchive()).digest("hex");
      return bytes(Buffer.from(`${digest}  korvane.tar.gz\n`), "text/plain");
    },
  },
};

function kernelArchive(): Buffer {
  return gzipSync(tarOfOneProgram("chrome", Buffer.from(CHROME_SCRIPT)));
}

/** A header block, the content in whole blocks, and the two empty blocks that end an archive. */
function tarOfOneProgram(name: string, content: Buffer): Buffer {
  const tar = Buffer.alloc((Math.ceil(content.length / TAR_BLOCK) + 3) * TAR_BLOCK);
  const octal = (value: number, digits: number) => `${value.toString(8).padStart(digits, "0")}\0`;
  const [mode, owner, group, modifiedAt] = [octal(0o755, 7), octal(0, 7), octal(0, 7), octal(1_700_000_000, 11)];
  const [blankChecksum, plainFile] = [" ".repeat(8), "0"];
  tar.write(name);
  tar.write([mode, owner, group, octal(content.length, 11), modifiedAt, blankChecksum, plainFile].join(""), 100);
  tar.write("ustar\u000000", 257);
  const checksum = tar.reduce((sum, byte) => sum + byte);
  tar.write(octal(checksum, 6), 148);
  content.copy(tar, TAR_BLOCK);
  return tar;
}
