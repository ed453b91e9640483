import { isSameText, shownTextOf } from "../reading/fieldValues.page.ts";
import { personHasTyped } from "../reading/whoTyped.page.ts";
import { filledFields } from "./filledFields.page.ts";
import { hasFocus } from "./typing.page.ts";

/** Gives whether it was one that the agent has filled in. */
export function leaveField(): boolean {
  const { activeElement } = document;
  // Not where the person writes on.
  const isAgents = [...filledFields()].some(
    ([field, text]) => hasFocus(field, activeElement) && (!personHasTyped() || isSameText(shownTextOf(field), text)),
  );
  if (isAgents && activeElement instanceof HTMLElement) activeElement.blur();
  return isAgents;
}
