// Packs the built application for people who have only Chromium: release/korvane-VERSION-SYSTEM-ARCH.tar.gz, and beside
// it latest-SYSTEM.json, which names it. Both go into the feed's folder for the channel, once `releaseNotes` and
// `mandatory` say what they should.
// Unpacked, the folder holds the script `korvane`, a folder for each version, and the link `current` (ReleaseFolder.ts).
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { readJson, root } from "./project.mjs";
import { installPackages, runScript } from "./setup.mjs";

if (process.platform !== "linux") throw new Error("Releases can only be made on Linux, and for it.");
installPackages();
runScript("build.mjs");

const { version, description } = readJson("package.json");
const [target = join(root, "release")] = process.argv.slice(2);
mkdirSync(target, { recursive: true });
const draft = mkdtempSync(join(target, ".draft-"));
try {
  const top = join(draft, "korvane");
  fillRelease(join(top, version));
  symlinkSync(version, join(top, "current"));
  cpSync(join(root, "resources/launcher.sh"), join(top, "korvane"));
  chmodSync(join(top, "korvane"), 0o755);
  pack();
} finally {
  rmSync(draft, { recursive: true, force: true });
}

function pack() {
  const name = `korvane-${version}-${process.platform}-${process.arch}.tar.gz`;
  const archive = join(target, name);
  execFileSync("tar", ["-czf", archive, "--owner=0", "--group=0", "-C", draft, "korvane"]);
  const content = readFileSync(archive);
  const sha512 = createHash("sha512").update(content).digest("base64");
  const entry = {
    version,
    mandatory: false,
    releaseNotes: "",
    releaseDate: new Date().toISOString(),
    files: [{ path: name, sha512, size: content.length, arch: process.arch }],
  };
  writeFileSync(join(target, `latest-${process.platform}.json`), `${JSON.stringify(entry, null, 2)}\n`);
  console.log(`${archive} (${Math.round(content.length / 1e6)} MB)`);
}

/** @param {string} folder */
function fillRelease(folder) {
  // Source maps show our sources, the stand-ins play the cloud and the model: neither is for users.
  const isForUsers = (/** @type {string} */ path) =>
    !/\.map$|\/dist\/(local-services|development)$|\/createStandIns-[^/]*$|\/\.sources$/.test(path);
  cpSync(join(root, "dist"), join(folder, "dist"), { recursive: true, filter: isForUsers });
  cpSync(join(root, "resources"), join(folder, "resources"), { recursive: true });
  const extension = "packages/browser-mode-extension/.output/chrome-mv3";
  cpSync(join(root, extension), join(folder, "resources/chrome-mv3"), { recursive: true, filter: isForUsers });
  addKernel(join(folder, "resources/bundled-chromium"));
  addNativeModules(join(folder, "node_modules"));
  cpSync(process.execPath, join(folder, "node"));
  const manifest = { name: "korvane", version, description, packaged: true, type: "module", main: "dist/main/main.js" };
  writeFileSync(join(folder, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
  writeFileSync(join(folder, "NOTICES.txt"), notices().join("\n\n"));
}

/** What the licences of Node.js, the font and the libraries ask for. Some of these have only helped to build the others. */
function notices() {
  const places = ["LICENSE", "share/doc/nodejs/LICENSE", "share/doc/nodejs/copyright"];
  const ofNode = places.map((place) => join(dirname(process.execPath), "..", place)).find((path) => existsSync(path));
  if (!ofNode) console.warn("The licence of Node.js wasn't found. Whoever passes the archive on has to add it.");
  const { packages } = readJson("package-lock.json");
  const libraries = Object.keys(packages).filter(
    (path) => path.includes("node_modules/") && !packages[path].dev && existsSync(join(root, path, "package.json")),
  );
  return [
    `Node.js ${process.version}`,
    ...(ofNode ? [readFileSync(ofNode, "utf8")] : []),
    readFileSync(join(root, "src/renderer/ui-kit/styles/fonts/OFL.txt"), "utf8"),
    ...libraries.flatMap((path) => {
      const { name, version, license } = readJson(join(path, "package.json"));
      const texts = readdirSync(join(root, path)).filter((file) => /^(licen[cs]e|copying|notice)[^/]*$/i.test(file));
      return [`${name} ${version} (${license})`, ...texts.map((file) => readFileSync(join(root, path, file), "utf8"))];
    }),
  ];
}

/**
 * Store browsers run in the machine's own Chromium, at best the package's: a snap can't open their profiles. `--test-type`
 * drops the bar that would warn of `--host-resolver-rules` at each start.
 * @param {string} folder
 */
function addKernel(folder) {
  mkdirSync(folder);
  const command =
    'exec "$(command -v /usr/bin/chromium || command -v chromium || command -v chromium-browser)" --test-type "$@"';
  writeProgram(join(folder, "chrome"), command);
  // An update only replaces a kernel of another version.
  const digest = createHash("sha256").update(command).digest("hex");
  writeFileSync(join(folder, "version.txt"), `system-${digest.slice(0, 8)}\n`);
}

/**
 * What the bundler leaves outside, without the sources that it was compiled from.
 * @param {string} folder
 */
function addNativeModules(folder) {
  const files = [
    "better-sqlite3/package.json",
    "better-sqlite3/lib",
    "better-sqlite3/build/Release/better_sqlite3.node",
    "bindings",
    "file-uri-to-path",
    "koffi/package.json",
    "koffi/index.js",
    "koffi/src/koffi/index.js",
    "koffi/src/koffi/src/static.js",
    `@koromix/koffi-linux-${process.arch}`,
  ];
  for (const file of files) {
    cpSync(join(root, "node_modules", file), join(folder, file), { recursive: true });
  }
}

/**
 * @param {string} path
 * @param {string} command
 */
function writeProgram(path, command) {
  writeFileSync(path, `#!/bin/sh\n${command}\n`);
  chmodSync(path, 0o755);
}
