import type { UiToolCallPart } from "../../runtime/messages/UiMessage.ts";

let callCount = 0;

/** A streamed call that is still running, with an id of its own. */
export function makeCall(toolName: string, args: unknown = {}, fields: Partial<UiToolCallPart> = {}) {
  callCount += 1;
  const call = { toolCallId: `call-${callCount}`, toolName, arguments: JSON.stringify(args), state: "input-streaming" };
  return { ...call, ...fields, type: "tool-call" as const };
}

/** Such a call in the form that its line reads. */
export function makeLineCall(...made: Parameters<typeof makeCall>) {
  const call = makeCall(...made);
  return { ...call, id: call.toolCallId, name: call.toolName };
}

export const done = { state: "output-available", status: "succeeded" };
export const failed = { state: "output-available", status: "failed" };
export const cancelled = { status: "cancelled" };
