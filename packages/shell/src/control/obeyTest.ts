/*
 * Connects this process to a test's socket, greets it with the pid, and then answers each request
 * by calling the named member of one merged control object. Requests don't wait for one another,
 * so answers can overtake each other and are matched by id. The page members look their window up
 * anew on each call, as it may have closed since the last.
 */
import { connect } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import type { ChromiumWindows } from "../chromium/ChromiumWindows.ts";
import type { ChromiumWindow } from "../chromium/window/ChromiumWindow.ts";
import { toRejection } from "../messaging/PageConnection.ts";
import type { LiveControl } from "../scripted/liveControl.ts";
import {
  type ControlRequest,
  isSettled,
  type PageStatus,
  type RemoteControl,
  readMessages,
  writeMessage,
} from "./controlLine.ts";

const PATIENCE_MS = 1000;
const INTERVAL_MS = 20;

/** Lets the test that listens on `socketPath` steer this main process, which ends when that test does. */
export function obeyTest(socketPath: string, live: LiveControl, windows: ChromiumWindows): void {
  const control = { ...live, ...pageControl(windows) };
  // Unreferenced, the socket alone doesn't keep the process running.
  const socket = connect(socketPath, () => writeMessage(socket, { pid: process.pid })).unref();
  // Also when the test has ended before we could reach it.
  socket.on("close", () => process.exit(1));
  readMessages<ControlRequest>(socket, async ({ id, member, args }) => {
    try {
      writeMessage(socket, { id, result: await Reflect.apply(control[member], control, args) });
    } catch (error) {
      // A failure travels back as an answer, so the test's call can reject and the line stays
      // open.
      writeMessage(socket, { id, error: toRejection(error) });
    }
  });
}

function pageControl(windows: ChromiumWindows): Omit<RemoteControl, keyof LiveControl> {
  function find(windowId: number) {
    const window = windows.all().find(({ id }) => id === windowId);
    if (!window?.target) throw new Error("The window has closed.");
    return { window, page: window.target.page };
  }

  return {
    pageStatus: async (index) => statusOf(windows.all()[index]),
    async pageOnceSettled(index) {
      // The loop ends only by the return inside. The status is read before the deadline is
      // checked, so even a late round reports a fresh one.
      for (const deadline = performance.now() + PATIENCE_MS; ; await sleep(INTERVAL_MS, undefined, { ref: false })) {
        const status = statusOf(windows.all()[index]);
        if (isSettled(status) || performance.now() > deadline) return status;
      }
    },
    async command(index, method, params) {
      const { state, windowId } = statusOf(windows.all()[index]);
      if (state === "crashed") throw new Error("The page has crashed.");
      // Missing and loading pages give undefined, whereas a crash is an error.
      if (state !== "ready" || windowId === undefined) return undefined;
      // The wrapping object tells a command without a result from one that was not sent.
      return { result: await find(windowId).page.send(method, params) };
    },
    async reload(windowId) {
      find(windowId).window.reload();
    },
    async closeAsUser(windowId) {
      const { window, page } = find(windowId);
      await new Promise<void>((resolve) => {
        const finish = () => {
          window.off("close", finish);
          window.off("closed", finish);
          resolve();
        };
        // Both listeners are in place before the command goes out, so neither event can be missed.
        // The first to come removes both.
        window.on("close", finish);
        window.on("closed", finish);
        page.post("Page.close");
      });
    },
  };
}

function statusOf(window: ChromiumWindow | undefined): PageStatus {
  if (!window) return { state: "missing" };
  const { contextId, documents } = window.bridge;
  // A missing context means a crash only once loading is over, so the next line asks about loading
  // first.
  const settled = contextId === undefined ? "crashed" : "ready";
  return { state: window.isLoadingMainFrame() ? "loading" : settled, windowId: window.id, documents };
}
