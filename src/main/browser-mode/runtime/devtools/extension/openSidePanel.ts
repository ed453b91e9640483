import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { CdpError } from "../connection/CdpError.ts";
import { requiredString } from "../connection/cdpFields.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { closePageTarget } from "../targets/closePageTarget.ts";
import { withBarePageSession } from "../targets/sessions.ts";
import openSidePanelHere from "./openSidePanel.page.ts?script";

/**
 * Opens our extension's panel. Only a user gesture may do that: it is made in an unseen page of the extension, where
 * no site has a say, and without a click that could land elsewhere.
 */
export async function openSidePanel(connection: CdpConnection): Promise<void> {
  const created = await connection.send("Target.createTarget", { url: "about:blank", hidden: true });
  const targetId = requiredString(created.targetId, "Target.createTarget targetId");
  try {
    await withBarePageSession(connection, targetId, async (sessionId) => {
      // Every extension has this file, and it runs nothing.
      const url = `${KORVANE_BROWSER_EXTENSION_ORIGIN}/manifest.json`;
      const { errorText } = await connection.send("Page.navigate", { url }, sessionId);
      if (errorText) throw new CdpError("NAVIGATE_FAILED", String(errorText));
      const script = { expression: scriptCall(openSidePanelHere), userGesture: true };
      const pageId = await evaluateInSession(connection, sessionId, script);
      if (typeof pageId !== "string") return;
      // The panel has taken the keys, even from an address bar that still looks as if it had them.
      const focus = (pageSession: string) => connection.send("Page.bringToFront", {}, pageSession);
      // A page that is busy, or shows a message, can't answer.
      await withBarePageSession(connection, pageId, focus).catch(() => {});
    });
  } finally {
    await closePageTarget(connection, targetId);
  }
}
