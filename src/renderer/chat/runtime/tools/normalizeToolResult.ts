import { ChatArtifact, isPlainObject, ToolResultPresentation } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import { parseJson } from "./toolArguments.ts";

/** A tool's result, whichever way it came: as a stored part, or as the JSON text of a live event. */
export interface NormalizedToolResult {
  status: "success" | "error";
  summary: string | null;
  content: string | null;
  errorText?: string;
  artifacts?: ChatArtifact[];
  /** Never for an error. */
  presentation: ToolResultPresentation | null;
  raw: unknown;
}

export interface ToolResultFields {
  output?: unknown;
  ok?: boolean | null;
  displayText?: string | null;
  displayContent?: string | null;
  errorText?: string | null;
  artifacts?: readonly unknown[] | null;
  presentation?: unknown;
}

const LooseArtifact = ChatArtifact.loose();
const LoosePresentation = ToolResultPresentation.strip();

/** A field of the result holds over what its output says. */
export function normalizeToolResult(result: ToolResultFields): NormalizedToolResult {
  const { output } = result;
  const parsed = asRecord(typeof output === "string" ? parseJson(output) : output);
  const { data, error } = parsed;
  const ok = result.ok ?? parsed.ok !== false;
  const summary = result.displayText ?? textOf(parsed.displayText);
  const errorText = result.errorText ?? textIn(error, "message") ?? textIn(error, "code") ?? (ok ? null : summary);
  const listed = result.artifacts ?? parsed.artifacts;
  const artifacts = Array.isArray(listed) ? listed.filter(isChatArtifact) : [];
  return {
    status: ok ? "success" : "error",
    summary,
    content:
      result.displayContent ??
      textOf(parsed.displayContent) ??
      [output, data].find((value) => typeof value === "string") ??
      textIn(data, "content"),
    ...(errorText && { errorText }),
    ...(artifacts.length > 0 && { artifacts }),
    presentation: ok ? (LoosePresentation.safeParse(result.presentation).data ?? presentationOf(data)) : null,
    raw: output,
  };
}

function isChatArtifact(value: unknown): value is ChatArtifact {
  return LooseArtifact.safeParse(value).success;
}

function presentationOf(data: unknown): ToolResultPresentation | null {
  if (data === undefined || data === null) return null;
  if (Array.isArray(data)) return { version: 1, kind: "list", data };
  return { version: 1, kind: isPlainObject(data) ? "key-value" : "receipt", data };
}

function textOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

function textIn(record: unknown, key: string): string | null {
  return isPlainObject(record) ? textOf(record[key]) : null;
}
