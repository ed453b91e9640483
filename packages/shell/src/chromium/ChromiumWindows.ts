/*
 * Keeps the list of open windows and the one browser they share, which is started on demand.
 * `create` returns a window at once and lets the browser catch up behind it, so a failed start
 * reaches the window as a failed load followed by its destruction. The promise in `#browser` is
 * shared by callers during a start and also serves as a token: comparing it tells whether a
 * browser that ended was still the current one. Page files, links and focus changes are passed
 * through here, between the browser, the windows and the application.
 */
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { App, Loss } from "../api/app.ts";
import type { Platform } from "../api/platform.ts";
import type { ShellConfig } from "../api/shell.ts";
import type { WindowOptions, Windows } from "../api/windows.ts";
import type { AppEmitter } from "../app/BaseApp.ts";
import type { ChannelTable } from "../messaging/ChannelTable.ts";
import { PAGE_ORIGIN } from "../pageOrigin.ts";
import type { PreviewServer } from "../previews/PreviewServer.ts";
import { ChromiumBrowser } from "./ChromiumBrowser.ts";
import { ChromiumProcess } from "./ChromiumProcess.ts";
import { findChromium } from "./findChromium.ts";
import { type PageFile, PageFiles } from "./requests/PageFiles.ts";
import { ChromiumWindow } from "./window/ChromiumWindow.ts";

export interface ChromiumWindowsOptions {
  config: ShellConfig;
  platform: Platform;
  /** The environment of the browser and of the tools that move its windows. */
  env: NodeJS.ProcessEnv;
  /**
   * `path` gives the profile and download folders; the emitter carries window and browser events.
   */
  app: Pick<App, "path"> & AppEmitter;
  channels: ChannelTable;
  previews: PreviewServer;
  openExternal(url: string): Promise<void>;
  warn(message: string): void;
  /** For tests: unless it is "", pages fail to load with this text. */
  loadError?(): string;
  /** For tests. */
  browserFlags?: string[];
}

/** The application's windows, and the browser that draws them. When it dies, the next window starts another. */
export class ChromiumWindows implements Windows {
  #pageFiles: PageFiles | undefined;
  /**
   * Undefined before the first start, after a failed start, after `close` and after the browser
   * has ended; the next use then launches anew.
   */
  #browser: Promise<ChromiumBrowser> | undefined;
  #windows: ChromiumWindow[] = [];
  #lastId = 0;
  #focused: ChromiumWindow | undefined;
  /**
   * Unlike `#focused`, it stays when the window loses focus, and goes only when that window
   * closes.
   */
  #lastUsed: ChromiumWindow | undefined;

