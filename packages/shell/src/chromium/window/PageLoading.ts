import { Emitter } from "../../Emitter.ts";
import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";

/** Follows the top frame from document to document, and tells its navigations from the user's wish to close. */
export class PageLoading extends Emitter<{
  "navigation-started": [{ inPage: boolean }];
  "finished-loading": [];
  "failed-loading": [error: string];
  "stopped-loading": [];
  /** The user has pressed the window's close button, and Chromium was told no. */
  "close-wanted": [];
}> {
  isLoading = true;
  /** Set once we close the page ourselves. */
  mayClose = false;
  #isLeaving = false;
  #hasFailed = false;

  constructor(public url: string) {
    super();
  }

  watch(page: DevToolsSession, topFrameId: string): void {
    page.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
      if (frameId === topFrameId && disposition === "currentTab") this.#isLeaving = true;
    });
    page.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      if (frameId !== topFrameId || /sameDocument/i.test(navigationType)) return;
      this.#isLeaving = true;
      this.#hasFailed = false;
      this.isLoading = true;
      this.emit("navigation-started", { inPage: false });
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== topFrameId) return;
      this.#isLeaving = false;
      this.url = url;
      this.emit("navigation-started", { inPage: true });
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== topFrameId) return;
      this.#isLeaving = false;
      this.url = frame.url + (frame.urlFragment ?? "");
    });
    page.on("Page.loadEventFired", () => {
      if (!this.#isLeaving) this.isLoading = false;
      if (!this.#hasFailed) this.emit("finished-loading");
    });
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === topFrameId) this.stop();
    });
    page.on("Page.javascriptDialogOpening", ({ type, frameId = topFrameId }) => {
      // An unanswered dialog would stop the page. `confirm` and `prompt` get a no: nobody has agreed to anything.
      const isClose = type === "beforeunload" && frameId === topFrameId && !this.#isLeaving && !this.mayClose;
      page.post("Page.handleJavaScriptDialog", { accept: type === "beforeunload" && !isClose });
      if (isClose) this.emit("close-wanted");
    });
  }

  fail(error: string): void {
    this.#hasFailed = true;
    this.emit("failed-loading", error);
  }

  stop(): void {
    this.#isLeaving = false;
    this.isLoading = false;
    this.emit("stopped-loading");
  }
}
