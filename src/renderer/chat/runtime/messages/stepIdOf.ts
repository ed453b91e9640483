import type { UiThinkingPart } from "./UiMessage.ts";

/** Stored reasoning has its step's id as its part id. */
export function stepIdOf({ stepId, partId }: UiThinkingPart): string | undefined {
  return stepId ?? partId;
}
