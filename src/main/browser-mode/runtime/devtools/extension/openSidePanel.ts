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
 * no site has a say, and without a click that could land elsewhere. Gives the page in front, if its window has the
 * keyboard.
 */
export async function openSidePanel(connection: CdpConnection): Promise<string | undefined> {
  const created = await connection.send("Target.createTarget", { url: "about:blank", hidden: true });
  const targetId = requiredString(created.targetId, "Target.createTarget targetId");
  try {
    return await withBarePageSession(connection, targetId, async (sessionId) => {
      // Every extension has this file, and it runs nothing.
      const url = `${KORVANE_BROWSER_EXTENSION_ORIGIN}/manifest.json`;
      const { errorText } = await connection.send("Page.navigate", { url }, sessionId);
      if (errorText) throw new CdpError("NAVIGATE_FAILED", String(errorText));
      const opening = { expression: scriptCall(openSidePanelHere), userGesture: true };
      const pageId = await evaluateInSession(connection, sessionId, opening);
      return typeof pageId === "string" ? pageId : undefined;
    });
  } finally {
    await closePageTarget(connection, targetId);
  }
}
