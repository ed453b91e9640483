import { labelOf } from "./elementNames.page.ts";
import { stateOf } from "./elementState.page.ts";
import { shownTextOf } from "./fieldValues.page.ts";
import type { RewrittenField } from "./pageScriptTerms.ts";

const KEY = Symbol.for("korvane.filled");

interface Filled {
  /** What the agent knows that the fields hold which it has filled in since the last press. */
  texts: Map<Element, string>;
  untold: RewrittenField[];
}

export function filledFields(): Filled {
  const filled: Filled = Reflect.get(document, KEY) ?? { texts: new Map(), untold: [] };
  Reflect.set(document, KEY, filled);
  return filled;
}

/** Pages write some texts anew, or drop them, once their field is left: "46.24" may by now be "4624". */
function compare(): void {
  const { texts, untold } = filledFields();
  for (const [field, text] of texts) {
    if (!field.isConnected || shownTextOf(field) === text) continue;
    texts.set(field, shownTextOf(field));
    untold.push({ name: labelOf(field), value: "", ...stateOf(field, "") });
  }
}

/** By then the field is left, and the page hasn't handled the click: after a "Save" it may show the next product there. */
export function compareAtRelease(): void {
  addEventListener("pointerup", compare, { capture: true, once: true });
}

export function tellRewritten(): RewrittenField[] {
  compare();
  return filledFields().untold.splice(0);
}
