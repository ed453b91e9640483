import type { ToolRun } from "./Tool.ts";

/** Whether the user has answered so in this turn. A decided approval keeps only the action that was chosen. */
export function hasChosen(actionId: string, { transcript, parent }: ToolRun): boolean {
  const isChosen = transcript
    .partsOf("action-approval")
    .filter(({ authorizationStatus }) => authorizationStatus === "allowed")
    .some(({ preview }) => preview.actions?.some((action) => action.actionId === actionId));
  return isChosen || (parent !== undefined && hasChosen(actionId, parent));
}
