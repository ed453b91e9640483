import type { NotificationContent, Report } from "./bridgeWorldTerms.ts";

/** The desktop notifications that this page shows for the main process. */
export class PageNotifications {
  /** One that nothing refers to stays on screen, but tells of no click. */
  readonly #shown = new Map<number, Notification>();

  constructor(private readonly report: (what: Report) => void) {}

  show(id: number, { title, body, silent }: NotificationContent): void {
    const notification = new Notification(title, { body, silent });
    this.#shown.set(id, notification);
    const tell = (event: "click" | "close" | "failed") => () => {
      if (event !== "click") this.#shown.delete(id);
      this.report({ type: "notification", id, event });
    };
    notification.onclick = tell("click");
    // Unlike a native one, it would stay on screen after the click.
    notification.addEventListener("click", () => notification.close());
    notification.onclose = tell("close");
    notification.onerror = tell("failed");
  }

  close(id: number): void {
    this.#shown.get(id)?.close();
  }
}
