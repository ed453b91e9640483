/*
 * Checks what is asked of the supervisor, from the bare parameters of one action up to the message
 * that carries them. The input schemas are nested in `SupervisorRequest`, where `action` decides
 * which `params` are accepted, and `SupervisorRequestMessage` wraps that under a fixed event name.
 * Each schema shares its name with the type inferred from it, so check and type change together.
 */
import { AppContext } from "../appContext.ts";
import { nonBlankText, nonNegativeInteger, openRecord, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";

export const UnloadContextInput = strictRecord({ reason: nonBlankText.optional(), requestId: nonBlankText.optional() });
export type UnloadContextInput = z.infer<typeof UnloadContextInput>;

/**
 * Spreading both shapes keeps the context's fields flat beside `reason`, `requestId` and `force`,
 * so a field added to either source is accepted here too.
 */
export const SwitchContextInput = strictRecord({
  ...AppContext.shape,
  ...UnloadContextInput.shape,
  force: z.boolean().optional(),
});
export type SwitchContextInput = z.infer<typeof SwitchContextInput>;

/**
 * `accessToken` may be null but must be present: leaving the key out is refused.
 */
export const UpdateTokenInput = strictRecord({
  accessToken: nonBlankText.nullable(),
  expectedContext: AppContext.optional(),
});
export type UpdateTokenInput = z.infer<typeof UpdateTokenInput>;

export const EnsureFreshSessionInput = strictRecord({
  forceRefresh: z.boolean().optional(),
  minValidForMs: nonNegativeInteger.optional(),
  reason: nonBlankText.optional(),
});
export type EnsureFreshSessionInput = z.infer<typeof EnsureFreshSessionInput>;

/**
 * Required beside `action` in each request, unlike the optional `requestId` inside some `params`.
 */
const requestId = nonBlankText;

/** The agent asks only `ensureFreshSession`; the other actions are the main process's. */
export const SupervisorRequest = taggedBy("action", [
  strictRecord({ action: z.literal("getState"), requestId }),
  strictRecord({ action: z.literal("switchContext"), requestId, params: SwitchContextInput }),
  strictRecord({ action: z.literal("unloadContext"), requestId, params: UnloadContextInput.optional() }),
  strictRecord({ action: z.literal("updateToken"), requestId, params: UpdateTokenInput }),
  strictRecord({ action: z.literal("ensureFreshSession"), requestId, params: EnsureFreshSessionInput.optional() }),
]);
export type SupervisorRequest = z.infer<typeof SupervisorRequest>;
export type SupervisorAction = SupervisorRequest["action"];

export const SupervisorRequestMessage = openRecord({
  event: z.literal("supervisor.request"),
  payload: SupervisorRequest,
});
export type SupervisorRequestMessage = z.infer<typeof SupervisorRequestMessage>;
