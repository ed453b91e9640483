/*
 * Turns the steps of a page test into direct calls on a `MemoryWindow` and its document.
 * `withWindow` wraps the supported steps: it lets pending work settle, finds the window, runs the
 * step and settles again. Steps that need real layout or input reject with an error that names the
 * alternative.
 */
import type { TestPage } from "../../api/control.ts";
import type { AppEmitter } from "../../app/BaseApp.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import { decode, encode } from "../../messaging/codec.ts";
import { toRejection } from "../../messaging/PageConnection.ts";
import { ShellUnavailableError } from "../../ShellUnavailableError.ts";
import { settled } from "./later.ts";
import type { MemoryDocument } from "./MemoryDocument.ts";
import type { MemoryWindow } from "./MemoryWindow.ts";
import type { MemoryWindows } from "./MemoryWindows.ts";

interface PageParts {
  app: AppEmitter;
  channels: ChannelTable;
  windows: MemoryWindows;
}

/** Plays the user of an in-memory window. Each step first lets earlier messages arrive, and then those it caused. */
export function memoryPage({ app, channels, windows }: PageParts, index: number): TestPage {
  async function withWindow<T>(step: (window: MemoryWindow) => T): Promise<Awaited<T>> {
    await settled();
    // Looked up anew for each step, and among living windows only: once window 0 has closed, index
    // 0 means the one that was window 1.
    const window = windows.all()[index];
    if (!window) throw new Error(`There is no window ${index}.`);
    const result = await step(window);
    await settled();
    return result;
  }

  return {
    call: (member, ...args) => withWindow((window) => documentOf(window).call(member, args)),
    heard: (member) => withWindow((window) => documentOf(window).heard(member)),
    close: () => withWindow((window) => window.close()),
    reload: () => withWindow((window) => window.reload()),
    crash: () =>
      withWindow((window) => {
        // Done before the event, so that its listeners find the window crashed.
        window.unload();
        app.emit("page-gone", window, { reason: "crashed", exitCode: 139 });
      }),
    hang: (ms) => withWindow((window) => hang(window, ms)),
    raw: (channel, args, from) =>
      withWindow(async (window) => {
        // Fields in `from` win, so a test can pose as another sender, for example with
        // `isMainFrame: false`.
        const sender = { ...window.sender(), ...from };
        // Only a channel that is heard and not handled is emitted; one that is both, or neither,
        // goes through `request`.
        if (channels.isHeard(channel) && !channels.isHandled(channel))
          return channels.emit(channel, sender, ...copy(args));
        // Arguments and result pass through the codec, so the two sides share no objects.
        return channels.request(sender, channel, copy(args)).then(copy, (error) => Promise.reject(toRejection(error)));
      }),
    evaluate: needsRealWindow,
    waitFor: needsRealWindow,
    click: needsRealWindow,
    pointOf: needsRealWindow,
    movePointer: needsRealWindow,
    pressPointer: needsRealWindow,
    releasePointer: needsRealWindow,
    drag: needsRealWindow,
    resize: needsRealWindow,
    type: needsRealWindow,
    press: needsRealWindow,
    drop: needsRealWindow,
    screenshot: needsRealWindow,
  };
}

function documentOf({ document }: MemoryWindow): MemoryDocument {
  if (!document) throw new Error("The page has crashed.");
  return document;
}

/** The hang is noticed at once and lasts `ms` on the test's clock. */
function hang(window: MemoryWindow, ms: number): void {
  const document = documentOf(window);
  // Frozen before the event, so that whatever its listeners send to the page is held back as well.
  const thaw = document.freeze();
  window.emit("unresponsive");
  setTimeout(() => {
    // After a reload, crash or close the held-back steps belong to a page that is gone, so they
    // are dropped and "responsive" is not emitted.
    if (window.document !== document) return;
    thaw();
    window.emit("responsive");
  }, ms);
}

function copy<T>(value: T): T {
  return decode(encode(value)) as T;
}

/**
 * Async, so that the caller gets a rejected promise and not an exception at the call.
 */
async function needsRealWindow(): Promise<never> {
  throw new ShellUnavailableError("page", "An in-memory window has no document. Use launchApp for this test.");
}
