/** A page to open. The workbench knows the kinds and their parameters; the shell only passes them on. */
export interface WorkspaceTarget {
  kind: string;
  params?: object;
  workspaceOrigin?: object;
}

export type AssistantTarget = { kind: "new-session" } | { kind: "conversation"; sessionId: string };

export type WorkspaceRoute = { channel: "workspace"; target: WorkspaceTarget };
export type AssistantRoute = { channel: "assistant"; target: AssistantTarget };
export type ShellRoute = WorkspaceRoute | AssistantRoute;
