/*
 * Defines the four tools by which a model acts on its own conversation: asking the user, showing a
 * to-do list, handing a task to a sub-agent and raising an alert. `prepare` returns either the
 * cards to wait on or a `work` function that does the job later. Questions, their options and
 * to-do items get their ids from `identified` on the way. The to-do list is kept in the session,
 * and `showTodos` stores it there before it tells the client.
 */
import { existsSync } from "node:fs";
import {
  nonBlankText,
  openRecord,
  strictRecord,
  type TodoCard,
  TodoItem,
  WaitingCard,
  WaitingOption,
  z,
} from "@korvane/protocol";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { plainStartOf } from "../../ground/model/messageText.ts";
import type { Inbox } from "../inbox/Inbox.ts";

/** The inbox shows a few lines of plain text. */
const LONGEST_ALERT = 500;

const id = nonBlankText.optional();
/**
 * A model gives neither a card's position nor its kind: `prepare` fills these in. Ids are optional
 * here, since `identified` supplies them.
 */
const QuestionCard = openRecord({
  ...WaitingCard.omit({ index: true, totalCount: true, kind: true, content: true }).shape,
  id,
  options: z.array(WaitingOption.extend({ id })).nullish(),
});
const Todo = openRecord({ ...TodoItem.shape, id, description: TodoItem.shape.description.default(null) });

/** The tools that act on the conversation itself. */
export const conversationTools = (inbox: Inbox): Tool[] => [
  defineTool({
    name: "request_user_waiting",
    // A single pasted answer makes the whole result count as found, however many others were
    // typed.
    resultOrigin: ({ answers }) =>
      Array.isArray(answers) && answers.some(({ isPasted }) => isPasted) ? "found" : "ours",
    description: "Asks the user one or more questions, and waits for the answers.",
    needsMainSession: true,
    args: openRecord({ cards: z.array(QuestionCard).min(1) }),
    // Positions count from 0: of two cards, the second has `index` 1 and `totalCount` 2. Options
    // given as null are dropped from the card, not passed on.
    prepare: ({ cards }, { toolCallId }) => ({
      waitingId: `waiting_${toolCallId}`,
      cards: identified(cards, ({ title }) => title).map(({ options, ...card }, index) => ({
        ...card,
        ...(options && { options: identified(options, ({ label }) => label) }),
        index,
        totalCount: cards.length,
        kind: "clarification",
      })),
    }),
  }),
  defineTool({
    name: "todo_write",
    resultOrigin: "ours",
    description: "Replaces the to-do list that the user sees.",
    args: openRecord({ goal: nonBlankText, items: z.array(Todo).min(1) }),
    prepare: ({ goal, items }, { run }) => ({
      work: async () => ({
        ok: true,
        data: showTodos(
          run,
          goal,
          identified(items, ({ subject }) => subject),
        ),
      }),
    }),
  }),
  defineTool({
    name: "spawn_agent",
    // What it has read was noted by its own calls.
    resultOrigin: "ours",
    description:
      "Hands a task to a sub-agent, which doesn't see this chat. Returns its answer and the folder of its files, if any; its browser tabs close, but for those in which it has filled something in. Several run side by side.",
    needsMainSession: true,
    // Under another name, the task itself would be lost.
    args: strictRecord({ description: nonBlankText, prompt: nonBlankText.optional() }),
    prepare: ({ description, prompt = description }, { toolCallId, runChild }) => ({
      runsAlongside: true,
      async work() {
        const { sessionId, status, answer, failure, folder } = await runChild({ toolCallId, description, prompt });
        // A child that waits hasn't failed, so this result carries neither an error text nor a
        // note.
        if (status === "waiting") return { ok: false, data: {}, isWaiting: true };
        const ok = status === "completed";
        // Without a `failure`, the status itself serves as the error text. The folder is named
        // only if it exists by now.
        return {
          ok,
          sessionId,
          data: { status, content: answer, ...(existsSync(folder) && { folder }) },
          ...(!ok && { errorText: failure ?? status, note: NOTES.failed }),
        };
      },
    }),
  }),
  defineTool({
    name: "report_anomaly",
    resultOrigin: "ours",
    description: "Puts an alert into the user's inbox.",
    writes: true,
    needsMainSession: true,
    args: openRecord({ title: nonBlankText, description: nonBlankText }),
    prepare({ title, description }, { run }) {
      // The inbox gets these plain starts, while the operation below is given the title and
      // description in full.
      const [heading = "", text] = [title, description].map((it) => plainStartOf(it, LONGEST_ALERT));
      return {
        operation: lastingChange("alert", run, run.say("inbox.putAlert"), title, { description }),
        work: async () => ({
          ok: true,
          data: { messageId: inbox.raise(run.session, "anomaly_alert", text ?? "", heading).id },
        }),
      };
    },
  }),
];

/**
 * A model may give no ids, or two things the same: then an answer would count for both. It reads only the ids of what was
 * chosen, so the words themselves are the best.
 */
function identified<Item extends { id?: string }>(items: Item[], nameOf: (item: Item) => string) {
  const taken = new Set<string>();
  return items.map((item, index): Item & { id: string } => {
    // The given id comes first, then the name, then the position. Two options "Yes" without ids
    // become "Yes" and "2-of-2". An id that an earlier item's name has taken gives way to the
    // item's own name.
    const id = [item.id, nameOf(item)].find((it) => it && !taken.has(it)) ?? `${index + 1}-of-${items.length}`;
    taken.add(id);
    return { ...item, id };
  });
}

function showTodos(run: ToolRun, goal: string, items: TodoItem[]): TodoCard {
  const todoCard: TodoCard = {
    listId: `todos_${run.turn.logicalTurnId}`,
    goal,
    status: items.every(({ status }) => status === "completed") ? "completed" : "active",
    currentTodoId: items.find(({ status }) => status === "in_progress")?.id ?? null,
    items,
  };
  // Compared before the update below, which puts the new card in the session. The list's id comes
  // from the logical turn, so a second call within one turn finds its own list there.
  const isNew = run.session.todoCard?.listId !== todoCard.listId;
  run.store.sessions.update(run.turn.sessionId, { todoCard });
  if (isNew) run.emitState();
  else {
    // In a JSON Patch, "replace" needs a value that is already there. A new list therefore goes
    // out with the whole state instead.
    const delta = [{ op: "replace" as const, path: "/todoCard", value: todoCard }];
    run.emit({ type: "STATE_DELTA", runId: run.turn.requestId, delta });
  }
  return todoCard;
}
