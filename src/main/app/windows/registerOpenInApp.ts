/*
 * Takes open requests from the browser server and answers each with a boolean. Conversations, tool
 * replays and new sessions become deep links and go through `routeDeepLink`, while file previews
 * and plans are sent to the page of the main window that `ensureMain` returns.
 */
import { buildDeepLink, type OpenInKorvaneRequest } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import type { BrowserServer } from "../../browser-mode/network/server/BrowserServer.ts";
import { sendWhenLoaded } from "../pageEvents.ts";
import type { WindowManager } from "./WindowManager.ts";

/** Lets the browser extension open a conversation, a file or a plan in the main window. */
export function registerOpenInApp(
  browserServer: Pick<BrowserServer, "register">,
  windowManager: WindowManager,
  routeDeepLink: (url: string) => Promise<void>,
): void {
  browserServer.register({
    async openInKorvane(request) {
      const link = deepLinkFor(request);
      // Without a link nothing is routed and the answer is false. When the routing itself fails,
      // the request rejects instead of answering false.
      if (link) await routeDeepLink(link);
      return link !== undefined;
    },
    async openFilePreview(path) {
      sendWhenLoaded(windowManager.ensureMain(), IpcChannels.FILE_PREVIEW_OPEN, path);
      return true;
    },
    async openPlan({ sessionId, sourceMessageId, planTitle: title }) {
      sendWhenLoaded(windowManager.ensureMain(), IpcChannels.PLAN_OPEN, { sessionId, sourceMessageId, title });
      return true;
    },
  });
}

function deepLinkFor(request: OpenInKorvaneRequest): string | undefined {
  const { sessionId, newSession, openToolReplay, toolCallId, sessionTitle } = request;
  // `newSession` counts only without a session id: `{ newSession: true }` gives the new-session
  // link, `{}` gives undefined, and `{ sessionId: "s1", newSession: true }` still opens
  // conversation s1. An empty id is treated as none.
  if (!sessionId) return newSession ? buildDeepLink(DEEP_LINK_SCHEME, "new-session") : undefined;
  return openToolReplay
    ? buildDeepLink(DEEP_LINK_SCHEME, "agent-tools-replay", { sessionId, toolCallId, sessionTitle })
    : buildDeepLink(DEEP_LINK_SCHEME, "conversation", { sessionId });
}
