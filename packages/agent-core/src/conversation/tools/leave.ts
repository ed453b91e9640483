import { isEqual } from "es-toolkit";
import type { Leave, Session } from "../../ground/store/Session.ts";
import { type Task, TaskTable } from "../../ground/store/TaskTable.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { realPathOf } from "./realPathOf.ts";
import type { Operation, ShownOperation, ToolRun } from "./Tool.ts";

const [ASKS, NO] = ["asks", "no"] as const;
/** Only where text from outside stands in the chat: from a page, a file, a command, a service, a paste or a backup. */
const OUTSIDE = "only with outside text";
/** How long a yes holds. */
const [ONCE, ANSWER, CHAT] = ["that one", "until the answer ends", "in this chat"] as const;

/**
 * What the agent asks before it does it. Nothing else decides that: looking, searching, reading and a press on what says of
 * itself that it only opens or shows something, as a link or a menu, need no yes. In a scheduled task, each yes can also be
 * given for every run, until somebody changes the task's text.
 */
// biome-ignore format: a table
const LEAVE = {
  //                 "Request   "Execute         one yes
  //                 approval"  automatically"   holds     and covers
  openAddress:      [ASKS,      ASKS,            CHAT],    // that site. Not asked for one that was given: see `openingOf`
  useStorePage:     [ASKS,      NO,              ANSWER],  // the forms with one button, the buttons of one name, or the website
  useStandardPage:  [ASKS,      ASKS,            ANSWER],  // the same; when executing automatically, the website in this chat
  runOffline:       [ASKS,      OUTSIDE,         ANSWER],  // the further commands that stay offline
  runOnline:        [ASKS,      ASKS,            ONCE],
  readFile:         [ASKS,      NO,              CHAT],    // that folder outside the chat's own. What the chat wrote there it may read
  writeFile:        [ASKS,      NO,              CHAT],    // that folder, also for reading
  useService:       [ASKS,      NO,              ANSWER],  // that tool of a connected service
  keepForLater:     [OUTSIDE,   OUTSIDE,         ANSWER],  // the further memories, skills, boards, alerts or tasks
  letRunByItself:   [ASKS,      ASKS,            ONCE],    // Git's hooks, autostart files, a new MCP server
} satisfies Record<string, [usually: When, automatically: When, holds: Duration]>;

type When = typeof ASKS | typeof NO | typeof OUTSIDE;
type Duration = typeof ONCE | typeof ANSWER | typeof CHAT;
export type Act = keyof typeof LEAVE;

/** A yes that a card offers. */
export interface Yes {
  label: string;
  /** What it covers, such as a folder. */
  where: string;
  /** Another act than the one that is asked about. */
  act?: Act;
  holdsInChat?: boolean;
}

/**
 * What the person has to be shown of an act, if anything. Of the `yeses`, the narrowest comes first. `places` has all that
 * would cover the act.
 */
export function toBeAllowed(
  act: Act,
  run: ToolRun,
  shown: ShownOperation,
  yeses: Yes[] = [],
  places = yeses.map(({ where }) => where),
): Operation | undefined {
  const [usually, automatically] = LEAVE[act];
  if (!isAsked(usually, run)) return undefined;
  const isAllowed = !isAsked(isAutomatic(run) ? automatically : usually, run) || hasLeave(act, places, run);
  const itself = { label: run.say("turn.allowOnce"), where: wordsOf(shown) };
  const offered = yeses.length > 0 ? yeses : [itself];
  return {
    ...shown,
    isAllowed: isAllowed || hasLeave(act, [itself.where], run),
    yeses: choicesOf(act, offered, run),
    places,
  };
}

export const isAutomatic = (run: ToolRun) => chatOf(run).authorizationPreference === "auto_execute";

export const hasLeave = (act: Act, places: string[], run: ToolRun) =>
  leavesOf(run).some((leave) => leave.act === act && places.includes(leave.where));

/** Noted when the person says yes, and looked up here. */
export function noteLeave(leave: Leave, run: ToolRun): void {
  const task = leave.until === "task" && taskOf(run);
  if (task) return void new TaskTable(run.store).save({ ...task, leaves: withLeave(task.leaves ?? [], leave) });
  const chat = chatOf(run);
  run.store.sessions.update(chat.id, { leaves: withLeave(leavesOfChat(run), leave) });
}

/** What the chat itself has brought or written there. */
export const noteReadable = (path: string, run: ToolRun) =>
  noteLeave({ act: "readFile", where: realPathOf(path), until: "chat" }, run);

export function noteOutsideText(run: ToolRun): void {
  const chat = chatOf(run);
  if (!chat.holdsOutsideText) run.store.sessions.update(chat.id, { holdsOutsideText: true });
}

/** The one that the person has, also for a sub-agent. */
export const chatOf = ({ session, store }: ToolRun): Session =>
  session.parent ? store.sessions.require(session.parent.sessionId) : session;

function isAsked(when: When, run: ToolRun): boolean {
  return when === ASKS || (when === OUTSIDE && chatOf(run).holdsOutsideText);
}

function choicesOf(act: Act, yeses: Yes[], run: ToolRun): Operation["yeses"] {
  const choices = yeses.map(({ label, where, act: other = act, holdsInChat }, place) => {
    const [, , holds] = LEAVE[other];
    const until = holds === CHAT || holdsInChat ? "chat" : answerOf(run);
    return {
      actionId: place === 0 ? "allow_once" : `allow_${place + 1}`,
      label,
      ...(holds !== ONCE && { leave: { act: other, where, until } }),
    };
  });
  if (!taskOf(run)) return choices;
  const inEveryRun = yeses.map(({ label, where, act: other = act }, place) => ({
    actionId: `allow_in_task_${place + 1}`,
    label: place === 0 ? run.say("tasks.allowInTask") : run.say("tasks.inEveryRun", { what: label }),
    leave: { act: other, where, until: "task" },
  }));
  return [...choices.slice(0, 1), ...inEveryRun];
}

const leavesOf = (run: ToolRun): Leave[] => [...leavesOfChat(run), ...(taskOf(run)?.leaves ?? [])];

/** Those of earlier answers are over. */
const leavesOfChat = (run: ToolRun) =>
  chatOf(run).leaves.filter(({ until }) => until === "chat" || until === answerOf(run));

const withLeave = (leaves: Leave[], leave: Leave) => [...leaves.filter((it) => !isEqual(it, leave)), leave];

const answerOf = (run: ToolRun) => turnOf(run).logicalTurnId;

function taskOf(run: ToolRun): Task | undefined {
  const { taskId } = turnOf(run);
  return taskId ? new TaskTable(run.store).find(taskId) : undefined;
}

/** The chat's own, for which a sub-agent works. */
const turnOf = ({ session, turn, store }: ToolRun): Turn =>
  (session.parent && store.turns.find(session.parent.turnId)) ?? turn;

/** All that is done, whatever the card's language. */
const wordsOf = ({ targets }: ShownOperation) =>
  JSON.stringify(
    targets.map(({ targetObj, targetItemList }) => [targetObj, targetItemList?.map(({ itemValue }) => itemValue)]),
  );
