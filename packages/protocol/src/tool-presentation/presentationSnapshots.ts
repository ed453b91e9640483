/*
 * Validates whole presentation snapshots: alone, with the further fields of an answer, and inside
 * an update message. Each exported schema first searches the raw input for a "__proto__" key and
 * only then hands it to the record. The record picks its version by schemaVersion, checks the
 * entries, and then holds them to unique targets and a total size. The helpers below are called
 * while the module loads, so they have to remain function declarations.
 */
import {
  type CheckIssue,
  nonBlankText,
  nonNegativeInteger,
  positiveInteger,
  type ReportIssue,
  repeatedIndexes,
  strictRecord,
  taggedBy,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { ToolPresentationEntry, ToolPresentationEntryV1 } from "./presentationEntries.ts";

export const MAX_TOOL_PRESENTATION_BYTES = 2 * 1024 * 1024;

const contentRevision = nonBlankText.max(128);
/**
 * Has no key search of its own, since it also sits inside the update message, where the search
 * starts at the message's root.
 */
const snapshot = snapshotWith({});

/** How the agent wants its tool calls shown, on top of the pages' own catalogs. */
export const ToolPresentationSnapshot = withSafeKeys(snapshot);
export type ToolPresentationSnapshot = z.infer<typeof ToolPresentationSnapshot>;

/** The answer of `toolPresentation.get`. */
export const ToolPresentationControlData = withSafeKeys(
  snapshotWith({ snapshotGeneration: nonNegativeInteger.optional(), contentRevision: contentRevision.nullish() }),
);
export type ToolPresentationControlData = z.infer<typeof ToolPresentationControlData>;

export const ToolPresentationUpdatedMessage = withSafeKeys(
  strictRecord({
    type: z.literal("tool-presentation.updated"),
    payload: strictRecord({
      contextLifecycleGeneration: nonNegativeInteger,
      snapshotGeneration: positiveInteger,
      contentRevision,
      snapshot,
    }),
  }),
);
export type ToolPresentationUpdatedMessage = z.infer<typeof ToolPresentationUpdatedMessage>;

/**
 * The further fields join after the rule is attached. The rule reads only the version and the
 * entries, so they never count towards the size.
 */
function snapshotWith<Fields extends z.ZodRawShape>(fields: Fields) {
  return taggedBy("schemaVersion", [
    withRules(
      strictRecord({ schemaVersion: z.literal(1), entries: z.array(ToolPresentationEntryV1) }),
      snapshotIsBounded,
    ).extend(fields),
    withRules(
      strictRecord({ schemaVersion: z.literal(2), entries: z.array(ToolPresentationEntry) }),
      snapshotIsBounded,
    ).extend(fields),
  ]);
}

function snapshotIsBounded(
  { schemaVersion, entries }: { schemaVersion: number; entries: ToolPresentationEntry[] },
  report: ReportIssue,
): void {
  // A surface is one of two fixed words without a space, so the joined key is unambiguous.
  for (const index of repeatedIndexes(entries, ({ targetKey, surface }) => `${surface} ${targetKey}`)) {
    report(["entries", index], "targetKey and surface must be unique");
  }
  // Counts UTF-8 bytes of the indented JSON, so the indentation uses up room as well.
  const bytes = new TextEncoder().encode(JSON.stringify({ schemaVersion, entries }, null, 2)).length;
  if (bytes > MAX_TOOL_PRESENTATION_BYTES)
    report([], `ChatUI presentation snapshot exceeds ${MAX_TOOL_PRESENTATION_BYTES} bytes`);
}

/** The field checks pass over a "__proto__" key in silence, so it is looked for first. */
function withSafeKeys<Checked extends z.ZodType>(record: Checked) {
  // Accepts anything, so that the search sees the input untouched. Once it reports a key, the pipe
  // stops before the record.
  return withRules(z.unknown(), (given, report) => {
    const path = findProtoKey(given);
    // A key at the root gives an empty path, which is still truthy and so is reported; only null
    // means none was found.
    if (path) report(path, "Unrecognized key: __proto__");
  }).pipe(record);
}

/**
 * Links back to its parent, so that a path is put together only for the one value that needs it.
 */
interface Visit {
  value: unknown;
  from?: { parent: Visit; key: string | number };
}

/** Walks without recursion and visits each object once: what comes over a port may be very deep, or hold cycles. */
function findProtoKey(root: unknown): CheckIssue["path"] | null {
  const seen = new Set<object>();
  const visits: Visit[] = [{ value: root }];
  // The loop also reaches what is pushed while it runs, so the list works as a queue and the key
  // nearest the root is found first.
  for (const visit of visits) {
    const { value } = visit;
    if (typeof value !== "object" || value === null || seen.has(value)) continue;
    // Asks for an own key, since ordinary objects inherit "__proto__" and "in" would find it on
    // them.
    if (Object.hasOwn(value, "__proto__")) return pathOf(visit);
    seen.add(value);
    for (const [key, child] of Object.entries(value)) {
      // Object.entries gives list indexes as strings, while issue paths hold them as numbers.
      visits.push({ value: child, from: { parent: visit, key: Array.isArray(value) ? Number(key) : key } });
    }
  }
  return null;
}

function pathOf(visit: Visit): CheckIssue["path"] {
  const path: CheckIssue["path"] = [];
  // Climbs from the find to the root, which has no "from": bindings, 0, entries is turned round
  // into entries, 0, bindings.
  for (let step = visit.from; step; step = step.parent.from) path.push(step.key);
  return path.reverse();
}
