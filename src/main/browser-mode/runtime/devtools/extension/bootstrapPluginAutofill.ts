import { anyFields, checked, nonEmptyText, nonNegativeInteger, strictRecord } from "@korvane/protocol";
import * as z from "zod";
import type { CdpSender } from "../connection/CdpConnection.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { withWorkerSession } from "../targets/sessions.ts";
import { isBrowserExtensionWorker, listTargets } from "../targets/targetInfo.ts";
import acceptBootstrap from "./acceptBootstrap.page.ts?script";

/** What the extension's worker needs to call the browser server's autofill routes. */
export const PluginAutofillBootstrap = strictRecord({
  scope: strictRecord({
    companyId: nonEmptyText,
    storeId: nonEmptyText,
    launchId: nonEmptyText,
    authGeneration: nonNegativeInteger,
  }),
  bearerToken: z.string().min(43).max(128),
  expiresAt: z.number().positive(),
  browserServerPort: z.int().min(1).max(65_535),
  // Passed on as they are until the plugin-autofill service, which isn't built yet, brings the rule files' record.
  ruleFiles: z.array(anyFields).optional(),
});
export type PluginAutofillBootstrap = z.infer<typeof PluginAutofillBootstrap>;

/** True when the worker accepted it. Never fails: a worker that is starting or stopping is everyday life. */
export async function bootstrapPluginAutofill(
  sender: CdpSender,
  bootstrap: PluginAutofillBootstrap | null,
): Promise<boolean> {
  try {
    const expression = scriptCall(acceptBootstrap, checked(PluginAutofillBootstrap.nullable(), bootstrap));
    const worker = (await listTargets(sender)).find(isBrowserExtensionWorker);
    if (!worker) return false;
    return await withWorkerSession(sender, worker.targetId, async (sessionId) => {
      const { targetInfo } = await sender.send("Target.getTargetInfo", { targetId: worker.targetId });
      if (!isBrowserExtensionWorker(targetInfo)) return false;
      return (await evaluateInSession(sender, sessionId, { expression })) === true;
    });
  } catch {
    return false;
  }
}
