/*
 * Declares the actions on stored memory items and on the two switches for recall and extraction.
 * Item actions go by id and may refuse with NOT_FOUND; the switch actions need no id and both
 * answer with the full pair.
 */
import { nonBlankText, openRecord, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { ControlListParams, pageOf } from "./listParams.ts";
import { idAnswer, idParams, operation } from "./operation.ts";

export const MemoryItemStatus = z.enum(["active", "superseded", "deleted"]);
export type MemoryItemStatus = z.infer<typeof MemoryItemStatus>;

export const MemoryItem = openRecord({
  id: z.string(),
  content: z.string(),
  type: z.string(),
  status: MemoryItemStatus,
  sessionId: textOrNull,
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type MemoryItem = z.infer<typeof MemoryItem>;

export const MemoryFlags = openRecord({ recallEnabled: z.boolean(), extractEnabled: z.boolean() });
export type MemoryFlags = z.infer<typeof MemoryFlags>;

/**
 * Built from the fields of `MemoryFlags`, so a new flag can be patched without a change here.
 * Either flag may be left out.
 */
const flagsPatch = strictRecord(MemoryFlags.shape).partial();

/**
 * In `list`, `status` replaces the free text of `ControlListParams`, so only the three item
 * statuses pass as a filter.
 */
export const memoryOperations = {
  get: operation(idParams, MemoryItem, "NOT_FOUND"),
  update: operation(idParams.extend({ status: MemoryItemStatus }), MemoryItem, "NOT_FOUND"),
  delete: operation(idParams, idAnswer, "NOT_FOUND"),
  list: operation(
    ControlListParams.extend({
      status: MemoryItemStatus.optional(),
      type: nonBlankText.optional(),
      agentId: nonBlankText.optional(),
      sessionId: nonBlankText.optional(),
    }),
    pageOf(MemoryItem),
  ),
  // The one action whose params may be absent.
  getFlags: operation(flagsPatch.default({}), MemoryFlags),
  setFlags: operation(flagsPatch, MemoryFlags),
};
