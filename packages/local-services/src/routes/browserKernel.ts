import { createHash } from "node:crypto";
import { gzipSync } from "node:zlib";
import { bytes, json, Refusal } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import { siteKeyDigest } from "../marketplace/siteCertificate.ts";

const PLATFORM_KEY = `${process.platform}-${process.arch}`;
const ARCHIVE_PATH = `/browser-kernel/${PLATFORM_KEY}/*/korvane.tar.gz`;
const TAR_BLOCK = 512;

/** The kernel store. Its kernel is a script that starts the machine's own Chromium. */
export const browserKernelService: Service = {
  name: "browser-kernel",
  host: "api",
  routes: {
    "GET /browser-kernel/manifest.json": ({ world }) => json({ [PLATFORM_KEY]: kernelVersion(world.dir) }),
    [`GET ${ARCHIVE_PATH}`]: (call) => {
      const archive = kernelArchive(call);
      const answer = bytes(archive, "application/gzip");
      return { ...answer, headers: { ...answer.headers, "content-length": String(archive.length) } };
    },
    [`GET ${ARCHIVE_PATH}.sha256`]: (call) =>
      bytes(Buffer.from(`${sha256(kernelArchive(call))}  korvane.tar.gz\n`), "text/plain"),
  },
};

/** An application keeps the kernel it has until this changes, so it follows the script and the sites' key in it. */
export function kernelVersion(dir: string): string {
  return `local-${sha256(chromeScript(dir)).slice(0, 8)}`;
}

/**
 * `exec`, so that the browser has the process id that its launcher knows. `--test-type` drops the warning bar about the
 * other flags. The package's Chromium comes before others on the PATH, since a snap can't open a store's profile.
 */
const chromeScript = (dir: string) => `#!/bin/sh
set -- --ignore-certificate-errors-spki-list=${siteKeyDigest(dir).toString("base64")} --test-type "$@"
[ "$(id -u)" = 0 ] && set -- --no-sandbox "$@"
[ -z "$DISPLAY$WAYLAND_DISPLAY" ] && set -- --headless=new "$@"
exec "\${KORVANE_TEST_CHROMIUM:-$(command -v /usr/bin/chromium || command -v chromium || command -v chromium-browser)}" "$@"
`;

function kernelArchive({ world, wildcards: [version] }: Call): Buffer {
  if (version !== kernelVersion(world.dir)) throw new Refusal(404, "NOT_FOUND", `There is no kernel ${version}.`);
  return gzipSync(tarOfOneProgram("chrome", Buffer.from(chromeScript(world.dir))));
}

const sha256 = (content: string | Buffer) => createHash("sha256").update(content).digest("hex");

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
