import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { copyApplication, PROJECT } from "./copyApplication.ts";

/** A copy of the built application whose page also holds stand-ins: those that this file's `addStandIns` adds. */
export async function buildWithStandIns(fixture = "addStandIns.fixture.tsx") {
  const { dist, ...copy } = copyApplication(["main", "bridge"]);
  const renderer = join(dist, "renderer");
  cpSync(await buildPages(), renderer, { recursive: true });
  const page = join(renderer, "index.html");
  const choice = `<head><meta name="stand-ins" content="${fixture}" />`;
  writeFileSync(page, readFileSync(page, "utf8").replace("<head>", choice));
  return copy;
}

/** One build holds the stand-ins of all files, and whoever comes while it is being made waits for it. */
async function buildPages(): Promise<string> {
  const folder = join(PROJECT, "node_modules/.cache/stand-ins");
  mkdirSync(folder, { recursive: true });
  const sources = createHash("sha256").update(readFileSync(join(PROJECT, "dist/.sources")));
  for (const name of readdirSync(import.meta.dirname)) sources.update(readFileSync(join(import.meta.dirname, name)));
  const build = [process.execPath, join(import.meta.dirname, "buildPages.mjs"), folder, sources.digest("hex")];
  await promisify(execFile)("flock", [join(folder, "lock"), ...build], {
    env: { ...process.env, NODE_ENV: "production" },
  });
  return join(folder, "renderer");
}
