/*
 * Declares how skills are listed, read, changed and synchronized. A list gives short records; only
 * the detail adds the text and the file tree. Management and synchronization are separate groups:
 * the first works on named skills, the second starts, watches or cancels runs for sources.
 */
import {
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  oneOf,
  openRecord,
  strictRecord,
  taggedBy,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { noParams, operation } from "./operation.ts";

export const SkillRecord = openRecord({
  name: nonEmptyText,
  description: z.string(),
  /** "personal", the product's own source, an application code, or "plugin:" and a plugin's name. */
  source: nonEmptyText,
  /** The skill's SKILL.md; its folder is the skill's. */
  skillPath: nonEmptyText,
  skillCode: nonEmptyText.optional(),
  /** Absent means enabled. */
  enabled: z.boolean().optional(),
  sha256: nonEmptyText.optional(),
});
export type SkillRecord = z.infer<typeof SkillRecord>;

/**
 * Extends the list's record, so a field added there appears here as well. `kind` is any non-empty
 * text, and a reader must be ready for values it doesn't know.
 */
export const SkillDetailResponse = SkillRecord.extend({
  content: z.string(),
  fileTree: z.array(openRecord({ relativePath: nonEmptyText, kind: nonEmptyText })),
});
export type SkillDetailResponse = z.infer<typeof SkillDetailResponse>;

const sources = z.array(z.string());

/**
 * `sources` is there in all three states, so the list can be read without looking at `state`. The
 * times can't: `refreshedAt` belongs to "ready" and `retryAt` to "unavailable".
 */
export const EnterpriseSkillAccessResponse = taggedBy("state", [
  openRecord({ state: z.literal("ready"), sources, refreshedAt: z.number() }),
  openRecord({ state: z.literal("refreshing"), sources }),
  openRecord({ state: z.literal("unavailable"), sources, retryAt: z.number() }),
]);
export type EnterpriseSkillAccessResponse = z.infer<typeof EnterpriseSkillAccessResponse>;

/**
 * `error` and `lastSuccessAt` aren't tied to `state`: "failed" may come without an error, and an
 * earlier success may be reported beside any state.
 */
export const SkillSyncStatus = openRecord({
  source: nonEmptyText,
  state: z.enum(["idle", "syncing", "success", "failed"]),
  error: z.string().optional(),
  lastSuccessAt: nonNegativeInteger.optional(),
});
export type SkillSyncStatus = z.infer<typeof SkillSyncStatus>;

const name = nonBlankText;
/**
 * An absent scope becomes "all", but an empty one fails instead of falling back.
 */
const scope = nonEmptyText.default("all");

/**
 * A search without `queryMode` runs as "name"; "full" has to be asked for. `setEnabled` needs the
 * source beside the name, while `delete` goes by the name alone.
 */
export const skillOperations = {
  list: operation(
    strictRecord({ query: nonBlankText.optional(), queryMode: z.enum(["name", "full"]).default("name"), scope }),
    z.array(SkillRecord),
  ),
  get: operation(strictRecord({ name, scope }), SkillDetailResponse, "NOT_FOUND"),
  getAccess: operation(noParams, EnterpriseSkillAccessResponse),
  create: operation(
    strictRecord({ source: nonEmptyText, name, skillPath: nonBlankText, targetName: name }),
    SkillRecord,
    "NOT_FOUND",
    "INVALID_STATE",
  ),
  delete: operation(strictRecord({ name }), openRecord({ name: nonEmptyText }), "NOT_FOUND"),
  setEnabled: operation(
    strictRecord({ name, enabled: z.boolean(), source: nonEmptyText }),
    openRecord({ name: nonEmptyText, enabled: z.boolean() }),
    "NOT_FOUND",
    "INVALID_STATE",
  ),
  rename: operation(strictRecord({ oldName: name, newName: name }), SkillRecord, "NOT_FOUND", "INVALID_STATE"),
};

/**
 * `{}` and a target of "all" both match the first shape. The narrower targets must bring their
 * codes: "app" without `appCode` matches none of the three. An answer without `started` reads as
 * an empty list.
 */
export const skillSyncOperations = {
  sync: operation(
    oneOf([
      strictRecord({ target: z.literal("all").optional() }),
      strictRecord({ target: z.literal("app"), appCode: nonBlankText }),
      strictRecord({ target: z.literal("skill"), appCode: nonBlankText, skillCode: nonBlankText }),
    ]),
    openRecord({ started: sources.default([]) }),
    "NOT_ALLOWED",
  ),
  getStatus: operation(noParams, z.array(SkillSyncStatus)),
  cancel: operation(noParams, openRecord({ cancelled: sources })),
};
