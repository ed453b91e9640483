import { setTimeout as pause } from "node:timers/promises";
import { z } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { fieldsOf, readRecord, readRecords } from "../../connection/cdpFields.ts";
import { acquirePageSession } from "../../targets/sessions.ts";
import { isPrintPreview, listTargets, PageTarget } from "../../targets/targetInfo.ts";

export interface PageDialog {
  /** "alert", "confirm", "prompt" or "beforeunload"; "print" for the print preview, "file" for the choice of a file. */
  type: string;
  message: string;
  /** The agent has heard of it. */
  isTold?: boolean;
}

export interface DialogWatch {
  /** Lasts as long as the page. */
  readonly sessionId: string;
  /** While it is open the page answers no command, or takes no click. */
  open: PageDialog | undefined;
  readonly openings: ListenerSet<[PageDialog]>;
  /** As with "Cancel". Only the person closes the print preview. */
  dismiss(): Promise<void>;
  /** Meanwhile a page that wants a file opens no dialog in front of the person. It is only told. */
  refuseFiles<Result>(work: () => Promise<Result>): Promise<Result>;
}

const RelatedPage = PageTarget.extend({ canAccessOpener: z.boolean().optional() });

/** A page may be slow to print what it was asked for. */
const PRINT_DELAY_MS = 3000;
const FILE_DIALOG_DELAY_MS = 150;

/** The browser tells of a dialog only the sessions that were there before it, so a watch lasts as long as its page. */
export class PageDialogs {
  private readonly byPage = new Map<string, Promise<DialogWatch>>();
  private latest: { watch: DialogWatch; askedAt: number } | undefined;

  constructor(private readonly connection: CdpConnection) {
    const previews = new Map<string, DialogWatch | undefined>();
    connection.onEvent("Target.targetInfoChanged", ({ targetInfo }) => {
      const page = readRecord(PageTarget, targetInfo);
      if (!page || !isPrintPreview(page) || previews.has(page.targetId)) return;
      previews.set(page.targetId, this.reportPrintPreview());
    });
    connection.onEvent("Target.targetDestroyed", ({ targetId }) => {
      const watch = previews.get(String(targetId));
      if (watch?.open?.type === "print") watch.open = undefined;
      previews.delete(String(targetId));
    });
  }

  async watch(pageId: string): Promise<DialogWatch> {
    const watch = await this.watchOnce(pageId);
    this.latest = { watch, askedAt: performance.now() };
    return watch;
  }

  /**
   * What holds up this page though it is open in another: pages that can reach each other wait together. The browser
   * doesn't say whose the print preview is.
   */
  async openBeside(pageId: string): Promise<{ title: string; dialog: PageDialog } | undefined> {
    const pages = readRecords(RelatedPage, await listTargets(this.connection));
    const own = pages.find(({ targetId }) => targetId === pageId);
    const preview = pages.some(isPrintPreview) ? { type: "print", message: "" } : undefined;
    for (const page of pages) {
      const isOpened = page.canAccessOpener && page.openerId === pageId;
      if (!isOpened && !(own?.canAccessOpener && own.openerId === page.targetId)) continue;
      const dialog = (await this.byPage.get(page.targetId))?.open ?? preview;
      if (dialog) return { title: page.title, dialog };
    }
    return undefined;
  }

  private watchOnce(pageId: string): Promise<DialogWatch> {
    const starting = this.byPage.get(pageId) ?? this.startWatch(pageId);
    this.byPage.set(pageId, starting);
    return starting;
  }

  /** The browser doesn't say whose it is. The person can have opened it, but not while or just after a page is worked. */
  private reportPrintPreview(): DialogWatch | undefined {
    const { watch, askedAt = 0 } = this.latest ?? {};
    if (!watch || (watch.openings.size === 0 && performance.now() - askedAt > PRINT_DELAY_MS)) return undefined;
    watch.open = { type: "print", message: "" };
    watch.openings.emit(watch.open);
    return watch;
  }

  private async startWatch(pageId: string): Promise<DialogWatch> {
    const { connection } = this;
    const sessionId = await acquirePageSession(connection, pageId).catch((error) => {
      this.byPage.delete(pageId);
      throw error;
    });
    const interceptFiles = (enabled: boolean) =>
      connection.send("Page.setInterceptFileChooserDialog", { enabled, cancel: true }, sessionId).catch(() => {});
    const watch: DialogWatch = {
      sessionId,
      open: undefined,
      openings: new ListenerSet(),
      async dismiss() {
        if (watch.open?.type === "print") return;
        // The page may open the next one before we hear that this is closed.
        watch.open = undefined;
        // It fails when the person was quicker.
        await connection.send("Page.handleJavaScriptDialog", { accept: false }, sessionId).catch(() => {});
      },
      async refuseFiles(work) {
        await interceptFiles(true);
        try {
          const result = await work();
          // The page asks for its dialog a moment after it has taken the click.
          await pause(FILE_DIALOG_DELAY_MS);
          return result;
        } finally {
          void interceptFiles(false);
        }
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
      connection.onEvent("Page.fileChooserOpened", (_params, source) => {
        if (source.sessionId === sessionId) watch.openings.emit({ type: "file", message: "" });
      }),
      connection.onEvent("Target.targetCreated", ({ targetInfo }) => {
        const { openerId, targetId } = fieldsOf(targetInfo);
        if (openerId === pageId) this.watchOnce(String(targetId)).catch(() => {});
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
