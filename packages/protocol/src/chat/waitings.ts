/*
 * Describes how the agent asks the user something and what comes back. A request holds cards, a
 * card offers options or actions, and an answer refers to its card by `cardId`. Options, actions
 * and preview items keep unknown keys, while the request, card, target and answer records fail on
 * them. The request has its own prompt, options and actions beside those of its cards. There the
 * keys must be present, if only as null, while a card may leave them out.
 */
import {
  keepingRecord,
  maybeText,
  nonBlankText,
  nonNegativeInteger,
  positiveInteger,
  strictRecord,
  textOrNull,
} from "../checkKit.ts";
import * as z from "../z.ts";

export const WaitingKind = z.enum(["clarification", "approval"]);
/**
 * The type shares its name with the check, so one import serves both uses, as with the other pairs
 * here.
 */
export type WaitingKind = z.infer<typeof WaitingKind>;
export const WaitingResolution = z.enum(["answered", "skipped"]);
export type WaitingResolution = z.infer<typeof WaitingResolution>;
export const WaitingSelectionMode = z.enum(["single", "multiple"]);
export type WaitingSelectionMode = z.infer<typeof WaitingSelectionMode>;

/**
 * `id` and `label` are trimmed and can't be blank, while `value` and `description` stay as given
 * and may be empty, null or absent.
 */
export const WaitingOption = keepingRecord({
  id: nonBlankText,
  label: nonBlankText,
  value: maybeText,
  description: maybeText,
  isRecommended: z.boolean().optional(),
});
export type WaitingOption = z.infer<typeof WaitingOption>;

/**
 * A missing or null `style` passes, but a word outside the three fails the action and the card
 * around it.
 */
export const WaitingAction = keepingRecord({
  actionId: nonBlankText,
  label: nonBlankText,
  style: z.enum(["primary", "secondary", "danger"]).nullish(),
  url: maybeText,
});
export type WaitingAction = z.infer<typeof WaitingAction>;

/**
 * Key, name and value must be there but may be empty. The target below extends this record with
 * details, whose rows hold this plain form again, so the listed fields nest one level deep.
 */
export const ApprovalPreviewItem = keepingRecord({
  itemKey: z.string(),
  itemName: z.string(),
  itemValue: z.string(),
  itemSort: z.number().optional(),
});
export type ApprovalPreviewItem = z.infer<typeof ApprovalPreviewItem>;

/** One object that an operation would change. Targets and items show by ascending sort value, unsorted ones last. */
export const ApprovalPreviewTarget = strictRecord({
  targetObj: strictRecord({
    targetObjName: z.string().optional(),
    targetObjKey: z.string().optional(),
    targetObjSort: z.number().optional(),
  }).nullish(),
  targetItemList: z
    .array(
      ApprovalPreviewItem.extend({
        type: z.string().optional(),
        itemValueDetails: z.array(z.array(ApprovalPreviewItem)).optional(),
      }),
    )
    .nullish(),
});
export type ApprovalPreviewTarget = z.infer<typeof ApprovalPreviewTarget>;

/** A question, or an operation to approve. */
export const WaitingCard = strictRecord({
  id: nonBlankText,
  index: nonNegativeInteger,
  totalCount: positiveInteger,
  kind: WaitingKind,
  title: nonBlankText,
  description: maybeText,
  prompt: maybeText,
  selectionMode: WaitingSelectionMode.nullish(),
  options: z.array(WaitingOption).nullish(),
  actions: z.array(WaitingAction).nullish(),
  content: z.array(ApprovalPreviewTarget).nullish(),
});
/**
 * `index` starts at 0 and `totalCount` at 1, so a lone card can be index 0 of 1.
 */
export type WaitingCard = z.infer<typeof WaitingCard>;

/** A point at which the agent has stopped to ask the user. */
export const WaitingRequest = strictRecord({
  waitingId: nonBlankText,
  version: positiveInteger.optional(),
  resolution: WaitingResolution.nullish(),
  waitingKind: WaitingKind,
  cards: z.array(WaitingCard),
  title: textOrNull,
  description: textOrNull,
  prompt: textOrNull,
  selectionMode: WaitingSelectionMode.nullable(),
  options: z.array(WaitingOption).nullable(),
  actions: z.array(WaitingAction).nullable(),
  requestedAt: nonBlankText,
  expiresAt: textOrNull,
});
export type WaitingRequest = z.infer<typeof WaitingRequest>;

/** An approval is answered by `actionId` alone: "allow_once" or "reject". */
export const WaitingAnswer = strictRecord({
  cardId: nonBlankText,
  selectedOptionIds: z.array(nonBlankText).nullish(),
  freeText: maybeText,
  /** Others may have written some of the text. */
  isPasted: z.boolean().optional(),
  actionId: maybeText,
});
/**
 * Ids in `selectedOptionIds` are trimmed; `freeText` keeps its spaces and line breaks.
 */
export type WaitingAnswer = z.infer<typeof WaitingAnswer>;
