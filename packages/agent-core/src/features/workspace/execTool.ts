import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { nonBlankText, openRecord } from "@korvane/protocol";
import { addressesToldBy } from "../../conversation/tools/addressesIn.ts";
import { toBeAllowed } from "../../conversation/tools/leave.ts";
import { type PastCall, pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import {
  defineTool,
  type Operation,
  operationOn,
  type Tool,
  type ToolRun,
  type ToolScope,
} from "../../conversation/tools/Tool.ts";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { type CommandOutcome, runCommand } from "./runCommand.ts";

const ALLOW_COMMANDS = "allow_commands";

export const execTool = (): Tool =>
  defineTool({
    name: "exec",
    description:
      "Runs a shell command in the workspace, for at most a minute. Nothing that it starts goes on after that.",
    writes: true,
    args: openRecord({ command: nonBlankText }),
    prepare: ({ command }, scope) => ({
      operation: operationOf(command, scope),
      async work() {
        const { run, workspace, outputFolder } = scope;
        await mkdir(outputFolder, { recursive: true });
        const before = await versionsOfFilesIn(outputFolder);
        const { leftRunning, ...outcome } = await runCommand(command, workspace, run.signal);
        const after = await versionsOfFilesIn(outputFolder);
        const files = [...after.keys()].filter((path) => after.get(path) !== before.get(path));
        const ok = outcome.exitCode === 0;
        const wasStopped = outcome.timedOut || outcome.exitCode === null;
        const notes = [
          ...(ok ? [] : [wasStopped ? NOTES.cutOff : NOTES.ended]),
          ...(leftRunning.length > 0 ? [`${NOTES.leftRunning} ${leftRunning.join("; ")}`] : []),
        ];
        return {
          ok,
          data: { command, ...outcome },
          files,
          ...(!ok && { errorText: failureOf(outcome) }),
          ...(notes.length > 0 && { note: notes.join(" ") }),
        };
      },
    }),
  });

function operationOf(command: string, scope: ToolScope): Operation | undefined {
  const { run, workspace, sources } = scope;
  const { say } = run;
  const shown = operationOn(say("workspace.runCommand"), workspace, [["command", say("labels.command"), command]]);
  if (mayGoOn(run)) return undefined;
  const widerLeave = { actionId: ALLOW_COMMANDS, label: say("workspace.allowCommands") };
  return toBeAllowed("runCommand", sources.originOf(), scope, { ...shown, widerLeave });
}

/**
 * Until a stranger has a say: what a page, a search or a service such as the mail tells the agent came after the yes. The
 * company's data and files are worked on by turns.
 */
function mayGoOn(run: ToolRun): boolean {
  const calls = pastCallsIn(run.transcript.messages);
  const allowedAt = calls.findLastIndex(({ chosen }) => chosen === ALLOW_COMMANDS);
  const isFromStranger = ({ toolName, input, address, hasRun }: PastCall) =>
    hasRun &&
    (address !== undefined ||
      /^(bm_|web_|spawn_agent$|tool_action$)/.test(toolName) ||
      (toolName === "exec" && addressesToldBy(input).length > 0));
  // The allowed command may itself have read a page.
  if (calls.slice(Math.max(0, allowedAt)).some(isFromStranger)) return false;
  return allowedAt >= 0 || (run.parent !== undefined && mayGoOn(run.parent));
}

function failureOf({ exitCode, timedOut }: Pick<CommandOutcome, "exitCode" | "timedOut">): string {
  if (timedOut) return "The command took more than a minute and was stopped. Do such work in parts.";
  return exitCode === null ? "The command was stopped." : `The command ended with ${exitCode}.`;
}

/** Only the folder's own files: a command may unpack thousands below it, and those aren't for the user. */
async function versionsOfFilesIn(folder: string): Promise<Map<string, string>> {
  const versions = new Map<string, string>();
  // The command may have removed the folder, and has run all the same.
  for (const name of await readdir(folder).catch(() => [])) {
    const stats = await stat(join(folder, name)).catch(() => undefined);
    if (stats?.isFile()) versions.set(join(folder, name), `${stats.mtimeMs} ${stats.size}`);
  }
  return versions;
}
