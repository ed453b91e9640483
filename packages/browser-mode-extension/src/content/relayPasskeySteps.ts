/*
 * Carries passkey steps from the page's own scripts to the worker, and the answers back, as events
 * on the document.
 */
import { isAmazonPage } from "@korvane/protocol";
import { sendMessage } from "../messages.ts";
import { PASSKEY_ANSWER_EVENT, PASSKEY_STEP_EVENT } from "../passkeySteps.ts";

/** The page's own world can't reach the worker. */
export function relayPasskeySteps(): void {
  if (!isAmazonPage(location.href)) return;
  document.addEventListener(PASSKEY_STEP_EVENT, async (event) => {
    const { id, step } = JSON.parse((event as CustomEvent<string>).detail);
    const answer = await sendMessage({ type: "passkey-step", step });
    // Only true lets the call go on. JSON leaves out an undefined refusal, and an answer of null
    // or none gets the general text.
    const refusal = answer === true ? undefined : (answer ?? "The passkey request failed");
    // The id goes back too, since several calls may be waiting on the same event.
    document.dispatchEvent(new CustomEvent(PASSKEY_ANSWER_EVENT, { detail: JSON.stringify({ id, refusal }) }));
  });
}
