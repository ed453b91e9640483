import { ListenerSet } from "#shared/ListenerSet.ts";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { acquirePageSession } from "../targets/sessions.ts";

export interface PageDialog {
  /** "alert", "confirm", "prompt" or "beforeunload". */
  type: string;
  message: string;
}

export interface DialogWatch {
  /** While it is open the page answers no command. */
  open: PageDialog | undefined;
  readonly openings: ListenerSet<[PageDialog]>;
  /** As with "Cancel". */
  dismiss(): Promise<void>;
}

/** The browser tells of a dialog only the sessions that were there before it, so a watch lasts as long as its page. */
export class PageDialogs {
  private readonly byPage = new Map<string, Promise<DialogWatch>>();

  constructor(private readonly connection: CdpConnection) {}

  watch(pageId: string): Promise<DialogWatch> {
    const watch = this.byPage.get(pageId) ?? this.startWatch(pageId);
    this.byPage.set(pageId, watch);
    return watch;
  }

  private async startWatch(pageId: string): Promise<DialogWatch> {
    const { connection } = this;
    const sessionId = await acquirePageSession(connection, pageId).catch((error) => {
      this.byPage.delete(pageId);
      throw error;
    });
    const watch: DialogWatch = {
      open: undefined,
      openings: new ListenerSet(),
      async dismiss() {
        // It fails when the person was quicker.
        await connection.send("Page.handleJavaScriptDialog", { accept: false }, sessionId).catch(() => {});
        watch.open = undefined;
      },
    };
    const removals = [
      connection.onEvent("Page.javascriptDialogOpening", ({ type, message }, source) => {
        if (source.sessionId !== sessionId) return;
        watch.open = { type: String(type), message: String(message ?? "") };
        watch.openings.emit(watch.open);
      }),
      connection.onEvent("Page.javascriptDialogClosed", (_params, source) => {
        if (source.sessionId === sessionId) watch.open = undefined;
      }),
      connection.onEvent("Target.detachedFromTarget", (detached) => {
        if (detached.sessionId !== sessionId) return;
        this.byPage.delete(pageId);
        for (const remove of removals) remove();
      }),
    ];
    // In force at once, though a page that has crashed or waits for its document never answers.
    connection.send("Page.enable", {}, sessionId).catch(() => {});
    return watch;
  }
}
