import { debounce } from "es-toolkit";
import { retryStep } from "../../shell/retryStep.ts";
import { getSessionScope, type SessionScope } from "../../shell/state/sessionScope.ts";
import { getAppState, onDidChangeAppState } from "../../shell/state/useAppStateStore.ts";
import { stopAll } from "../../shell/stopAll.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "./useWorkspaceTabsStore.ts";

export const TAB_SNAPSHOT_SAVE_DELAY_MS = 3500;

/** The time in which the store holds one company's tabs. */
interface Stay {
  scope: SessionScope;
  left: AbortController;
  /** Nothing is written before "loaded": it would replace tabs that we haven't seen. */
  phase: "unread" | "loading" | "loaded";
  /** The stored state as JSON, as far as we know it. */
  stored: string | null;
}

/**
 * Keeps the signed-in company's tabs in the store, and their changes in the database. It follows the app state and not
 * a component, because every new agent context builds the workbench anew.
 */
export class TabSnapshotPersistence {
  private stay: Stay | null = null;
  private readonly stopListening: () => void;
  private readonly syncSoon = debounce(() => this.sync(), TAB_SNAPSHOT_SAVE_DELAY_MS);

  constructor(private readonly workspaceAPI: Window["workspaceAPI"]) {
    addEventListener("beforeunload", this.flush);
    this.stopListening = stopAll(
      () => removeEventListener("beforeunload", this.flush),
      onDidChangeAppState(
        ({ session }) => session,
        () => this.onSessionChanged(),
      ),
      onDidChangeAppState(
        ({ contextReady }) => contextReady,
        () => this.onContextChanged(),
      ),
      useWorkspaceTabsStore.subscribe((current, previous) => {
        if (current.tabs !== previous.tabs) this.syncSoon();
      }),
    );
    this.onSessionChanged();
  }

  /** Saves what is pending. Never rejects: a save that fails is tried again, and holds up no quit or switch. */
  readonly flush = async (): Promise<void> => {
    const { stay } = this;
    if (stay?.phase !== "loaded") return;
    const snapshot = workspaceTabs().exportSnapshot(stay.scope);
    const text = JSON.stringify(snapshot.state);
    if (text === stay.stored) return;
    stay.stored = null;
    try {
      await this.workspaceAPI.saveSession({ scope: stay.scope, snapshot });
      stay.stored = text;
    } catch {
      // A backup holds the database for a while.
      if (stay === this.stay) this.syncSoon();
    }
  };

  stop(): void {
    this.stopListening();
    this.leave();
  }

  private onSessionChanged(): void {
    this.leave();
    const scope = getSessionScope();
    this.stay = scope && { scope, left: new AbortController(), phase: "unread", stored: null };
    workspaceTabs().reset({ hydrated: !scope });
    this.onContextChanged();
  }

  private leave(): void {
    void this.flush();
    this.syncSoon.cancel();
    this.stay?.left.abort();
    this.stay = null;
  }

  private onContextChanged(): void {
    if (!this.stay || !getAppState().contextReady) return;
    // During a switch that was then rolled back, the main process has dropped our saves without a word.
    this.stay.stored = null;
    this.sync();
  }

  private sync(): void {
    const { stay } = this;
    if (stay?.phase === "loaded") void this.flush();
    else if (stay?.phase === "unread" && getAppState().contextReady) void this.load(stay);
  }

  private async load(stay: Stay): Promise<void> {
    const { scope, left } = stay;
    let snapshot: unknown = null;
    stay.phase = "loading";
    const wasRead = await retryStep("[tabs] the stored tabs could not be read", left.signal, async () => {
      snapshot = await this.workspaceAPI.loadSession(scope);
    });
    if (left.signal.aborted) return;
    stay.phase = wasRead ? "loaded" : "unread";
    // The window goes on without them. The next change, or the next agent context, tries again.
    if (!wasRead) return void useWorkspaceTabsStore.setState({ hydrated: true });

    const hasNews = workspaceTabs().tabs.length > 0 || snapshotHasHomeTabs(snapshot);
    const wasRestored = workspaceTabs().hydrateSession(snapshot, scope);
    if (wasRestored && !hasNews) stay.stored = JSON.stringify(workspaceTabs().exportSnapshot(scope).state);
    else await this.flush();
  }
}

/** The home page once was a tab. */
function snapshotHasHomeTabs(snapshot: unknown): boolean {
  return Object.values(Object(snapshot).state?.tabsById ?? {}).some((tab) => Object(tab).kind === "home");
}
