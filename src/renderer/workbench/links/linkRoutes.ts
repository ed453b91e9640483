/*
 * Builds the routes and errors that the parsers of internal and deep links have in common. The
 * helpers return errors as values, so a parser can pass their result straight on.
 */
import type { ShellRoute, WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import type { ResolvedLink } from "./NavigationParseError.ts";

export function toWorkspace(target: WorkspaceTarget): ShellRoute {
  return { channel: "workspace", target };
}

/** An empty parameter counts as missing. */
export function withParam(
  name: string,
  value: string | null | undefined,
  resolve: (value: string) => ResolvedLink,
): ResolvedLink {
  // `resolve` runs only with a non-empty string, so the callbacks needn't check the value again.
  return value ? resolve(value) : { kind: "missing-param", name };
}

/** Both kinds of links name the assistant's targets alike. */
export function toAssistant(name: string, sessionId: string | null | undefined): ResolvedLink {
  if (name === "new-session") return { channel: "assistant", target: { kind: name } };
  // Both parsers can pass any name here; an unknown one ends as an invalid target.
  if (name !== "conversation") return { kind: "invalid-target" };
  return withParam("sessionId", sessionId, (id) => ({ channel: "assistant", target: { kind: name, sessionId: id } }));
}
