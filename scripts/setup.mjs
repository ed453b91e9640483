// Everything a bare machine lacks: packages from the lock, the compiled SQLite, a browser.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, dirname, join } from "node:path";
import { readJson, root } from "./project.mjs";

/** Fedora's isn't on the PATH as "chromium". */
const FEDORA_CHROMIUM = "/usr/lib64/chromium-browser/chromium-browser";
/** Debian packages, each with a program on the PATH or a file that shows it is there. */
export const BROWSER = { chromium: existsSync(FEDORA_CHROMIUM) ? FEDORA_CHROMIUM : "chromium" };
export const DESKTOP_TOOLS = {
  "fonts-noto-cjk": "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc",
  yad: "yad",
  // The pictures in messages and file dialogs, such as a folder's.
  "adwaita-icon-theme": "/usr/share/icons/Adwaita/index.theme",
  xdotool: "xdotool",
  wmctrl: "wmctrl",
  ffmpeg: "ffmpeg",
  procps: "ps",
  "xdg-utils": "xdg-open",
  "libsecret-tools": "secret-tool",
};
export const TEST_DISPLAY = { xvfb: "Xvfb", openbox: "openbox", tint2: "tint2", openssl: "openssl" };
export const TEST_CLIENTS = { curl: "curl" };
/** Not needed where a compiled SQLite can be fetched. */
const COMPILER = { python3: "python3", make: "make", "g++": "g++" };

/**
 * Brings node_modules in line with the lock. The system's packages come first: nobody wants to hear after minutes of
 * building that one is missing.
 * @param {Record<string, string>} [needed] without these the command ends
 * @param {Record<string, string>} [useful]
 */
export function installPackages(needed = {}, useful = {}) {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const { modules } = process.versions;
  const hasPackages = readMark("lock") === lock;
  // Compiled for one Node.js, it doesn't load in another.
  const hasSqlite = hasPackages && readMark("sqlite") === modules;
  installSystemPackages(needed, hasSqlite || existsSync(sqliteCache()) ? useful : { ...useful, ...COMPILER });
  if (!hasPackages) {
    requireWritable(markFile("lock"));
    console.log("Installing packages…");
    const install = ["ci", "--ignore-scripts", "--no-audit", "--no-fund"];
    // What the cache knows of a package may be older than the lock; asking about each takes a third of the time.
    const { status } = npm(...install, "--prefer-offline");
    if (status !== 0) exitOnFailure(npm(...install));
  }
  if (!hasSqlite) provideSqlite();
  writeMark("sqlite", modules);
  writeMark("lock", lock);
}

/** @param {string} name */
const markFile = (name) => join(root, `node_modules/.installed-${name}`);

/** @param {string} name */
function readMark(name) {
  return existsSync(markFile(name)) ? readFileSync(markFile(name), "utf8") : undefined;
}

/**
 * @param {string} name
 * @param {string} text
 */
function writeMark(name, text) {
  if (readMark(name) === text) return;
  // Renamed into place, since work trees may share this file by a hard link.
  writeFileSync(`${markFile(name)}.new`, text);
  renameSync(`${markFile(name)}.new`, markFile(name));
}

/**
 * Installs the missing ones where that needs no question (Debian as root), else names the one command that does.
 * @param {Record<string, string>} needed
 * @param {Record<string, string>} [useful]
 */
function installSystemPackages(needed, useful = {}) {
  if (process.platform !== "linux") return;
  const neededNames = missingOf(needed);
  const usefulNames = missingOf(useful);
  const missing = [...neededNames, ...usefulNames];
  if (missing.length === 0) return;
  if (process.getuid?.() === 0 && isInstalled("apt-get")) {
    console.log(`Installing ${missing.join(", ")}…`);
    if (aptGet("update") && aptGet("install", "--yes", "--no-install-recommends", ...missing)) return;
  }
  if (neededNames.length > 0) console.error(`Korvane needs ${neededNames.join(", ")}.`);
  if (usefulNames.length > 0) console.error(`Korvane works better with ${usefulNames.join(", ")}.`);
  // Of Chromium the application itself would say the same, had it been built.
  const { chromium } = readJson("resources/i18n/more/en/missingSoftware.json");
  const advice = missing.includes("chromium") ? chromium : "To install:\n  sudo apt-get install {{packages}}";
  console.error(advice.replace("{{packages}}", missing.join(" ")));
  if (neededNames.length > 0) process.exit(1);
}

