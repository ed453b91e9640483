import { readFileSync } from "node:fs";
import { relative } from "node:path";
import { isInside } from "@korvane/files";
import { type ApprovalPreviewItem, decodeText } from "@korvane/protocol";
import { uniq } from "es-toolkit";
import type { Wording } from "../../ground/model/wording.ts";
import { itemsOf } from "./pastCalls.ts";
import { type Operation, type ToolScope, writtenAt } from "./Tool.ts";

const FILE = "file:";
/** Some 500 lines, so that scripts are whole. */
const MOST_CHARACTERS = 20_000;

/** Whoever allows a text must know that the card doesn't show all of it. */
export function shownText(text: string, say: Wording): string {
  const more = text.length - MOST_CHARACTERS;
  return more > 0 ? text.slice(0, MOST_CHARACTERS) + say("workspace.moreCharacters", { count: more }) : text;
}

/**
 * A command can run what the agent has written before, under any name or none. So its card shows these files as they are
 * then, the last one first, but for those that the user has read on an earlier one. What is done unasked needs none.
 */
export function withWrittenFiles(operation: Operation, scope: ToolScope): Operation {
  const { run, toolCallId, sources } = scope;
  const card = run.transcript.partsOf("action-approval").findLast((it) => it.toolCallId === toolCallId);
  if (operation.isAllowed && !card) return operation;
  const writings = sources.writingCalls;
  const [target, ...others] = operation.targets;
  // Allowed commands may change them meanwhile, and so may the user.
  const isAsShown = card && writings.every(({ endedAt }) => endedAt <= card.requestedAt);
  const files = isAsShown
    ? itemsOf(card).filter(({ itemKey }) => itemKey.startsWith(FILE))
    : uniq(writings.map(({ data }) => String(data.path)).reverse())
        .flatMap((path) => rowOf(path, scope) ?? [])
        .filter((file) => !sources.hasShown(file, writtenAt(scope)));
  return {
    ...operation,
    targets: [{ ...target, targetItemList: [...(target?.targetItemList ?? []), ...files] }, ...others],
  };
}

function rowOf(path: string, { run: { say }, workspace }: ToolScope): ApprovalPreviewItem | undefined {
  try {
    const name = isInside(workspace, path) ? relative(workspace, path) : path;
    const itemValue = shownText(decodeText(readFileSync(path)), say);
    return { itemKey: FILE + path, itemName: `${say("labels.file")}: ${name}`, itemValue };
  } catch {
    // It is gone.
    return undefined;
  }
}
