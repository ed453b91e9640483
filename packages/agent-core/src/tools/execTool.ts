/*
 * Defines the tool that runs a shell command and reports its exit code, the end of its output and
 * the files it changed. Changes are found by comparing two listings of outputFolder, taken before
 * and after the command. The time limit and the abort signal end a command in the same way,
 * through killWithDescendants, after which the child's close event lets execute return.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { nonBlankText, openRecord } from "@korvane/protocol";
import { omitBy } from "es-toolkit";
import { defineTool, operationOn, type Tool } from "./Tool.ts";

const TIME_LIMIT_MS = 60_000;
const KEPT_OUTPUT = 50_000;
/**
 * KEY must be a whole piece between underscores, so API_KEY and api_key match but KEYBOARD
 * doesn't. TOKEN and the words after it match anywhere in a name.
 */
const PRIVATE_VARIABLE = /^(KORVANE|QUORELL|DUNMERE)_|TOKEN|SECRET|PASSWORD|CREDENTIAL|(^|_)KEY($|_)/i;

export const execTool = (): Tool =>
  defineTool({
    name: "exec",
    description: "Runs a shell command in the workspace, for at most a minute.",
    writes: true,
    args: openRecord({ command: nonBlankText }),
    prepare: ({ command }, { run, workspace, outputFolder }) => ({
      operation: operationOn(run.say("Run a command", "执行命令"), workspace, [
        ["command", run.say("Command", "命令"), command],
      ]),
      async work() {
        // readdir fails on a missing folder, so this must come before the first listing.
        await mkdir(outputFolder, { recursive: true });
        const before = await versionsOfFilesIn(outputFolder);
        const { exitCode, content } = await execute(command, workspace, run.signal);
        const after = await versionsOfFilesIn(outputFolder);
        // A new file has no earlier version and so counts as changed; a deleted one isn't in
        // `after` and is left out.
        const files = [...after.keys()].filter((path) => after.get(path) !== before.get(path));
        const errorText = exitCode === null ? "The command was stopped." : `The command ended with ${exitCode}.`;
        return {
          ok: exitCode === 0,
          data: { command, exitCode, content },
          files,
          ...(exitCode !== 0 && { errorText }),
        };
      },
    }),
  });

async function execute(command: string, cwd: string, signal: AbortSignal) {
  // The signal may have aborted during the first listing. A listener added after that hears
  // nothing, and the command would run on until the time limit.
  signal.throwIfAborted();
  const env = omitBy(process.env, (_value, name) => PRIVATE_VARIABLE.test(String(name)));
  // Makes the shell the leader of its own process group, which the negative pid in
  // killWithDescendants relies on.
  const detached = process.platform !== "win32";
  const child = spawn(command, {
    cwd,
    env,
    shell: true,
    detached,
    windowsHide: true,
    stdio: ["ignore", "pipe", "pipe"],
  });
  let content = "";
  for (const output of [child.stdout, child.stderr]) {
    output.setEncoding("utf8").on("data", (text: string) => {
      content = (content + text).slice(-KEPT_OUTPUT);
    });
  }
  const stop = () => killWithDescendants(child);
  const timer = setTimeout(stop, TIME_LIMIT_MS);
  signal.addEventListener("abort", stop);
  try {
    // "close" comes after both pipes have ended, so the content is complete by then. If the
    // process can't be started, this rejects instead.
    await once(child, "close");
    return { exitCode: child.exitCode, content };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
  }
}

function killWithDescendants({ pid, stdout, stderr }: ChildProcess): void {
  // A descendant that left the group would keep these open, and the call waiting.
  stdout?.destroy();
  stderr?.destroy();
  if (pid === undefined) return;
  try {
    if (process.platform === "win32") execFile("taskkill", ["/pid", String(pid), "/t", "/f"], () => {});
    else process.kill(-pid, "SIGKILL");
  } catch {
    // They have all ended by themselves.
  }
}

/** Only the folder's own files: a command may unpack thousands below it, and those aren't for the user. */
async function versionsOfFilesIn(folder: string): Promise<Map<string, string>> {
  const versions = new Map<string, string>();
  for (const name of await readdir(folder)) {
    const stats = await stat(join(folder, name)).catch(() => undefined);
    if (stats?.isFile()) versions.set(join(folder, name), `${stats.mtimeMs} ${stats.size}`);
  }
  return versions;
}
