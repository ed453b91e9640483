import type { PluginState } from "@korvane/protocol";
import type { SetupKind, Standing } from "./PluginStandings.ts";

export type PluginNews = "state_changed" | "installed" | "updated" | "install_failed" | "update_failed";

interface Transition {
  cause: string;
  /** When it applies: always, if nothing is said. */
  state?: PluginState;
  setup?: SetupKind;
  isAuthorized?: true;
  /** Left out where the cause itself brings the state. */
  next?: PluginState;
  /** "remove" takes away the files and the authorization. */
  also?: "enable" | "remove";
  /** The events by which the pages hear of it. */
  news?: readonly PluginNews[];
}

// The pages report the failure from the first event, but end their flow only on the second.
const UPDATE_FAILED = ["update_failed", "state_changed"] as const;

/** Every way of a plugin from state to state. The first row that applies counts; without one, nothing happens. */
const TRANSITIONS = [
  // No news: the page knows what it did, and "not_installed" would warn of an authorization gone bad.
  { cause: "page sets state", state: "not_installed", also: "remove" },
  { cause: "page sets state" },

  { cause: "setup begins", setup: "install", next: "installing", news: ["state_changed"] },
  { cause: "setup begins", setup: "update", next: "updating", news: ["state_changed"] },
  { cause: "setup begins", setup: "authorize", next: "pending_auth", news: ["state_changed"] },
  { cause: "setup needs authorization", next: "pending_auth", also: "enable", news: ["state_changed"] },

  { cause: "setup succeeds", setup: "update", next: "updated", also: "enable", news: ["updated"] },
  { cause: "setup succeeds", next: "installed", also: "enable", news: ["installed"] },

  { cause: "setup fails", setup: "update", next: "update_failed", news: UPDATE_FAILED },
  // The news isn't "installed": the pages would count that as a new authorization.
  { cause: "setup fails", setup: "authorize", isAuthorized: true, next: "installed", news: ["state_changed"] },
  { cause: "setup fails", next: "install_failed", also: "remove", news: ["install_failed"] },

  // The chat is over and the setup isn't. After a completed chat only a failure's news ends the pages' flow; one that
  // was cut short is no failure, since mostly the user stopped it.
  { cause: "chat completes", state: "installing", next: "install_failed", also: "remove", news: ["install_failed"] },
  { cause: "chat completes", state: "updating", next: "update_failed", news: UPDATE_FAILED },
  { cause: "chat is cut short", state: "installing", next: "not_installed", also: "remove" },
  { cause: "chat is cut short", state: "updating", next: "installed", news: ["state_changed"] },
  // The news isn't "installed": the pages would then sync the profile, perhaps in the middle of an uninstall.
  { cause: "chat completes", state: "pending_auth", isAuthorized: true, next: "installed", news: ["state_changed"] },
  { cause: "chat is cut short", state: "pending_auth", isAuthorized: true, next: "installed", news: ["state_changed"] },
  // The plugin's page offers to authorize in a new chat.
  { cause: "chat completes", state: "pending_auth" },
  { cause: "chat is cut short", state: "pending_auth" },

  // No page listens yet. An authorization that was asked for stays open.
  { cause: "agent has crashed", state: "installing", next: "install_failed", also: "remove" },
  { cause: "agent has crashed", state: "updating", next: "update_failed" },

  // The pages warn the user, and offer to install it anew.
  { cause: "authorization is lost", next: "not_installed", also: "remove", news: ["state_changed"] },
] as const satisfies Transition[];

export type Cause = (typeof TRANSITIONS)[number]["cause"];

export function transitionFor(cause: Cause, standing: Standing, isAuthorized: boolean): Transition | undefined {
  const rows: readonly Transition[] = TRANSITIONS;
  return rows.find(
    (row) =>
      row.cause === cause &&
      (row.state ?? standing.state) === standing.state &&
      (row.setup ?? standing.setup?.kind) === standing.setup?.kind &&
      (!row.isAuthorized || isAuthorized),
  );
}
