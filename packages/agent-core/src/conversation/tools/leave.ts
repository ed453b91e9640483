import { leaveIn } from "./pastCalls.ts";
import type { Origin } from "./SessionSources.ts";
import type { Operation, ShownOperation, ToolRun, ToolScope } from "./Tool.ts";

const DO = "do";
const ASK = "ask";
/** In a session that executes automatically it is done. */
const MAY = "ask unless automatic";

/** What the agent does at once, and what the person has to allow. Nothing else decides that. */
// biome-ignore format: a table
const LEAVE = {
  //                                                                typed  ours  found  mixed
  /** At a well-known engine: no stranger reads what is looked for. */
  searchTheWeb:                                                    [DO,    DO,   DO,    DO],
  /** In a task, the user may allow one for all its runs. */
  openAddress:                                                     [DO,    DO,   DO,    ASK],
  /** Many links of a site, or places of a page: the choice could tell them something. */
  chooseOften:                                                     [DO,    DO,   ASK,   ASK],
  /** And send it, as many pages do by themselves while one types. A yes covers the website until the turn ends. */
  fillInForm:                                                      [MAY,   MAY,  ASK,   ASK],
  pressAnything:                                                   [ASK,   DO,   ASK,   ASK],
  runScriptInPage:                                                 [DO,    DO,   ASK,   ASK],
  /** The user may allow a turn's further ones, too, except those that connect to something. */
  runCommand:                                                      [MAY,   MAY,  ASK,   ASK],
  /**
   * Of an MCP server or the data service. An address among what it is given counts like one that is opened. The user may
   * allow a server's tool for the whole turn, and in a task for all its runs.
   */
  useRemoteTool:                                                   [MAY,   MAY,  MAY,   MAY],
  /** A memory, skill, board, alert, task or MCP server. A task's own run alerts unasked: the inbox then quotes it. */
  keepForLater:                                                    [DO,    DO,   ASK,   ASK],
  /** Nobody watches a task's own run, which could make one more each time. */
  changeTasksInTask:                                               [MAY,   MAY,  ASK,   ASK],
  /** Files elsewhere, what Git runs by itself, a new MCP server. */
  leaveWorkspace:                                                  [ASK,   ASK,  ASK,   ASK],
} satisfies Record<string, [typed: Leave, ours: Leave, found: Leave, mixed: Leave]>;

type Leave = typeof DO | typeof ASK | typeof MAY;
export type Act = keyof typeof LEAVE;

const COLUMNS: Origin[] = ["typed", "ours", "found", "mixed"];

/** The call, in this turn, with which the user has last chosen that answer of its card. */
export function lastAllowedBy(actionId: string, run: ToolRun): { run: ToolRun; toolCallId: string } | undefined {
  const approval = run.transcript.partsOf("action-approval").findLast((it) => leaveIn(it) === actionId);
  if (approval) return { run, toolCallId: approval.toolCallId };
  return run.parent && lastAllowedBy(actionId, run.parent);
}

/** What the user has to be shown of an act, if anything. */
export function toBeAllowed(
  act: Act,
  origin: Origin,
  { run }: ToolScope,
  operation: ShownOperation,
): Operation | undefined {
  const leave = LEAVE[act][COLUMNS.indexOf(origin)];
  if (leave === DO) return undefined;
  // A child session goes by its parent's setting, the only one that the user can change.
  const deciding = run.session.parent ? run.store.sessions.require(run.session.parent.sessionId) : run.session;
  const shown = LEAVE[act][0] === DO && isOfBackup(run.parent ?? run) ? withAdvice(operation, run) : operation;
  return { ...shown, isAllowed: leave === MAY && deciding.authorizationPreference === "auto_execute" };
}

/** Of a task's text, others have written some only when it came with a backup. */
const isOfBackup = ({ turn, transcript }: ToolRun) =>
  turn.taskId !== null && transcript.messages.some(({ metadata }) => Object(metadata?.handed_in).length > 0);

/** Else such a task would ask the same at each run. */
function withAdvice({ targets, ...operation }: ShownOperation, { say }: ToolRun): ShownOperation {
  const advice = { itemKey: "backup", itemName: say("labels.reason"), itemValue: say("tasks.fromBackup") };
  return {
    ...operation,
    targets: targets.map((target) => ({ ...target, targetItemList: [...(target.targetItemList ?? []), advice] })),
  };
}
