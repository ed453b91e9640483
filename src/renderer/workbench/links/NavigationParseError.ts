/*
 * Tells a resolved link from a failed one: a route has a `channel`, an error doesn't, and
 * `isRoute` checks just that.
 */
import type { ShellRoute } from "../../shell/state/ShellRoute.ts";

export type NavigationParseError =
  | { kind: "invalid-href" | "invalid-deeplink" | "invalid-scheme" | "invalid-module" | "invalid-target" }
  | { kind: "missing-param"; name: string };

export type ResolvedLink = ShellRoute | NavigationParseError;

export function isRoute(link: ResolvedLink): link is ShellRoute {
  return "channel" in link;
}
