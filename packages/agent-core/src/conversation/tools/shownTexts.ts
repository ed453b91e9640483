import { createHash } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { relative } from "node:path";
import { isInside } from "@korvane/files";
import { type ApprovalPreviewItem, decodeAs, encodingOf } from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import type { Wording } from "../../ground/model/wording.ts";
import { itemsOf, type PastCall } from "./pastCalls.ts";
import { pathOf } from "./pathOf.ts";
import { type Operation, type ToolScope, writtenAt } from "./Tool.ts";

/** Some 500 lines, so that scripts are whole. */
const MOST_CHARACTERS = 20_000;

/** Whoever allows a text must know that the card doesn't show all of it. */
export function shownText(text: string, say: Wording): string {
  const more = text.length - MOST_CHARACTERS;
  return more > 0 ? text.slice(0, MOST_CHARACTERS) + say("workspace.moreCharacters", { count: more }) : text;
}

/**
 * A shell reads letter by letter, whatever mark stands first, and skips zeros. Taken for UTF-16, its commands would look
 * like Chinese.
 */
export function textToRun(bytes: Uint8Array): string {
  const encoding = encodingOf(bytes);
  return decodeAs(encoding.startsWith("utf-16") ? "utf-8" : encoding, bytes).replaceAll("\0", "");
}

/**
 * A command can run what the agent has written before, under any name or none. So its card shows these files as they are
 * then, and the commands that ran unasked, the last first, but for texts that the user has read on an earlier card. If
 * any is another one by the time of the answer, they are asked anew.
 */
export function withWrittenFiles(operation: Operation, scope: ToolScope): Operation {
  const { run, toolCallId, sources } = scope;
  const card = run.transcript.partsOf("action-approval").findLast((it) => it.toolCallId === toolCallId);
  // Nobody is asked.
  if (operation.isAllowed && !card) return operation;
  const onCard = card ? itemsOf(card) : [];
  // The command was written, and may have been allowed, in view of them. It would run what somebody else has put there.
  const failed = sources
    .writesFailedSince(writtenAt(scope))
    .map((call) => ({ ...call, data: { path: pathOf(scope, String(Object(call.input).path)) } }));
  const writing = [...sources.writingCalls, ...failed].toReversed();
  const rows = uniqBy(writing, thingOf).flatMap((call) => rowOf(call, scope) ?? []);
  const unseen = rows.filter((row) => onCard.some((it) => it.itemKey === row.itemKey) || !sources.hasShown(row));
  const [target, ...others] = operation.targets;
  return {
    ...operation,
    targets: [{ ...target, targetItemList: [...(target?.targetItemList ?? []), ...unseen] }, ...others],
  };
}

/** A file's path, or a command. */
const thingOf = ({ toolName, input, data }: PastCall) =>
  String(toolName === "exec" ? Object(input).command : data.path);

function rowOf(call: PastCall, { run: { say }, workspace }: ToolScope): ApprovalPreviewItem | undefined {
  const path = thingOf(call);
  const itemKey = `unseen:${path}`;
  if (call.toolName === "exec") return { itemKey, itemName: say("labels.ranUnasked"), itemValue: path };
  try {
    const name = isInside(workspace, path) ? relative(workspace, path) : path;
    // Reading from a pipe would never end.
    if (!statSync(path).isFile()) return undefined;
    const bytes = readFileSync(path);
    const text = textToRun(bytes);
    // The write was allowed on a card of its own, with this very text.
    if (call.toolName === "write" && call.isAllowed && text === Object(call.input).content) return undefined;
    // A long text may change behind what is shown of it.
    const version = createHash("sha256").update(bytes).digest("hex");
    return {
      itemKey: `${itemKey}:${version}`,
      itemName: `${say("labels.file")}: ${name}`,
      itemValue: shownText(text, say),
    };
  } catch {
    // It is gone.
    return undefined;
  }
}
