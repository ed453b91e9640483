import { check, keepingRecord, nonEmptyText, z } from "@korvane/protocol";
import type { PastCall } from "../../conversation/tools/pastCalls.ts";
import { pathOf } from "../../conversation/tools/pathOf.ts";
import { type ToolScope, writtenAt } from "../../conversation/tools/Tool.ts";

/** Of a line, before and behind what an edit replaces there. Some files are a single line. */
const MOST_BESIDE = 5_000;

// Whatever else a call says, such as to replace all: there is only one.
export const Replacement = keepingRecord({ path: nonEmptyText, oldText: nonEmptyText, newText: z.string() });

/** Unless the old text stands there just once, `after` is the text as it was. */
export function replaced(text: string, oldText: string, newText: string) {
  const like = (it: string) => withLineEndsOf(text, it);
  // The lines within a table's cell may end in another way than its rows.
  const [old, replacement] = text.includes(like(oldText)) ? [like(oldText), like(newText)] : [oldText, newText];
  const pieces = text.split(old);
  const [start = "", end = ""] = pieces;
  // The lines before and behind it stay whole only if they still end there.
  const keepsBefore = /^\r?\n/.test(old) && /^(\r?\n|$)/.test(replacement + end.slice(0, 2));
  const keepsBehind = old.endsWith("\n") && /(^|\n)$/.test(start.slice(-1) + replacement);
  const head = keepsBefore ? "" : start.slice(-MOST_BESIDE).split(/\r?\n/).at(-1);
  const tail = keepsBehind ? "" : end.slice(0, MOST_BESIDE).split(/\r?\n/, 1)[0];
  return {
    times: pieces.length - 1,
    after: pieces.length === 2 ? pieces.join(replacement) : text,
    /** The whole ones that it changes. */
    lines: `${head}${oldText}${tail}`.trim(),
  };
}

/** The text as those of the calls leave it that edit this file. */
export const withEdits = (
  text: string,
  calls: { toolName: string; input?: unknown }[],
  path: string,
  scope: ToolScope,
): string =>
  calls.reduce((before, { toolName, input }) => {
    const edit = check(Replacement, input);
    const isHere = toolName === "edit" && edit.ok && pathOf(scope, edit.value.path) === path;
    return isHere ? replaced(before, edit.value.oldText, edit.value.newText).after : before;
  }, text);

/**
 * The lines with the old text as this session last read or wrote them, if it has. Since then, the user may have made
 * "125.00" of "25.00".
 */
export function linesSeen(path: string, oldText: string, newText: string, scope: ToolScope): string | undefined {
  const calls = scope.past.ownCallsOn(path, writtenAt(scope));
  for (const [place, call] of [...calls.entries()].reverse()) {
    const seen = textSeenIn(call);
    // Such as an edit. There may be hundreds, all to be done again on each text.
    if (!seen) continue;
    const text = withEdits(seen, calls.slice(place), path, scope);
    const { times, lines } = replaced(text, oldText, newText);
    // At its ends, a piece of the file may show a part of the line only.
    if (times === 1)
      return !isPiece(call) || text.split("\n").slice(1, -1).join("\n").includes(lines) ? lines : undefined;
  }
  return undefined;
}

function textSeenIn({ toolName, input, data }: PastCall): string {
  const { content, encoding } = Object(input);
  if (toolName === "write") return encoding === "base64" ? "" : String(content);
  return toolName === "read" && data.kind === "text" ? String(data.content) : "";
}

const isPiece = ({ input, data }: PastCall) => data.truncated === true || Number(Object(input).offset ?? 0) > 0;

/** Models write "\n" for what a spreadsheet program or Windows ends with "\r\n". */
export const withLineEndsOf = (before: string, text: string) =>
  /\r?\n/.exec(before)?.[0] === "\r\n" && !text.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text;
