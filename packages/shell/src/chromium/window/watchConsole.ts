/*
 * Turns what a DevTools session reports of console calls and uncaught exceptions into lines of one
 * shape and hands each to `tell`. Both handlers name the source by execution context and render
 * values through the same helper. A stack comes from the error itself where there is one, else
 * from the trace that DevTools sends along.
 */
import type { WindowEvents } from "../../api/windows.ts";
import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";
import type { RemoteObject, StackTrace } from "../devtools/protocol.ts";

type Line = WindowEvents["console"][0];

/**
 * Types that are missing here, such as "log", fall back to "info".
 */
const LEVELS: Record<string, Line["level"]> = { error: "error", assert: "error", warning: "warn", debug: "debug" };

/** Tells of every console line and uncaught error of a page and its bridge. */
export function watchConsole(
  page: DevToolsSession,
  bridgeContextId: () => number | undefined,
  tell: (line: Line) => void,
): void {
  // The bridge's id is asked for with each line. Without the check for undefined, a line without a
  // context would count as the bridge's while that has none.
  const sourceOf = (contextId: number | undefined) =>
    contextId !== undefined && contextId === bridgeContextId() ? "bridge" : "renderer";

  page.on("Runtime.consoleAPICalled", ({ type, args, executionContextId, stackTrace }) => {
    const level = LEVELS[type] ?? "info";
    const error = args.find((value) => value.subtype === "error");
    // An error's description already holds its stack. Other calls get one only at the level
    // "error".
    const stack = error?.description ?? (level === "error" ? stackText(stackTrace) : undefined);
    tell({ level, text: args.map(textOf).join(" "), source: sourceOf(executionContextId), ...(stack && { stack }) });
    // Chromium would keep the logged objects alive for us to look at.
    if (args.some((value) => value.objectId)) page.post("Runtime.releaseObjectGroup", { objectGroup: "console" });
  });

  page.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception, stackTrace, executionContextId } }) => {
    const stack = exception?.subtype === "error" ? exception.description : stackText(stackTrace);
    tell({
      level: "error",
      text: exception ? `${text} ${textOf(exception)}` : text,
      source: sourceOf(executionContextId),
      ...(stack && { stack }),
    });
  });
}

function textOf({ type, subtype, value, unserializableValue, description = "", preview }: RemoteObject): string {
  // Null has the type "object" too. Values that JSON can't carry, such as NaN, come as
  // `unserializableValue`.
  if (subtype === "null" || (type !== "object" && type !== "function" && type !== "symbol")) {
    return unserializableValue ?? String(value);
  }
  if (subtype === "error") return description.split("\n    at ")[0] ?? description;
  if (!preview || (subtype !== undefined && subtype !== "array")) return description;
  // An array shows as [1, 2], a plain object as {a: 1}.
  const fields = preview.properties.map((field) => (subtype ? `${field.value}` : `${field.name}: ${field.value}`));
  const inside = [...fields, ...(preview.overflow ? ["…"] : [])].join(", ");
  return subtype ? `[${inside}]` : `{${inside}}`;
}

function stackText(trace: StackTrace | undefined): string | undefined {
  return trace?.callFrames
    .map(({ functionName, url, lineNumber, columnNumber }) => {
      // DevTools counts lines and columns from 0, stack texts from 1.
      return `    at ${functionName || "<anonymous>"} (${url}:${lineNumber + 1}:${columnNumber + 1})`;
    })
    .join("\n");
}
