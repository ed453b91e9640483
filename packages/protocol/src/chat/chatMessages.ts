import { anyFields, check, nonBlankText, openRecord, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { ChatMessagePart } from "./messageParts.ts";

export const FeedbackTags = z.array(nonBlankText.max(64)).max(20);
export type FeedbackTags = z.infer<typeof FeedbackTags>;

/** The rating of a turn, held by its last assistant message. */
export const ChatFeedback = strictRecord({
  value: z.enum(["up", "down"]),
  updatedAt: nonBlankText,
  tags: FeedbackTags.optional(),
});
export type ChatFeedback = z.infer<typeof ChatFeedback>;

/** `metadata.model_switch`: the conversation moved to another model at this message. */
export const ModelSwitchNotice = strictRecord({
  fromModelRef: nonBlankText,
  toModelRef: nonBlankText,
  fromDisplayName: z.string().optional(),
  toDisplayName: z.string().optional(),
});
export type ModelSwitchNotice = z.infer<typeof ModelSwitchNotice>;

export const PickedSkill = openRecord({ skillId: nonBlankText, source: nonBlankText.optional() });
export type PickedSkill = z.infer<typeof PickedSkill>;

/** `metadata.korvaneResultDerivedToolCalls`: the tool-call parts that were made from results, not streamed. */
export const ResultDerivedToolCallsMark = strictRecord({
  partIds: z.array(nonBlankText).min(1),
  hadMetadata: z.boolean(),
});
export type ResultDerivedToolCallsMark = z.infer<typeof ResultDerivedToolCallsMark>;

export const ChatMessage = withRules(
  strictRecord({
    messageId: nonBlankText,
    turnId: nonBlankText,
    modelRef: nonBlankText.optional(),
    role: z.enum(["user", "assistant", "tool"]),
    parts: z.array(ChatMessagePart),
    createdAt: nonBlankText,
    feedback: ChatFeedback.nullish(),
    metadata: anyFields.optional(),
  }),
  ({ metadata }, report) => {
    if (metadata?.model_switch !== undefined && !check(ModelSwitchNotice, metadata.model_switch).ok) {
      report(["metadata", "model_switch"], "metadata.model_switch must be a valid model switch notice");
    }
  },
);
export type ChatMessage = z.infer<typeof ChatMessage>;

const MissingSkills = z.array(PickedSkill).default([]);

/** `metadata.missing_skills`: of those that held, the ones that can't be followed from this message on. */
export function missingSkillsOf({ metadata }: Pick<ChatMessage, "metadata">): PickedSkill[] {
  const missing = check(MissingSkills, metadata?.missing_skills);
  return missing.ok ? missing.value : [];
}

/** The message as it is shown, and the ids of its derived tool-call parts. A broken mark is left in place. */
export function takeResultDerivedMark(marked: ChatMessage): { message: ChatMessage; derivedPartIds: string[] } {
  const { metadata: markedMetadata = {}, ...message } = marked;
  const { korvaneResultDerivedToolCalls, ...metadata } = markedMetadata;
  if (korvaneResultDerivedToolCalls === undefined) return { message: marked, derivedPartIds: [] };
  const mark = check(ResultDerivedToolCallsMark, korvaneResultDerivedToolCalls);
  if (!mark.ok) return { message: marked, derivedPartIds: [] };
  const keepsMetadata = mark.value.hadMetadata || Object.keys(metadata).length > 0;
  return { message: keepsMetadata ? { ...message, metadata } : message, derivedPartIds: mark.value.partIds };
}