  constructor(private readonly options: ChromiumWindowsOptions) {
    // The arrow puts off building the page files until a script is asked for.
    options.previews.handleScripts((pathname) => this.#files().readLasting(pathname));
  }

  get profileDir(): string {
    return join(this.options.app.path("userData"), "shell-profile");
  }

  /** Starts the browser ahead of the first window. If it is missing, `whenReady` and `create` say so. */
  start(): void {
    // The failure is dropped here only; a `create` during the start shares the same promise and
    // reports it.
    this.#startBrowser().catch(() => {});
  }

  create(options: WindowOptions): ChromiumWindow {
    const { platform, channels, previews, app } = this.options;
    // The bridge script is read synchronously, so an unreadable file throws to the caller before
    // the window is listed.
    const window = new ChromiumWindow(++this.#lastId, options, readFileSync(options.bridge, "utf8"), {
      platform,
      channels,
      previewOrigin: previews.origin,
      onFocusChanged: (changed, focused) => this.#noteFocus(changed, focused),
      onPageGone: (gone, loss) => app.emit("page-gone", gone, loss),
      openLink: (url) => this.#openLink(url),
    });
    this.#windows.push(window);
    window.on("closed", () => this.#forget(window));
    // A window that starts visible counts as focused without waiting for a focus report.
    if (window.isVisible()) this.#noteFocus(window, true);
    this.#startBrowser()
      .then((browser) => browser.open(window))
      .catch((error: Error) => {
        // The window was closed while the browser started, so there is nobody left to tell.
        if (window.isDestroyed()) return;
        this.options.warn(error.message);
        window.onLoadFailed(error.message);
        window.destroy();
      });
    app.emit("window-created", window);
    return window;
  }

  all(): ChromiumWindow[] {
    return [...this.#windows];
  }

  focused(): ChromiumWindow | null {
    return this.#focused ?? null;
  }

  lastUsed(): ChromiumWindow | undefined {
    // If no window has had focus, or the last used one has closed, the first still open in order
    // of creation stands in.
    return this.#lastUsed ?? this.#windows[0];
  }

  /** False when the file is no readable picture, or no window is there to write to the clipboard. */
  async copyImage(path: string): Promise<boolean> {
    const bytes = await readFile(path).catch(() => undefined);
    const bridge = this.lastUsed()?.bridge;
    // Base64, because arguments of a bridge call travel as JSON inside a script. A call that fails
    // gives undefined, which becomes false.
    return Boolean(bytes && (await bridge?.call("copyImage", bytes.toString("base64"))));
  }

  /** Ends the browser, which is then no loss to report. */
  async close(): Promise<void> {
    const starting = this.#browser;
    // Cleared before the browser ends, so `#onBrowserEnded` finds that it is no longer current and
    // emits no "child-gone".
    this.#browser = undefined;
    const browser = await starting?.catch(() => undefined);
    await browser?.process.close();
  }

  #startBrowser(): Promise<ChromiumBrowser> {
    if (this.#browser) return this.#browser;
    const starting = this.#launch();
    this.#browser = starting;
    starting.then(
      async ({ process }) => this.#onBrowserEnded(starting, process, await process.ended),
      () => {
        // The comparison spares a newer start that `close` and another `create` may have put here
        // meanwhile.
        if (this.#browser === starting) this.#browser = undefined;
      },
    );
    return starting;
  }

  async #launch(): Promise<ChromiumBrowser> {
    const { config, env, app, previews, warn, browserFlags } = this.options;
    const process = await ChromiumProcess.launch({
      binary: findChromium(env),
      profileDir: this.profileDir,
      windowClass: config.appName,
      env,
      moreFlags: browserFlags,
    });
    const apiOrigins = await config.apiOrigins;
    return new ChromiumBrowser(process, {
      rules: {
        readPageFile: (pathname) => this.#readPageFile(pathname),
        policyDigest: () => this.#files().policyDigest,
        previews,
        apiOrigins,
      },
      downloadsDir: app.path("downloads"),
      openLink: (url) => this.#openLink(url),
      warn,
    });
  }

  #onBrowserEnded(ended: Promise<ChromiumBrowser>, process: ChromiumProcess, loss: Loss): void {
    // Compares the promises, since a replacement may already be running when the old browser's end
    // is noticed.
    const wasInUse = this.#browser === ended;
    // Forgotten first, since a listener of the windows' `closed` may open the next one.
    if (wasInUse) this.#browser = undefined;
    process.pipe.close();
    if (wasInUse) this.options.app.emit("child-gone", { ...loss, type: "browser" });
  }

  async #readPageFile(pathname: string): Promise<PageFile> {
    // Only documents are made to fail; with no text, or "", the real file is read.
    const error = pathname.endsWith(".html") && this.options.loadError?.();
    return error ? { ok: false, status: 500, error } : this.#files().read(pathname);
  }

  #files(): PageFiles {
    this.#pageFiles ??= new PageFiles(this.options.config, this.options.previews.origin);
    return this.#pageFiles;
  }

  #openLink(url: string): void {
    const { openExternal, previews, warn } = this.options;
    const { protocol, origin } = new URL(url);
    // Our own origins mean nothing outside, and the previews' is a secret.
    if (!/^https?:$/.test(protocol) || origin === PAGE_ORIGIN || origin === previews.origin) return;
    // The warning names the origin alone, so the link's path and query stay out of it.
    openExternal(url).catch((error: Error) => warn(`A link to ${origin} could not be opened: ${error.message}`));
  }

  #noteFocus(window: ChromiumWindow, focused: boolean): void {
    if (focused) {
      this.#focused = window;
      // If B reports focus before A reports losing it, `#focused` is already B and A's report
      // changes nothing.
      this.#lastUsed = window;
    } else if (this.#focused === window) this.#focused = undefined;
  }

  #forget(window: ChromiumWindow): void {
    this.#windows = this.#windows.filter((other) => other !== window);
    this.#noteFocus(window, false);
    // Otherwise `lastUsed` would return a closed window instead of falling back to an open one.
    if (this.#lastUsed === window) this.#lastUsed = undefined;
  }
}
