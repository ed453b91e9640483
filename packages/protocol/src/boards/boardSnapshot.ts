import {
  dateTime,
  nonBlankText,
  nonNegativeInteger,
  oneOf,
  type ReportIssue,
  strictRecord,
  taggedBy,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";

/** The one way to write a board's address, so that two texts name the same board exactly when they are equal. */
export const BoardUrl = withRules(nonBlankText, (text, report) => {
  if (!URL.canParse(text)) report([], "The source board URL is invalid");
  else if (!isCanonicalBoardUrl(text)) {
    report([], "A canonical HTTP(S) /bi/{owner}/{file} URL without credentials or query parameters is required");
  }
});
export type BoardUrl = z.infer<typeof BoardUrl>;

export const BiBoardRef = withRules(
  strictRecord({ url: BoardUrl, title: nonBlankText.optional(), reportPath: nonBlankText.optional() }),
  ({ url, reportPath }, report) => {
    if (reportPath !== undefined && reportPath !== new URL(url).pathname) {
      report(["reportPath"], "reportPath must be the same /bi/{owner}/{file} pathname as the source URL");
    }
  },
);
export type BiBoardRef = z.infer<typeof BiBoardRef>;

export const BiLabelValue = strictRecord({ label: nonBlankText, value: nonBlankText });
export type BiLabelValue = z.infer<typeof BiLabelValue>;

const measure = { unit: nonBlankText.optional(), currency: nonBlankText.optional() };

export const BiModuleSnapshot = strictRecord({
  moduleId: nonBlankText,
  title: nonBlankText,
  type: nonBlankText,
  snapshot: withRules(
    strictRecord({
      status: z.enum(["ready", "empty", "error"]),
      summary: z.string(),
      values: z.array(BiLabelValue.extend(measure)),
      timeRange: strictRecord({ start: nonBlankText, end: nonBlankText }).optional(),
      selectionRange: nonBlankText.optional(),
      ...measure,
    }),
    ({ status, values }, report) => {
      if (status === "empty" && values.length > 0)
        report(["values"], "An empty module must not contain placeholder values");
    },
  ),
});
export type BiModuleSnapshot = z.infer<typeof BiModuleSnapshot>;

export const BiFilterClause = strictRecord({
  dimensionId: nonBlankText,
  operator: nonBlankText,
  values: z.array(oneOf([z.string(), z.number(), z.boolean(), z.null()])),
});
export type BiFilterClause = z.infer<typeof BiFilterClause>;

const capturedBoard = {
  version: z.literal(1),
  board: BiBoardRef,
  capturedAt: dateTime,
  dataRevision: nonNegativeInteger,
  filterEntries: z.array(BiLabelValue),
  modules: z.array(BiModuleSnapshot).min(1),
};

const moduleSelection = strictRecord({ moduleIds: z.array(nonBlankText).min(1), mode: z.enum(["single", "multiple"]) });

/** What the user saw of a board when handing it to the agent. */
export const BiBoardSnapshot = taggedBy("scope", [
  withRules(strictRecord({ scope: z.literal("board"), ...capturedBoard }), modulesAreDistinct),
  withRules(
    strictRecord({ scope: z.literal("selection"), ...capturedBoard, selection: moduleSelection }),
    modulesAreDistinct,
    selectionMatchesModules,
  ),
  strictRecord({
    scope: z.literal("metric"),
    version: z.literal(1),
    board: BiBoardRef,
    filters: strictRecord({ clauses: z.array(BiFilterClause), entries: z.array(BiLabelValue) }),
  }),
]);
export type BiBoardSnapshot = z.infer<typeof BiBoardSnapshot>;

function isCanonicalBoardUrl(text: string): boolean {
  const { protocol, origin, pathname } = new URL(text);
  return (
    (protocol === "http:" || protocol === "https:") &&
    // Origin and path alone give the text back only without credentials, query and fragment, and in normal form.
    origin + pathname === text &&
    /^\/bi\/[^/]+\/[^/]+$/.test(pathname) &&
    !/%2f|%5c/i.test(pathname)
  );
}

function modulesAreDistinct({ modules }: { modules: BiModuleSnapshot[] }, report: ReportIssue): void {
  if (new Set(modules.map(({ moduleId }) => moduleId)).size !== modules.length) {
    report(["modules"], "Module snapshots must remain separate and unique");
  }
}

function selectionMatchesModules(
  {
    modules,
    selection: { moduleIds, mode },
  }: { modules: BiModuleSnapshot[]; selection: z.infer<typeof moduleSelection> },
  report: ReportIssue,
): void {
  const captured = new Set(modules.map(({ moduleId }) => moduleId));
  const isDistinct = new Set(moduleIds).size === moduleIds.length;
  if (!isDistinct || moduleIds.length !== modules.length || !moduleIds.every((id) => captured.has(id))) {
    report(["selection"], "Selection IDs must match the captured modules");
  }
  if ((mode === "single") !== (moduleIds.length === 1)) {
    report(["selection", "mode"], "Selection mode must agree with the number of modules");
  }
}
