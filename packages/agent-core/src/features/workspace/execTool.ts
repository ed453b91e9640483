import { existsSync, type Stats, statSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { keepingRecord, nonBlankText, z } from "@korvane/protocol";
import { lastAllowedBy, toBeAllowed } from "../../conversation/tools/leave.ts";
import type { PastCall } from "../../conversation/tools/pastCalls.ts";
import { pathOf } from "../../conversation/tools/pathOf.ts";
import { realPathOf } from "../../conversation/tools/realPathOf.ts";
import { withWrittenFiles } from "../../conversation/tools/shownTexts.ts";
import {
  defineTool,
  type Operation,
  operationOn,
  type Tool,
  type ToolScope,
  type WorkResult,
  writtenAt,
} from "../../conversation/tools/Tool.ts";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { HELPERS_FOLDER } from "../../ground/store/CompanyFolder.ts";
import { closedOff } from "./closedOff.ts";
import { requireProject } from "./requireProject.ts";
import { type CommandOutcome, runCommand } from "./runCommand.ts";

const ALLOW_COMMANDS = "allow_commands";
/** Before its output, which may only say that there is no such library or server. */
const RAN_OFFLINE = "It could connect to nothing. If it has to, call it with `connects`.";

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
    prepare({ command, connects, ...unknown }, scope) {
      requireProject(scope);
      requireNoFolder(unknown, scope);
      // Without one, it can connect.
      const starter = connects ? undefined : closedOff();
      const asked = operationOf(command, starter !== undefined, scope);
      const operation = asked && starter && mayGoOn(scope) ? { ...asked, isAllowed: true } : asked;
      return {
        operation: operation && withWrittenFiles(operation, scope),
        work: () => carryOut(command, starter ?? [], scope),
      };
    },
  });

/** Some models know such a tool that is also given a folder. What they mean to clear there would be cleared here. */
function requireNoFolder(unknown: object, scope: ToolScope): void {
  const { workspace } = scope;
  const isElsewhere = (path: string) =>
    existsSync(path) && statSync(path).isDirectory() && realPathOf(path) !== realPathOf(workspace);
  const [name] =
    Object.entries(unknown).find(([, it]) => typeof it === "string" && isElsewhere(pathOf(scope, it))) ?? [];
  if (name) throw new Error(`Leave out "${name}": every command begins in ${workspace}, and can go elsewhere by cd.`);
}

async function carryOut(command: string, starter: string[], scope: ToolScope): Promise<WorkResult> {
  const { run, workspace: cwd, outputFolder, sources } = scope;
  // The user's own is there; one of ours may still be to come.
  for (const folder of [join(outputFolder, HELPERS_FOLDER), cwd]) await mkdir(folder, { recursive: true });
  const before = await filesIn(outputFolder);
  const { leftRunning, ...outcome } = await runCommand(command, { cwd, signal: run.signal, starter });
  const changed = [...(await filesIn(outputFolder))].filter(([path, { mtimeMs, size }]) => {
    const old = before.get(path);
    return old?.mtimeMs !== mtimeMs || old.size !== size;
  });
  // In an older one, others may have changed something meanwhile.
  const made = changed.filter(([path]) => !before.has(path));
  const ok = outcome.exitCode === 0;
  const wasStopped = outcome.timedOut || outcome.exitCode === null;
  const { changedBeside } = sources;
  const notes = [
    ...(changedBeside.length > 0 ? [`${NOTES.changedBeside} ${changedBeside.join("; ")}`] : []),
    ...(ok ? [] : [wasStopped ? NOTES.cutOff : NOTES.ended]),
    ...(leftRunning.length > 0 ? [`${NOTES.leftRunning} ${leftRunning.join("; ")}`] : []),
  ];
  return {
    ok,
    data: { ...(starter.length > 0 && { offline: RAN_OFFLINE }), command, ...outcome },
    seenFiles: Object.fromEntries(made.map(([path, { mtime }]) => [path, mtime.toISOString()])),
    files: changed.map(([path]) => path),
    ...(!ok && { errorText: failureOf(outcome) }),
    ...(notes.length > 0 && { note: notes.join(" ") }),
  };
}

function operationOf(command: string, isOffline: boolean, scope: ToolScope): Operation | undefined {
  const { run, workspace, sources } = scope;
  const { say } = run;
  const title = say(isOffline ? "workspace.runCommand" : "workspace.runOnline");
  const shown = operationOn(title, workspace, [["command", say("labels.command"), command]]);
  const widerLeave = { actionId: ALLOW_COMMANDS, label: say("workspace.allowCommands") };
  return toBeAllowed("runCommand", sources.originOf(), scope, {
    ...shown,
    ...(isOffline && { widerLeave }),
  });
}

/** The user has allowed this turn's further ones, and what the model has read since then is only what such ones show. */
function mayGoOn({ run, sources, toolCallId }: ToolScope): boolean {
  const allowed = lastAllowedBy(ALLOW_COMMANDS, run);
  return (
    allowed !== undefined && !sources.hasHeardBetween(writtenAt(allowed), writtenAt({ run, toolCallId }), isLocalWork)
  );
}

/** What a sub-agent's answer brings has come in by its own calls, which count themselves. */
const isLocalWork = ({ toolName, input }: PastCall) =>
  toolName === "read" || toolName === "spawn_agent" || (toolName === "exec" && !Object(input).connects);

function failureOf({ exitCode, timedOut }: Pick<CommandOutcome, "exitCode" | "timedOut">): string {
  if (timedOut) return "The command took more than a minute and was stopped. Do such work in parts.";
  return exitCode === null ? "The command was stopped." : `The command ended with ${exitCode}.`;
}

/** Only the folder's own files: a command may unpack thousands below it, and those aren't for the user. */
async function filesIn(folder: string): Promise<Map<string, Stats>> {
  const files = new Map<string, Stats>();
  // The command may have removed the folder, and has run all the same.
  for (const name of await readdir(folder).catch(() => [])) {
    const stats = await stat(join(folder, name)).catch(() => undefined);
    if (stats?.isFile()) files.set(join(folder, name), stats);
  }
  return files;
}
