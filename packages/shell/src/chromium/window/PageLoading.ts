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
  /** Where the top frame is about to go. */
  #destination: "own-page" | "elsewhere" | undefined;
  /** Until the text that stands in for the page has loaded. A busy browser tells of the failure before the navigation. */
  #hasFailed = false;
  readonly #ownDocument: string;

  constructor(public url: string) {
    super();
    this.#ownDocument = documentOf(url);
  }

  watch(page: DevToolsSession, topFrameId: string): void {
    page.on("Page.frameRequestedNavigation", ({ frameId, disposition, url }) => {
      if (frameId === topFrameId && disposition === "currentTab") this.#destination = this.#destinationOf(url);
    });
    page.on("Page.frameStartedNavigating", ({ frameId, navigationType, url }) => {
      if (frameId !== topFrameId || /sameDocument/i.test(navigationType)) return;
      this.#destination = this.#destinationOf(url);
      if (this.#destination === "elsewhere") return;
      this.isLoading = true;
      this.emit("navigation-started", { inPage: false });
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== topFrameId) return;
      this.#destination = undefined;
      this.url = url;
      this.emit("navigation-started", { inPage: true });
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== topFrameId) return;
      this.#destination = undefined;
      this.url = frame.url + (frame.urlFragment ?? "");
    });
    page.on("Page.loadEventFired", () => {
      if (this.#destination !== "own-page") this.isLoading = false;
      if (!this.#hasFailed) this.emit("finished-loading");
      this.#hasFailed = false;
    });
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === topFrameId) this.stop();
    });
    page.on("Page.javascriptDialogOpening", ({ type, frameId = topFrameId }) => {
      const answer = (accept: boolean) => page.post("Page.handleJavaScriptDialog", { accept });
      // An unanswered dialog would stop the page. `confirm` and `prompt` get a no: nobody has agreed to anything.
      if (type !== "beforeunload") answer(false);
      else if (frameId !== topFrameId || this.mayClose || this.#destination === "own-page") answer(true);
      else {
        const isClose = this.#destination === undefined;
        this.#destination = undefined;
        answer(false);
        if (isClose) this.emit("close-wanted");
      }
    });
  }

  fail(error: string): void {
    this.#hasFailed = true;
    this.emit("failed-loading", error);
  }

  stop(): void {
    this.#destination = undefined;
    this.isLoading = false;
    this.emit("stopped-loading");
  }

  /** The request guard never sees "about:" and "blob:" addresses, and would serve a relative link's other file. */
  #destinationOf(url: string): "own-page" | "elsewhere" {
    return documentOf(url) === this.#ownDocument ? "own-page" : "elsewhere";
  }
}

function documentOf(url: string): string {
  return url.replace(/[?#].*/s, "");
}
