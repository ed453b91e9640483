/*
 * Turns a navigation target into an open page and reports whether it was accepted. The switch
 * picks the parameters and the analytics source, `open` builds the tab from them with the origin
 * that `targetOrigin` works out, and a tab that finds no room comes back as a rejection. Home and
 * files take ways of their own.
 */
import type { OpenRouteResult, WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import type { WorkspaceOrigin } from "../tabs/model/WorkspaceTabsState.ts";
import type { TabSource } from "../tabs/tabAnalytics.ts";
import { type OpenTabOptions, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { buildTabInput, type PageRequest } from "./buildTabInput.ts";
import { openFilePreview, showFileOpenFailure } from "./openFilePreview.ts";
import { openTabInput } from "./openTabInput.ts";

const OPENED: OpenRouteResult = { ok: true, channel: "workspace" };
const REJECTED: OpenRouteResult = { ok: false, reason: "bridge-rejected" };

/** Answers at once: it waits neither for a page's code nor for a file. */
export function openWorkspaceTarget(target: WorkspaceTarget, options?: OpenTabOptions): OpenRouteResult {
  const open = (request: PageRequest, source: TabSource) =>
    openTabInput({ ...buildTabInput(request), origin: targetOrigin(target) }, source, options).ok ? OPENED : REJECTED;

  switch (target.kind) {
    case "home":
      workspaceTabs().showHomeFallback();
      return OPENED;
    // No tab is made for these two and no toast is shown; the caller learns it from the result
    // alone.
    case "notifications":
    case "starred":
      return REJECTED;
    case "file-preview": {
      const { path } = target.params;
      console.info("[open-tab] openWorkspaceTarget: file-preview", path);
      // The answer below goes out before the file has been looked at, so a later failure can reach
      // the user only as a toast.
      openFilePreview({ path, workspaceOrigin: target.workspaceOrigin }).catch(showFileOpenFailure);
      return OPENED;
    }
    case "agent-tools-replay": {
      const { sessionId, sessionTitle, toolCallId } = target.params;
      // A new request id makes the page focus the call again, even the same one.
      const focus = toolCallId ? { focusToolCallId: toolCallId, focusRequestId: crypto.randomUUID() } : {};
      return open({ kind: "tool-panel", params: { sessionId, sessionTitle, ...focus } }, "system");
    }
    case "analysis-board":
    case "erp":
      return open(target, "system");
    case "settings":
    case "appstore-detail":
      return open(target, "link");
    // The kinds left over are opened by name alone, without parameters.
    default:
      return open({ kind: target.kind }, "link");
  }
}

/**
 * Settings stay in the AI group even when the target names another origin. A menu item with
 * business access belongs to its app, whatever `workspaceOrigin` says. Other targets keep their
 * own origin if they have one.
 */
function targetOrigin(target: WorkspaceTarget): WorkspaceOrigin {
  if (target.kind === "settings") return { type: "ai", entry: "system" };
  if (target.kind === "erp" && target.params.businessAccess) {
    const { appCode, appName, appIcon } = target.params.businessAccess;
    return { type: "business", appCode, fallbackName: appName, fallbackIcon: appIcon };
  }
  return target.workspaceOrigin ?? { type: "ai", entry: "nav" };
}
