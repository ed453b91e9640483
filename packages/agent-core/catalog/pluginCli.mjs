// The command-line tool of a Korvane plugin: node cli.mjs version | health | profile | authorize
// It reads a JSON request from standard input, prints a JSON answer, and touches only the folder that it lies in.
import { readFileSync, renameSync, writeFileSync } from "node:fs";

const beside = (name) => new URL(name, import.meta.url);
const manifest = readJson(beside("plugin.json"));
const { now = Date.now(), authorization: granted } = readJson(0) ?? {};

const commands = {
  version: () => ({ version: manifest.version }),
  health: () => ({
    version: manifest.version,
    skills: manifest.skills,
    isAuthorized: currentAuthorization() !== null,
  }),
  profile: () => ({ authorization: currentAuthorization() }),
  authorize() {
    writeFileSync(beside("authorization.new"), JSON.stringify(granted), { mode: 0o600, flush: true });
    renameSync(beside("authorization.new"), beside("authorization.json"));
    return { authorization: currentAuthorization() };
  },
};

const command = process.argv[2];
if (!Object.hasOwn(commands, command)) fail(`Usage: cli.mjs ${Object.keys(commands).join(" | ")}`);
else if (!Array.isArray(manifest?.skills)) fail("plugin.json is missing or damaged");
else console.log(JSON.stringify(commands[command]()));

function currentAuthorization() {
  const authorization = readJson(beside("authorization.json"));
  return authorization?.expiresAt > now ? authorization : null;
}

/** Undefined when it is missing or damaged. One that is merely locked throws, or it would count as lost. */
function readJson(file) {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch (error) {
    if (error instanceof SyntaxError || error.code === "ENOENT") return undefined;
    throw error;
  }
}

function fail(message) {
  console.error(message);
  process.exitCode = 1;
}
