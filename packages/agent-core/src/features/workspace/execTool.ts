/*
 * Offers the tool that runs a model's shell command in the workspace. `prepare` turns away a call
 * that names another folder, settles whether the command can connect, and builds the operation to
 * be allowed; `work` then carries it out. `carryOut` lists the workspace's files before and after
 * the run and reports those that differ, along with the outcome. A command that fails still
 * returns its output data and its files.
 */
import { existsSync, type Stats, statSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { keepingRecord, nonBlankText, z } from "@korvane/protocol";
import { toBeAllowed } from "../../conversation/tools/leave.ts";
import { pathOf } from "../../conversation/tools/pathOf.ts";
import { realPathOf } from "../../conversation/tools/realPathOf.ts";
import {
  defineTool,
  type Operation,
  previewItems,
  type Tool,
  type ToolRun,
  type ToolScope,
  type WorkResult,
} from "../../conversation/tools/Tool.ts";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { withWrittenFiles } from "../../conversation/tools/withWrittenFiles.ts";
import { HELPERS_FOLDER } from "../../ground/store/CompanyFolder.ts";
import { closedOff } from "./closedOff.ts";
import { requireProject } from "./requireProject.ts";
import { type CommandOutcome, runCommand } from "./runCommand.ts";

export const execTool = (): Tool =>
  defineTool({
    name: "exec",
    description:
      "Runs a shell command in the workspace, for at most a minute. Nothing that it starts goes on after that.",
    writes: true,
    args: keepingRecord({
      command: nonBlankText,
      connects: z
        .boolean()
        .default(false)
        .describe(
          "For one that needs the internet, a server, also on this computer or its own, another program such as Docker, " +
            "or sudo. All others can't connect to anything.",
        ),
    }),
    // Arguments that the schema doesn't name arrive in `unknown`, where `requireNoFolder` looks
    // for a folder.
    prepare({ command, connects, ...unknown }, scope) {
      requireProject(scope);
      requireNoFolder(unknown, scope);
      // Without one, it can connect.
      const starter = connects ? undefined : closedOff();
      // One `starter` decides both what the user is told and how the command runs, so the two
      // can't disagree.
      return {
        operation: withWrittenFiles(operationOf(command, starter !== undefined, scope.run), scope),
        work: () => carryOut(command, starter ?? [], scope),
      };
    },
  });

/** Some models know such a tool that is also given a folder. What they mean to clear there would be cleared here. */
function requireNoFolder(unknown: object, scope: ToolScope): void {
  const { workspace } = scope;
  // Existence is checked first, as `statSync` throws for a missing path. Real paths are compared,
  // so a link to the workspace passes, but a folder within it doesn't.
  const isElsewhere = (path: string) =>
    existsSync(path) && statSync(path).isDirectory() && realPathOf(path) !== realPathOf(workspace);
  const [name] =
    Object.entries(unknown).find(([, it]) => typeof it === "string" && isElsewhere(pathOf(scope, it))) ?? [];
  if (name) throw new Error(`Leave out "${name}": every command begins in ${workspace}, and can go elsewhere by cd.`);
}

async function carryOut(command: string, starter: string[], scope: ToolScope): Promise<WorkResult> {
  const { run, workspace: cwd, outputFolder, past } = scope;
  // The user's own is there; one of ours may still be to come.
  for (const folder of [join(outputFolder, HELPERS_FOLDER), cwd]) await mkdir(folder, { recursive: true });
  // Where files for the user belong.
  const before = await filesIn(cwd);
  // `leftRunning` is taken out of the outcome, so it is told in a note and not in `data`.
  const { leftRunning, ...outcome } = await runCommand(command, { cwd, signal: run.signal, starter });
  // A new file has no `old`, so the first comparison already holds and `old.size` isn't read. A
  // file that the command deleted isn't reported, since only the later listing is gone through.
  const changed = [...(await filesIn(cwd))].filter(([path, { mtimeMs, size }]) => {
    const old = before.get(path);
    return old?.mtimeMs !== mtimeMs || old.size !== size;
  });
  const ok = outcome.exitCode === 0;
  // No exit code means that the command didn't end by itself. An exit code of 2 gives the note
  // `ended`, a timeout `cutOff`.
  const wasStopped = outcome.timedOut || outcome.exitCode === null;
  const { changedBeside } = past;
  const notes = [
    ...(changedBeside.length > 0 ? [`${NOTES.changedBeside} ${changedBeside.join("; ")}`] : []),
    ...(ok ? [] : [wasStopped ? NOTES.cutOff : NOTES.ended]),
    ...(leftRunning.length > 0 ? [`${NOTES.leftRunning} ${leftRunning.join("; ")}`] : []),
  ];
  return {
    ok,
    data: { command, ...outcome },
    // Some of it may be what the user has saved meanwhile, so it can be edited, but not replaced unread.
    seenFiles: Object.fromEntries(
      changed.map(([path, { mtime }]) => [path, { modifiedAt: mtime.toISOString(), isWhole: false }]),
    ),
    files: changed.map(([path]) => path),
    ...(!ok && { errorText: failureOf(outcome) }),
    ...(notes.length > 0 && { note: notes.join(" ") }),
  };
}

function operationOf(command: string, isOffline: boolean, run: ToolRun): Operation | undefined {
  const { say } = run;
  const shown = {
    title: say(isOffline ? "workspace.runCommand" : "workspace.runOnline"),
    targets: [{ targetItemList: previewItems([["command", say("labels.command"), command]]) }],
  };
  // A command that can connect doesn't get the further choice that is passed for an offline one
  // below.
  if (!isOffline) return toBeAllowed("runOnline", run, shown);
  return toBeAllowed("runOffline", run, shown, [{ label: say("turn.allowInAnswer"), where: "" }]);
}

function failureOf({ exitCode, timedOut }: Pick<CommandOutcome, "exitCode" | "timedOut">): string {
  // This comes first: a command stopped for its time may have no exit code either, and the model
  // would then not learn the reason.
  if (timedOut) return "The command took more than a minute and was stopped. Do such work in parts.";
  return exitCode === null ? "The command was stopped." : `The command ended with ${exitCode}.`;
}

/** Only the folder's own files: a command may unpack thousands below it, and those aren't for the user. */
async function filesIn(folder: string): Promise<Map<string, Stats>> {
  // Keyed by full path, so that the listings before and after can be compared, and the keys handed
  // on as they are.
  const files = new Map<string, Stats>();
  // The command may have removed the folder, and has run all the same.
  for (const name of await readdir(folder).catch(() => [])) {
    // A name may be gone since the listing, or be a link that leads nowhere: it is passed over.
    // `stat` follows links, so one that leads to a file counts as a file.
    const stats = await stat(join(folder, name)).catch(() => undefined);
    if (stats?.isFile()) files.set(join(folder, name), stats);
  }
  return files;
}
