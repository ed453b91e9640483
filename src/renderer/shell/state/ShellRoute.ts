/** A page to open, as links, sidebars, notifications and embedded pages ask for it. */
export type WorkspaceTarget = (PageTarget & { workspaceOrigin?: LinkOrigin }) | ErpTarget;

type PageTarget =
  | { kind: PlainTargetKind }
  | { kind: "appstore-detail"; params: { appCode: string } }
  | { kind: "settings"; params?: { section?: string } }
  | { kind: "starred"; resourceId: string }
  | { kind: "file-preview"; params: { path: string } }
  | { kind: "agent-tools-replay"; params: { sessionId: string; toolCallId?: string; sessionTitle?: string } }
  | { kind: "analysis-board"; params: { nodeId: string; url: string; name?: string } };

/** The targets without parameters. */
export type PlainTargetKind =
  | "home"
  | "inbox"
  | "analysis"
  | "skills"
  | "appstore"
  | "plugins"
  | "browser"
  | "schedule"
  | "workhub/product-management"
  | "workhub/finance-management"
  | "error/403"
  | "error/404"
  | "notifications";

export interface ErpTarget {
  kind: "erp";
  params: { url: string; name: string; businessAccess?: BusinessAccess };
  workspaceOrigin?: LinkOrigin | BusinessOrigin;
}

/** The menu item of a business application through which the user may reach a page. */
export interface BusinessAccess {
  appCode: string;
  appName: string;
  appIcon: string | null;
  /** The address of the menu item's image. */
  menuIcon: string | null;
  resourceId: string;
  resourceCode: string;
  routingPath: string;
}

export type LinkOrigin = { type: "deeplink" | "notification"; appCode?: string };
export type BusinessOrigin = { type: "business"; appCode: string; fallbackName: string; fallbackIcon: string | null };

export type AssistantTarget = { kind: "new-session" } | { kind: "conversation"; sessionId: string };

export type WorkspaceRoute = { channel: "workspace"; target: WorkspaceTarget };
export type AssistantRoute = { channel: "assistant"; target: AssistantTarget };
export type ShellRoute = WorkspaceRoute | AssistantRoute;

export type OpenRouteResult =
  /** `reused` marks a route that had been held back. */
  | { ok: true; channel: ShellRoute["channel"]; reused?: boolean }
  | { ok: false; reason: "parse-failed" | "workbench-not-ready" | "bridge-rejected" };
