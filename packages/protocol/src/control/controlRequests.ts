import { check, openRecord, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { ControlAction, ControlResource } from "./controlNames.ts";
import { findControlOperation } from "./controlOperations.ts";

/** Send the checked value, not the given one: its params have their defaults, trimming and conversions. */
export const AgentControlRequest = withRules(
  strictRecord({
    // Not trimmed: the answer must repeat it as it is.
    requestId: z.string().regex(/\S/, "requestId must not be blank"),
    resource: ControlResource,
    action: ControlAction,
    params: z.unknown().optional(),
  }),
  (request, report) => {
    const { resource, action } = request;
    const found = findControlOperation(resource, action);
    if (!found) return report(["action"], `${resource}.${action} is not supported`);
    const params = check(found.params, request.params);
    // `request` is the check's own copy, never the caller's object.
    if (params.ok) request.params = params.value;
    else for (const { path, message } of params.issues) report(["params", ...path], message);
  },
);
export type AgentControlRequest = z.infer<typeof AgentControlRequest>;

export const ControlRequestMessage = openRecord({ event: z.literal("control.request"), payload: AgentControlRequest });
export type ControlRequestMessage = z.infer<typeof ControlRequestMessage>;
