import {
  keepingRecord,
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  positiveInteger,
  strictRecord,
  z,
} from "@korvane/protocol";

const MAX_JSON_LENGTH = 16_000;

const text = (maxLength: number) => nonBlankText.max(maxLength);

const AnalysisBackground = strictRecord({
  businessGoal: text(600),
  targetRole: text(160).optional(),
  decisionQuestions: z.array(text(300)).max(5),
  constraints: z.array(text(300)).max(5).optional(),
});
export type AnalysisBackground = z.infer<typeof AnalysisBackground>;

const AnalysisModule = keepingRecord({
  id: text(128),
  title: text(160),
  datasetRefs: z.array(nonNegativeInteger).optional(),
});

/** What a console page tells the agent about the board that the user asks about. */
export const BiAnalysisContext = strictRecord({
  version: z.literal([1, 2]),
  analysisSkill: strictRecord({ id: z.literal("bi-dashboard-analysis"), version: z.literal(1) }),
  board: strictRecord({
    title: text(160),
    url: z.url().max(1000),
    revision: positiveInteger,
    reportPath: text(300).optional(),
    analysisBackground: AnalysisBackground.optional(),
  }),
  filters: z.array(strictRecord({ label: text(160), value: text(500) })).max(20),
  modules: z.array(AnalysisModule).min(1).max(20),
  selection: strictRecord({ moduleIds: z.array(text(128)).min(1).max(20) }).optional(),
  representation: z.literal("dataset-catalog-v1").optional(),
  datasetCatalog: z.array(nonEmptyText).optional(),
}).refine(fitsIntoPrompt, "The analysis context is too large");
export type BiAnalysisContext = z.infer<typeof BiAnalysisContext>;

/** All questions about one board go to one chat session. */
export function biAnalysisSessionKey({ board }: BiAnalysisContext): string {
  return `bi-dashboard:${board.reportPath ?? board.url}`;
}

function fitsIntoPrompt(context: unknown): boolean {
  try {
    return JSON.stringify(context).length <= MAX_JSON_LENGTH;
  } catch {
    // A window message can hold what JSON can't: a cycle, a big integer.
    return false;
  }
}
