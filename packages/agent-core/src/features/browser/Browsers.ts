import {
  BROWSER_TOOLS,
  DIRECT_RUNTIME_KEY,
  LEAVE_FIELDS,
  LIST_STORES,
  runtimeStoreKey,
  targetFromStoreId,
} from "@korvane/protocol";
import type { ToolRun, ToolScope } from "../../conversation/tools/Tool.ts";
import { OwnWords } from "../../conversation/tools/ToolOutput.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";
import { adviseOn } from "./adviseOn.ts";
import type { AskBrowser, BrowserLine } from "./BrowserLine.ts";
import { lastPage } from "./lastPage.ts";
import { RunOverlay } from "./RunOverlay.ts";
import { type AskIn, type CloseTab, SharedBrowser } from "./SharedBrowser.ts";

/** Long, since a browser that isn't running is launched first, and perhaps installed. */
const TIME_LIMIT_MS = 120_000;

/** The stores' browsers and the direct one, as the tools use them. */
export class Browsers {
  readonly #byStoreKey = new Map<string, { browser: SharedBrowser; overlay: RunOverlay }>();
  /** Those that have asked for the stores' present names. */
  readonly #informed = new WeakSet<ToolRun>();

  /** `life` aborts when the company's context is unloaded. */
  constructor(
    private readonly line: BrowserLine,
    private readonly life: AbortSignal,
  ) {
    line.onEvent = ({ name, data }) => {
      const { browser, overlay } = this.#byStoreKey.get(runtimeStoreKey(data.target)) ?? {};
      if (name === "runtime-launching") return browser?.forgetClosing();
      overlay?.forget();
      browser?.forgetTabs();
    };
  }

  /**
   * Does one tool call's work in the named store's browser, else in the session's, until the run ends or time is up.
   * Work on what the session has seen needs the tab in which it saw that.
   */
  async use<Result>(
    { run, past }: Pick<ToolScope, "run" | "past">,
    { storeId, seenUrl }: { storeId?: string; seenUrl?: string },
    work: (ask: AskBrowser, noteOf: () => Promise<{ note?: string }>) => Promise<Result>,
  ): Promise<Result> {
    const { session, say } = run;
    const storeKey = storeId === undefined ? (session.storeId ?? DIRECT_RUNTIME_KEY) : await this.#idOf(storeId, run);
    const target = { ...targetFromStoreId(storeKey), sessionId: session.id };
    const { browser, overlay } = this.#byStoreKey.get(storeKey) ?? this.#add(storeKey);

    return browser.inTurn(async () => {
      run.signal.throwIfAborted();
      const signal = withTimeLimit(TIME_LIMIT_MS, run.signal);
      const askIn: AskIn = (pageId) => (tool, params) =>
        this.line.callWhenUp({ target: { ...target, pageId }, tool, params }, signal, () => browser.tellIfClosed(run));
      try {
        browser.tellIfClosed(run);
        if (seenUrl !== undefined && !browser.hasSeen(run)) throw new Error(say("browser.lookAnew"));
        await overlay.showFor(run, askIn());
        const ask = browser.askFor(run, askIn, () => lastPage(storeKey, run, past.ownCalls)?.url);
        const isUnnamed = storeKey === DIRECT_RUNTIME_KEY;
        return await work(ask, async () => browser.noteFor(run) ?? (isUnnamed ? this.#noteOfStores(run) : {}));
      } catch (cause) {
        if (run.signal.aborted || !signal.aborted) return adviseOn(cause, say);
        throw new Error(say("browser.noAnswer"), { cause });
      }
    });
  }

  /** Many shops save a field only once it is left. */
  leaveFieldsOf(turn: Turn): void {
    for (const [storeKey, { browser }] of this.#byStoreKey) {
      const pageIds = browser.filledInBy(turn);
      const call = { target: targetFromStoreId(storeKey), tool: LEAVE_FIELDS, params: { pageIds } } as const;
      // It fails only with the port.
      if (pageIds.length > 0) this.line.call(call, this.life).catch(() => {});
    }
  }

  /** Whoever names no store hears once which there are: nobody is signed in to them in the standard browser. */
  async #noteOfStores(run: ToolRun): Promise<{ note?: string }> {
    if (this.#informed.has(run)) return {};
    await this.#learnStores(run).catch(() => {});
    const { list } = run.services.stores;
    return list ? { note: run.say("browser.noStoreNamed", { stores: list }) } : {};
  }

  /**
   * Fails for an unknown store, before anything is launched for it. Somebody may have renamed some since the last run, and
   * given one's name to another.
   */
  async #idOf(named: string, run: ToolRun): Promise<string> {
    const { stores } = run.services;
    const known = stores.idOf(named);
    if (!known || (known !== named && !this.#informed.has(run))) {
      await this.#learnStores(run).catch((error) => {
        if (!known) throw error;
      });
    }
    const id = stores.idOf(named);
    if (!id) throw new OwnWords(run.say("browser.chooseStore", { named, stores: stores.list || "-" }));
    return id;
  }

  async #learnStores(run: ToolRun): Promise<void> {
    this.#informed.add(run);
    const listing = { target: targetFromStoreId(DIRECT_RUNTIME_KEY), tool: LIST_STORES, params: {} } as const;
    run.services.stores.learn((await this.line.call(listing, run.signal)).stores);
  }

  #add(storeKey: string) {
    const target = targetFromStoreId(storeKey);
    const closeTab: CloseTab = (pageId, ofWork, ofKind) =>
      this.line.call({ target, tool: BROWSER_TOOLS.CLOSE_TAB, params: { pageId, ofWork, ofKind } }, this.life);
    const hide = () => this.line.call({ target, tool: BROWSER_TOOLS.HIDE_OVERLAY, params: {} }, this.life);
    // It fails only with the port, and the main process takes a closed port's overlays away itself.
    const overlay = new RunOverlay(() => void hide().catch(() => {}));
    const added = { browser: new SharedBrowser(closeTab), overlay };
    this.#byStoreKey.set(storeKey, added);
    return added;
  }
}