/**
 * What root has made here, as after `sudo npm start`, nobody else can renew.
 * @param {string} path of what isn't there yet, the nearest folder that is has to be writable
 * @returns {void}
 */
export function requireWritable(path) {
  try {
    accessSync(path, constants.W_OK);
  } catch (error) {
    const { code } = Object(error);
    if (code === "ENOENT") return requireWritable(dirname(path));
    if (code !== "EACCES") return;
    console.error(`${path} belongs to somebody else, perhaps because Korvane was once started with sudo.`);
    console.error(`To make the project's folder yours:\n  sudo chown -R "$(id -u)" "${root}"`);
    process.exit(1);
  }
}

/**
 * Runs one of the project's scripts, and ends this process when it fails.
 * @param {string} name
 */
export function runScript(name) {
  exitOnFailure(spawnSync(process.execPath, [join(root, "scripts", name)], { stdio: "inherit" }));
}

/** Compiling takes longer than all the rest of an install, so the result is kept per machine. */
function provideSqlite() {
  const cached = sqliteCache();
  const built = join(root, "node_modules/better-sqlite3/build/Release/better_sqlite3.node");
  if (existsSync(cached)) {
    mkdirSync(dirname(built), { recursive: true });
    // Renamed, too: a running application has the old one open.
    copyFileSync(cached, `${built}.new`);
    renameSync(`${built}.new`, built);
    return;
  }
  console.log("Compiling SQLite, once for this machine (about two minutes)…");
  const { status } = npm("rebuild", "better-sqlite3");
  // The compiler's own words don't say what to do.
  if (status !== 0) installSystemPackages(COMPILER);
  exitOnFailure({ status });
  mkdirSync(dirname(cached), { recursive: true });
  copyFileSync(built, `${cached}.${process.pid}`);
  renameSync(`${cached}.${process.pid}`, cached);
}

function sqliteCache() {
  const { version } = readJson("package-lock.json").packages["node_modules/better-sqlite3"];
  return join(
    process.env.XDG_CACHE_HOME || join(homedir(), ".cache"),
    "korvane-build",
    `better-sqlite3-${version}-${process.versions.modules}-${process.platform}-${process.arch}.node`,
  );
}

/** @param {Record<string, string>} packages */
function missingOf(packages) {
  return Object.entries(packages).flatMap(([name, proof]) => (isInstalled(proof) ? [] : [name]));
}

/** @param {string} proof */
function isInstalled(proof) {
  if (proof.startsWith("/")) return existsSync(proof);
  const paths = (process.env.PATH ?? "").split(delimiter).map((folder) => join(folder, proof));
  // A snap may open neither hidden folders nor our temporary files.
  return paths.some((path) => existsSync(path) && basename(realpathSync(path)) !== "snap");
}

/** @param {...string} args */
function aptGet(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  return spawnSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", "ignore", "inherit"] }).status === 0;
}

/** @param {...string} args */
function npm(...args) {
  const cli = process.env.npm_execpath;
  /** @type {import("node:child_process").SpawnSyncOptions} */
  const options = { cwd: root, stdio: ["ignore", "inherit", "inherit"] };
  return cli
    ? spawnSync(process.execPath, [cli, ...args], options)
    : spawnSync("npm", args, { ...options, shell: process.platform === "win32" });
}

/** @param {{ status: number | null }} result */
function exitOnFailure({ status }) {
  if (status !== 0) process.exit(status ?? 1);
}
