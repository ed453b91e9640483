/** The browser's interface for extensions, as far as we use it. */
interface ExtensionApi {
  runtime: {
    sendMessage(message: unknown): Promise<unknown>;
    /** A listener that returns true responds later. */
    onMessage: Event<[message: unknown, sender: MessageSender, respond: (answer: unknown) => void]>;
    getPlatformInfo(): Promise<unknown>;
    onStartup: Event<[]>;
  };
  storage: {
    /** Lasts as long as the browser runs, and is closed to content scripts. */
    session: {
      /**
       * A key that was never set is missing from the answer, hence the undefined. The Value type
       * is the caller's word; nothing checks it.
       */
      get<Value>(key: string | string[]): Promise<Record<string, Value | undefined>>;
      set(entries: Record<string, unknown>): Promise<void>;
      remove(key: string): Promise<void>;
      /**
       * An entry without newValue has been removed.
       */
      onChanged: Event<[changes: Record<string, { newValue?: unknown }>]>;
    };
  };
  tabs: {
    /**
     * Conditions left out don't narrow the search, so an empty filter finds the tabs of all
     * windows.
     */
    query(filter: { active?: boolean; currentWindow?: boolean; windowId?: number }): Promise<Tab[]>;
    update(tabId: number, changes: { active: boolean }): Promise<unknown>;
    /**
     * Without a documentId the message goes to every frame of the tab. With one, it can't reach a
     * page that has since replaced that document.
     */
    sendMessage(tabId: number, message: unknown, to?: { documentId?: string }): Promise<unknown>;
    onActivated: Event<[]>;
    onAttached: Event<[]>;
    onMoved: Event<[]>;
    onRemoved: Event<[tabId: number]>;
    /**
     * The url is there only when it has changed; other updates come without it.
     */
    onUpdated: Event<[tabId: number, changes: { url?: string }]>;
  };
  /** Only its list of what could be debugged is used. */
  debugger: {
    /**
     * Targets that aren't tabs, such as workers, have no tabId.
     */
    getTargets(): Promise<{ type: string; id: string; tabId?: number }[]>;
  };
  windows: {
    getAll(): Promise<BrowserWindow[]>;
    getLastFocused(): Promise<BrowserWindow>;
    remove(windowId: number): Promise<unknown>;
    update(windowId: number, changes: { focused: boolean }): Promise<unknown>;
    onFocusChanged: Event<[]>;
  };
  sidePanel: {
    setPanelBehavior(behavior: { openPanelOnActionClick: boolean }): Promise<void>;
  };
  /** A kernel may be built without it. */
  downloads?: {
    search(filter: { id: number }): Promise<Download[]>;
    onCreated: Event<[Download]>;
    /**
     * Carries only what has changed, so a missing state means that it is the same as before.
     */
    onChanged: Event<[{ id: number; state?: object; filename?: object }]>;
  };
  idle: {
    queryState(afterSeconds: number): Promise<"active" | "idle" | "locked">;
  };
  alarms: {
    /**
     * Undefined when no alarm has this name.
     */
    get(name: string): Promise<object | undefined>;
    create(name: string, when: { periodInMinutes: number }): Promise<void>;
    onAlarm: Event<[]>;
  };
}

interface Event<Arguments extends unknown[]> {
  addListener(listener: (...args: Arguments) => unknown): void;
  /**
   * Needs the very function that was added; an equal one made anew removes nothing.
   */
  removeListener(listener: (...args: Arguments) => unknown): void;
}

export interface BrowserWindow {
  id: number;
  /** Has the keyboard. */
  focused: boolean;
}

export interface Tab {
  id: number;
  windowId: number;
  index: number;
  title?: string;
  url?: string;
  favIconUrl?: string;
}

export interface MessageSender {
  /**
   * Missing when the sender isn't in a tab, as with the worker.
   */
  tab?: Tab;
  origin?: string;
  url?: string;
  /**
   * 0 is the tab's top frame.
   */
  frameId?: number;
  documentId?: string;
}

export interface Download {
  id: number;
  /** After redirects. */
  finalUrl: string;
  filename: string;
  state: "in_progress" | "complete" | "interrupted";
  error?: string;
}

/**
 * Read once, when the module loads, so a test must put its stub in place before importing anything
 * that leads here. Where there is no such global this is undefined, and nothing throws until it is
 * used.
 */
export const chrome: ExtensionApi = Reflect.get(globalThis, "chrome");
