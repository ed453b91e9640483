import { isPlainObject } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import { parseJson } from "../../chat/runtime/tools/toolArguments.ts";
import { summarizeArgumentsText } from "../../chat/ui/tool-lines/arguments/summarizeArgumentsText.ts";

const MASK = "••••";
const SECRET_KEY = /token|secret|password|authorization|cookie|credential|api[_-]?key/i;
/** A secret key, and its value: a whole text or number, or else all that follows, since its end can't be told. */
const SECRET_MEMBER = new RegExp(
  String.raw`((?:${SECRET_KEY.source})[^"':]{0,100}["']?\s*:\s*)(?:"(?:[^"\\]|\\.)*"|[\w.+-]+(?=\s*[,}])|.+)`,
  "gis",
);

/** Which tool a `tool_action` runs, and with what. Nothing as long as that can't be read as a whole. */
export function parseToolActionArguments(argsRaw: string): { toolName: string; arguments: unknown } | undefined {
  const { toolName, arguments: given } = asRecord(parseJson(argsRaw));
  return typeof toolName === "string" ? { toolName, arguments: maskSecretArguments(given) } : undefined;
}

/** The line for arguments that are cut off, still arriving or of another form. */
export function summarizeMaskedArguments(argsRaw: string): string {
  const parsed = parseJson(argsRaw);
  const text = parsed === undefined ? argsRaw : JSON.stringify(maskSecretArguments(parsed));
  return summarizeArgumentsText(text).replace(SECRET_MEMBER, `$1"${MASK}"`);
}

function maskSecretArguments(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(maskSecretArguments);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, SECRET_KEY.test(key) ? MASK : maskSecretArguments(member)]),
  );
}
