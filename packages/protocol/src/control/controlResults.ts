/*
 * Checks the envelope of an answer to a control request, where `ok` decides whether it carries
 * data or an error.
 */
import { openRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { AgentControlError } from "./controlErrors.ts";
import { ControlAction, ControlResource } from "./controlNames.ts";

/**
 * Resource and action are checked one by one, so a pair that the operation table lacks, such as
 * "session.runNow", still passes here.
 */
const answered = { requestId: z.string(), resource: ControlResource, action: ControlAction };

/** `data` is checked apart, against the `answer` of the pair in `controlOperations`. */
export const AgentControlResponse = taggedBy("ok", [
  openRecord({ ok: z.literal(true), ...answered, data: z.unknown().optional() }),
  openRecord({ ok: z.literal(false), ...answered, error: AgentControlError }),
]);
export type AgentControlResponse = z.infer<typeof AgentControlResponse>;

export const ControlResultMessage = openRecord({ event: z.literal("control.result"), payload: AgentControlResponse });
export type ControlResultMessage = z.infer<typeof ControlResultMessage>;
