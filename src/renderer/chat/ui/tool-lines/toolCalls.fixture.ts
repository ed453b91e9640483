import type { UiToolCallPart } from "../../runtime/messages/UiMessage.ts";

let callCount = 0;

/** A streamed call that is still running, with an id of its own. */
export function makeCall(name: string, args: unknown = {}, fields: Partial<UiToolCallPart> = {}) {
  callCount += 1;
  const id = `call-${callCount}`;
  return { id, name, arguments: JSON.stringify(args), state: "input-streaming", ...fields, type: "tool-call" as const };
}

export const done = { state: "output-available", status: "succeeded" };
export const failed = { state: "output-available", status: "failed" };
export const cancelled = { status: "cancelled" };
