/*
 * Shapes for the pieces that make up a chat message: prose, tool calls and their results, context
 * compactions, approvals, and references to dashboards, skills or attachments. Each part has a
 * literal `type`, by which ChatMessagePart picks the schema to check it against. Common fields are
 * kept as plain objects and spread into the parts that need them.
 */
import { BiDashboardReference } from "../boards/boardReference.ts";
import { maybeText, nonBlankText, nonNegativeNumber, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { ActionApprovalPart } from "./actionApprovals.ts";
import { ChatArtifact } from "./chatFiles.ts";
import { ChatReference } from "./chatReferences.ts";

export const ToolCallOutcome = z.enum(["succeeded", "failed", "cancelled"]);
export type ToolCallOutcome = z.infer<typeof ToolCallOutcome>;
export const CompactionTrigger = z.enum(["threshold", "overflow"]);
export type CompactionTrigger = z.infer<typeof CompactionTrigger>;
/**
 * Unlike a tool call, a compaction can also end as "skipped".
 */
export const CompactionOutcome = z.enum(["succeeded", "skipped", "failed", "cancelled"]);
export type CompactionOutcome = z.infer<typeof CompactionOutcome>;

/** Tells the pages which structured view to draw for a tool's output. */
export const ToolResultPresentation = strictRecord({
  version: z.literal(1),
  kind: z.enum(["search-results", "table", "document", "image", "list", "key-value", "receipt"]),
  data: z.unknown(),
});
export type ToolResultPresentation = z.infer<typeof ToolResultPresentation>;

const partId = nonBlankText;
/**
 * The end may be absent or null, so a part that is still open can say so either way.
 */
const ending = { endedAt: nonBlankText.nullish(), durationMs: nonNegativeNumber.nullish() };
/**
 * `text` may be empty, so a text part can exist before it has any content.
 */
const prose = { partId, state: maybeText, text: z.string(), startedAt: nonBlankText.optional(), ...ending };

export const TextPart = strictRecord({ type: z.literal("text"), ...prose });
export type TextPart = z.infer<typeof TextPart>;
export const ThinkingPart = strictRecord({ type: z.literal("thinking"), ...prose, truncated: z.boolean().optional() });
export type ThinkingPart = z.infer<typeof ThinkingPart>;

/**
 * `state` and `status` are separate: the first has no word for failure, the second adds "running"
 * to the outcomes of ToolCallOutcome. `ending` isn't spread here because these fields must not be
 * null: a call without an end leaves `endedAt` out, and a null is refused.
 */
export const ToolCallPart = strictRecord({
  type: z.literal("tool-call"),
  partId,
  state: z.enum(["input-streaming", "output-available"]),
  toolCallId: nonBlankText,
  toolName: nonBlankText,
  status: z.enum(["running", ...ToolCallOutcome.options]).optional(),
  startedAt: nonBlankText.optional(),
  endedAt: nonBlankText.optional(),
  durationMs: nonNegativeNumber.optional(),
  input: z.unknown().optional(),
  /** `input` as JSON text. */
  arguments: z.string().optional(),
});
export type ToolCallPart = z.infer<typeof ToolCallPart>;

/**
 * A result is a part of its own, with its own `partId`, and names its call by `toolCallId`. `ok`
 * has two values for three outcomes, so it can't tell a cancelled call from a failed one.
 */
export const ToolResultPart = strictRecord({
  type: z.literal("tool-result"),
  partId,
  state: z.literal("output-available"),
  toolCallId: nonBlankText,
  toolName: nonBlankText,
  ok: z.boolean(),
  displayText: maybeText,
  displayContent: maybeText,
  presentation: ToolResultPresentation.optional(),
  output: z.unknown().optional(),
  artifacts: z.array(ChatArtifact).optional(),
  errorText: maybeText,
});
export type ToolResultPart = z.infer<typeof ToolResultPart>;

/**
 * `startedAt` is required here, while prose and tool calls may omit it.
 */
export const ContextCompactionPart = strictRecord({
  type: z.literal("context-compaction"),
  partId,
  attemptId: nonBlankText,
  triggerReason: CompactionTrigger,
  status: z.enum(["running", ...CompactionOutcome.options]),
  startedAt: nonBlankText,
  ...ending,
});
export type ContextCompactionPart = z.infer<typeof ContextCompactionPart>;

/**
 * `safeExtend` adds the two fields and keeps whatever refinements the dashboard reference carries.
 */
export const BiDashboardRefPart = BiDashboardReference.safeExtend({ type: z.literal("bi-dashboard-ref"), partId });
export type BiDashboardRefPart = z.infer<typeof BiDashboardRefPart>;
export const SkillRefPart = strictRecord({ type: z.literal("skill-ref"), partId, skillId: nonBlankText });
export type SkillRefPart = z.infer<typeof SkillRefPart>;

/**
 * Only the fields of ChatReference are taken over, not its tolerance: an unknown key passes there
 * but is refused here. That includes `metadata`, which is omitted on purpose along with `id`; the
 * reference's id goes into `referenceId`, apart from the part's own `partId`.
 */
export const ReferenceRefPart = strictRecord({
  type: z.literal("reference-ref"),
  partId,
  state: maybeText,
  referenceId: maybeText,
  ...ChatReference.omit({ id: true, metadata: true }).shape,
});
export type ReferenceRefPart = z.infer<typeof ReferenceRefPart>;

/**
 * A new kind of part needs its own `type` literal and an entry in this list; until then
 * ChatMessage refuses messages that contain it.
 */
export const ChatMessagePart = taggedBy("type", [
  TextPart,
  ThinkingPart,
  ToolCallPart,
  ToolResultPart,
  ContextCompactionPart,
  BiDashboardRefPart,
  SkillRefPart,
  ReferenceRefPart,
  ActionApprovalPart,
]);
export type ChatMessagePart = z.infer<typeof ChatMessagePart>;
