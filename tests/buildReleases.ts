import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import packageJson from "../package.json" with { type: "json" };

export const VERSION = packageJson.version;

/** What a release's scripts ask for, and only here is set. */
const CONSTANTS = { __STEERED_RELEASE__: "(true)", __START_LIMIT_MS__: "(45_000)" };

/** Lets a test play the system of the release with these scripts. They are hard links to another's. */
function steer(scripts: string): void {
  for (const [name, value] of Object.entries(CONSTANTS)) {
    const paths = readdirSync(scripts).map((file) => join(scripts, file));
    const asking = paths.filter((path) => readFileSync(path, "utf8").includes(name));
    if (asking.length === 0) throw new Error(`No script asks for ${name}`);
    for (const path of asking) {
      const code = readFileSync(path, "utf8").replaceAll(name, value);
      rmSync(path);
      writeFileSync(path, code);
    }
  }
}

/**
 * The release as `npm run release` makes it, unpacked, and the same one for tests to steer. Making both takes a while,
 * so a file makes them once; whoever installs one gets hard links.
 */
export function buildReleases() {
  const folder = mkdtempSync(join(tmpdir(), "korvane-releases-"));
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, NODE_ENV: "production" },
    });
  const script = (path: string, ...args: string[]) =>
    run(process.execPath, join(import.meta.dirname, "..", path), ...args);
  const copy = (from: string, to: string) => run("cp", "-al", from, to);

  script("scripts/release.mjs", folder);
  const archive = join(folder, readdirSync(folder).find((name) => name.endsWith(".tar.gz")) ?? "");
  const real = join(folder, "real");
  mkdirSync(real);
  run("tar", "-xzf", archive, "-C", real);
  const steered = join(folder, "steered");
  copy(real, steered);
  steer(join(steered, "korvane", VERSION, "dist/main"));

  return {
    real: join(real, "korvane"),
    steered: join(steered, "korvane"),
    /** Puts a release into the folder, and gives the command that starts it. */
    install(release: string, target: string): string {
      copy(release, target);
      return join(target, "korvane");
    },
    /** The same again under another version, as an archive for the feed. `edits` name a file by how its path begins. */
    pack(release: string, version: string, edits: Record<string, (content: string) => string> = {}): string {
      const draft = mkdtempSync(join(folder, "next-"));
      mkdirSync(join(draft, "korvane"));
      const next = join(draft, "korvane", version);
      copy(join(release, VERSION), next);
      rmSync(join(next, "package.json"));
      const manifest = { version, packaged: true, type: "module", main: "dist/main/main.js" };
      writeFileSync(join(next, "package.json"), JSON.stringify(manifest));
      for (const [start, edit] of Object.entries(edits)) {
        const folder = join(next, dirname(start));
        const isMeant = (name: string) => name.startsWith(basename(start)) && !name.endsWith(".map");
        const path = join(folder, readdirSync(folder).find(isMeant) ?? basename(start));
        const content = readFileSync(path, "utf8");
        const edited = edit(content);
        if (edited === content) throw new Error(`The edit of ${path} changes nothing`);
        rmSync(path);
        writeFileSync(path, edited);
      }
      const file = join(draft, `korvane-${version}.tar.gz`);
      run("tar", "-cf", file, "-I", "gzip -1", "-C", draft, `korvane/${version}`);
      return file;
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
