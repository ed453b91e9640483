/*
 * Finds our extension's worker among the browser's targets, opens a session on it and runs
 * acceptBootstrap there with the checked bootstrap, or with null. Each way of failing, from no
 * worker to a refused command, ends as false, so a caller can simply try again.
 */
import { checked, PluginAutofillBootstrap } from "@korvane/protocol";
import type { CdpSender } from "../connection/CdpConnection.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { withWorkerSession } from "../targets/sessions.ts";
import { isBrowserExtensionWorker, listTargets } from "../targets/targetInfo.ts";
import acceptBootstrap from "./acceptBootstrap.page.ts?script";

/** True when the worker accepted it. Never fails: a worker that is starting or stopping is everyday life. */
export async function bootstrapPluginAutofill(
  sender: CdpSender,
  bootstrap: PluginAutofillBootstrap | null,
): Promise<boolean> {
  try {
    // Inside the try, so a bootstrap that breaks the schema gives false, too.
    const expression = scriptCall(acceptBootstrap, checked(PluginAutofillBootstrap.nullable(), bootstrap));
    const worker = (await listTargets(sender)).find(isBrowserExtensionWorker);
    if (!worker) return false;
    return await withWorkerSession(sender, worker.targetId, async (sessionId) => {
      // Asked again once attached, as the target may have changed since it was listed.
      const { targetInfo } = await sender.send("Target.getTargetInfo", { targetId: worker.targetId });
      if (!isBrowserExtensionWorker(targetInfo)) return false;
      // Only a literal true counts: acceptBootstrap passes on whatever the extension's function
      // returns, and 1 gives false.
      return (await evaluateInSession(sender, sessionId, { expression })) === true;
    });
  } catch {
    return false;
  }
}
