/*
 * Turns requests for windows into Chromium pages and closes pages that nobody asked for. An
 * opening waits behind the browser's setup and earlier openings, has the process open a window,
 * and claims the next page target without an opener. The tenant prepares that page while it is
 * still paused, and then gets the native window around it. Pages that match no opening become
 * strays, closed after a delay. The request guard asks back by frame id whether a top frame is a
 * tenant's or a stray's, and a stray's refused address is opened as a link.
 */
import type { Loss } from "../api/app.ts";
import { PAGE_ORIGIN } from "../pageOrigin.ts";
import type { ChromiumProcess } from "./ChromiumProcess.ts";
import { closeTarget } from "./devtools/closeTarget.ts";
import { type DevToolsPipe, type DevToolsSession, ignoreDevToolsError } from "./devtools/DevToolsPipe.ts";
import type { TargetInfo } from "./devtools/protocol.ts";
import { keepDownloads } from "./requests/keepDownloads.ts";
import { RequestGuard, type RequestRules, type TopFrame } from "./requests/RequestGuard.ts";
import { FramePresses } from "./window/FramePresses.ts";
import { NativeWindow, type Surface } from "./window/NativeWindow.ts";
import { ProcessIds } from "./window/ProcessIds.ts";
import { XWindows } from "./window/XWindows.ts";

export interface BrowserOptions {
  rules: RequestRules;
  downloadsDir: string;
  openLink(url: string): void;
  warn(message: string): void;
}

/** A page that has not begun to run, and the browser around it. */
export interface PageTarget {
  page: DevToolsSession;
  /** Also the id of its top frame. */
  id: string;
  browser: DevToolsSession;
  pipe: DevToolsPipe;
  presses: FramePresses;
  isHeadless: boolean;
  findProcessId(): Promise<number | undefined>;
}

/** Who a window is opened for. */
export interface Tenant {
  /**
   * Read when the opening's turn comes, not when it is asked for.
   */
  url(): string;
  isDestroyed(): boolean;
  /**
   * Must do its work synchronously: the page is released right after this returns, so whatever is
   * posted to it here gets ahead of its first script.
   */
  prepare(target: PageTarget): void;
  moveIn(window: NativeWindow): Promise<void>;
  onLoadFailed(error: string): void;
  onCrashed(loss: Loss): void;
}

const OPEN_TIMEOUT_MS = 60_000;
/** Closing a page that is still paused hangs its opener. */
const STRAY_CLOSE_DELAY_MS = 50;
/** A pop-up gets this long to say where it wants to go. */
const POP_UP_PATIENCE_MS = 2000;

const PERMISSIONS = ["loopbackNetwork", "clipboardReadWrite", "clipboardSanitizedWrite"];

/** One run of Chromium as our window toolkit: opens the windows that are asked for, and lets no other page stay. */
export class ChromiumBrowser {
  readonly #session: DevToolsSession;
  /**
   * Keyed by target id, which is also the top frame's id, so `#topFrame` can look frames up here
   * and in `#strays`.
   */
  readonly #tenants = new Map<string, Tenant>();
  readonly #presses = new FramePresses();
  readonly #strays = new Map<string, DevToolsSession>();
  readonly #processIds: ProcessIds;
  readonly #xWindows: XWindows | undefined;
  #lastOpening: Promise<unknown>;
  /**
   * Set only while `#openTarget` waits. The first page without an opener takes it; with it unset,
   * a new page is a stray.
   */
  #onWindowTarget: ((page: DevToolsSession, id: string) => void) | undefined;

