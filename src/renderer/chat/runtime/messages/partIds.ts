import type { UiThinkingPart, UiToolCallPart } from "./UiMessage.ts";

/** Stored reasoning has its step's id as its part id. */
export function stepIdOf({ stepId, partId }: UiThinkingPart): string | undefined {
  return stepId ?? partId;
}

export function toolCallIdOf({ id, toolCallId }: UiToolCallPart): string | undefined {
  return id ?? toolCallId;
}
