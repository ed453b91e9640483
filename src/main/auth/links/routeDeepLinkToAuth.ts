/*
 * Takes a received link to the session and reports the result to the main window: activation, a
 * pending question, a failure, or the link itself when it is the page's business. Messages go
 * through `sendWhenLoaded`, and errors end here in the log.
 */
import { classifyDeepLink, deepLinkForLog } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import { sendWhenLoaded } from "../../app/pageEvents.ts";
import type { SessionLinks } from "./SessionLinks.ts";

/** Hands a link to the session and tells the main window what came of it. Other links go on to its page. */
export async function routeDeepLinkToAuth(
  url: string,
  links: Pick<SessionLinks, "handleDeepLink" | "getPendingDeepLinkRequest">,
  getMainWindow: () => AppWindow,
  log: Logger,
): Promise<void> {
  const link = classifyDeepLink(url, DEEP_LINK_SCHEME);
  const isSessionLink = link.kind === "session-deep-link";
  // Session links are logged by route kind alone, because their URL carries the session ID; others
  // go through `deepLinkForLog`.
  const described = "routeKind" in link ? { routeKind: link.routeKind } : { url: deepLinkForLog(url) };
  log.info("[main] deep link received", described);
  const window = getMainWindow();
  try {
    const activating = () => sendWhenLoaded(window, IpcChannels.AUTH_LOGIN_ACTIVATING, undefined);
    const outcome = await links.handleDeepLink(url, activating);
    if (!outcome.handled) {
      log.info("[main] deep link forwarded to renderer", described);
      return sendWhenLoaded(window, IpcChannels.DEEP_LINK, outcome.forwardUrl);
    }
    if (isSessionLink) {
      // Sent even when it is null, which tells the page that no question is open.
      sendWhenLoaded(window, IpcChannels.AUTH_PENDING_DEEP_LINK_REQUEST, links.getPendingDeepLinkRequest());
    }
    log.info("[main] deep link handled in main", described);
  } catch (error) {
    // The page gets a fixed reason; the error itself goes to the log.
    if (isSessionLink) sendWhenLoaded(window, IpcChannels.AUTH_LOGIN_FAILED, { reason: "authentication-failed" });
    log.error("[main] deep link handling failed:", error);
  }
}