  constructor(
    readonly process: ChromiumProcess,
    private readonly options: BrowserOptions,
  ) {
    this.#session = process.pipe.browser;
    this.#processIds = new ProcessIds(this.#session);
    this.#xWindows = process.isHeadless ? undefined : new XWindows(process, options.warn);
    this.#session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      this.#admit(process.pipe.session(sessionId), targetInfo);
    });
    this.#session.on("Target.targetCrashed", ({ targetId, status, errorCode }) => {
      this.#tenants.get(targetId)?.onCrashed(lossOf(status, errorCode));
    });
    // A browser whose setup or permissions fail is closed, unless its session has already gone:
    // then the commands failed because it ended.
    const giveUp = (error: Error) => {
      if (this.#session.isDetached) return;
      options.warn(`This Chromium can't be used: ${error.message}`);
      return process.close();
    };
    // The first link of the queue: openings wait until setup has settled, so the request guard and
    // auto-attach are on before a window is asked for. If setup fails, they wait for
    // `process.close()` instead.
    this.#lastOpening = this.#setUp().catch(giveUp);
    this.#grantPermissions().catch(giveUp);
  }

  /** One at a time: the only way to know a window is that it is the next to appear. */
  open(tenant: Tenant): Promise<void> {
    // A tenant may be destroyed while it queues; its turn then passes without a window.
    const opened = this.#lastOpening.then(() => (tenant.isDestroyed() ? undefined : this.#open(tenant)));
    // The caller gets the failure; the next window only waits.
    this.#lastOpening = opened.catch(() => {});
    return opened;
  }

  async #setUp(): Promise<void> {
    const { rules, downloadsDir, warn } = this.options;
    const session = this.#session;
    await Promise.all([
      new RequestGuard(session, rules, (frameId) => this.#topFrame(frameId)).enable(),
      session.send("Target.setDiscoverTargets", { discover: true }),
      session.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      keepDownloads(session, downloadsDir, { presses: this.#presses, warn }),
    ]);
  }

  /** Sent before any window is asked for, but none waits for the answer, which a starting browser gives 0.1 s late. */
  async #grantPermissions(): Promise<void> {
    const grant = (permissions: string[]) =>
      this.#session.send("Browser.grantPermissions", { origin: PAGE_ORIGIN, permissions });
    // One that this version doesn't know fails them all; the older name of the loopback permission is then tried.
    await grant(PERMISSIONS).catch(() =>
      grant(PERMISSIONS.map((name) => (name === "loopbackNetwork" ? "localNetworkAccess" : name))),
    );
  }

  async #open(tenant: Tenant): Promise<void> {
    // The X windows seen before opening, so that the new one can be told from them. With no
    // tenants yet there is nothing to tell apart, and the query is saved.
    const before = this.#tenants.size > 0 ? await this.#xWindows?.visible() : undefined;
    const { page, id } = await this.#openTarget(tenant);
    const [place, surface] = await Promise.all([
      this.#session.send("Browser.getWindowForTarget", { targetId: id }).catch(ignoreDevToolsError),
      this.#findSurface(page, before ?? []),
    ]);
    // Without a `place` the opening ends quietly, with no `moveIn` and no error.
    if (place) await tenant.moveIn(new NativeWindow(this.#session, page, id, place.windowId, surface));
  }

  #openTarget(tenant: Tenant): Promise<{ page: DevToolsSession; id: string }> {
    return new Promise((resolve, reject) => {
      // Both outcomes come through here, so neither a late timeout nor a later page can touch a
      // settled opening.
      const stopWaiting = () => {
        this.#onWindowTarget = undefined;
        this.#session.off("detached", giveUp);
        clearTimeout(timer);
      };
      const giveUp = () => {
        stopWaiting();
        reject(new Error(`Chromium opened no window. ${this.process.errorOutput}`.trim()));
      };
      // On a detached session no "detached" event can be counted on, so the timer fires at once
      // and rejects, and line of waiting openings moves on.
      const timer = setTimeout(giveUp, this.#session.isDetached ? 0 : OPEN_TIMEOUT_MS);
      this.#session.on("detached", giveUp);
      this.#onWindowTarget = (page, id) => {
        stopWaiting();
        // Runs inside `#admit`, before the page is released. Resolving first would not do instead,
        // since code that awaits the promise runs only after the page has been told to go on.
        this.#handOver(tenant, page, id);
        resolve({ page, id });
      };
      if (!this.#session.isDetached) this.process.openWindow(tenant.url());
    });
  }

  #handOver(tenant: Tenant, page: DevToolsSession, id: string): void {
    this.#tenants.set(id, tenant);
    page.on("detached", () => this.#tenants.delete(id));
    const findProcessId = () => this.#processIds.of(page, id);
    const { pipe, isHeadless } = this.process;
    tenant.prepare({ page, id, browser: this.#session, pipe, presses: this.#presses, isHeadless, findProcessId });
  }

  async #findSurface(page: DevToolsSession, before: string[]): Promise<Surface> {
    const tools = this.#xWindows;
    if (!tools) return { type: "headless" };
    // The second argument lets the search end when the page goes before its X window is found.
    const id = await tools.claimNew(before, () => page.isDetached);
    if (!id) return { type: "unknown" };
    page.on("detached", () => tools.release(id));
    return { type: "x11", tools, id };
  }

  /** Every target arrives paused. */
  #admit(session: DevToolsSession, { type, targetId, openerId, url }: TargetInfo): void {
    if (type === "page" && !url.startsWith("devtools:")) {
      // An opener marks a pop-up, which must not take the place of the window being waited for,
      // even if it appears first.
      if (this.#onWindowTarget && !openerId) this.#onWindowTarget(session, targetId);
      else {
        this.#strays.set(targetId, session);
        session.on("detached", () => this.#strays.delete(targetId));
        // A pop-up gets 2000 ms, in which its first request can name an address; a page without an
        // opener gets 50 ms.
        this.#closeStray(targetId, openerId ? POP_UP_PATIENCE_MS : STRAY_CLOSE_DELAY_MS);
      }
    }
    // Last, because it starts the page: the tenant's preparations or the entry in `#strays` must
    // be in place before its first request. Targets of other types need it too, or they would stay
    // paused.
    session.post("Runtime.runIfWaitingForDebugger");
  }

  #closeStray(targetId: string, afterMs: number): void {
    const page = this.#strays.get(targetId);
    // `unref` keeps a pending close from holding our process open.
    if (page) setTimeout(() => closeTarget(this.#session, page, targetId), afterMs).unref();
  }

  #topFrame(frameId: string): TopFrame | undefined {
    const tenant = this.#tenants.get(frameId);
    if (tenant) return { type: "window", onLoadFailed: (error) => tenant.onLoadFailed(error) };
    // Neither a tenant's nor a stray's frame, such as a frame inside a page.
    if (!this.#strays.has(frameId)) return undefined;
    return {
      type: "stray",
      onRefused: (url) => {
        // Once the address is known there is nothing left to wait for, so the short delay replaces
        // the pop-up's patience.
        this.#closeStray(frameId, STRAY_CLOSE_DELAY_MS);
        this.options.openLink(url);
      },
    };
  }
}

/**
 * Order matters: a status with "oom" in it counts as out of memory even if it also speaks of
 * killing, while exactly "killed" gives "killed" and other statuses fall through to "crashed".
 */
function lossOf(status: string, exitCode: number): Loss {
  if (status === "normal") return { reason: "clean-exit", exitCode };
  if (status === "failed to launch") return { reason: "launch-failed", exitCode };
  if (status.includes("oom")) return { reason: "oom", exitCode };
  return { reason: status === "killed" ? "killed" : "crashed", exitCode };
}
