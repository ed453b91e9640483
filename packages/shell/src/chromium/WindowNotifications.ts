/*
 * Shows a notification through the bridge of a live page and turns that page's reports into events
 * on the object returned to the caller. One bridge carries the reports of several notifications,
 * so each listens for its own id until it closes, fails or its page disconnects.
 */
import type { NotificationEvents, Notifications } from "../api/desktop.ts";
import { Emitter } from "../Emitter.ts";
import type { NotificationContent, Report } from "./bridge/bridgeWorldTerms.ts";
import type { PageBridge } from "./bridge/PageBridge.ts";

/** Desktop notifications, shown by whichever page is alive. */
export class WindowNotifications implements Notifications {
  #lastId = 0;

  constructor(
    private readonly hasDisplay: boolean,
    private readonly liveBridge: () => PageBridge | undefined,
  ) {}

  /** Without a screen Chromium only claims to show them. */
  isSupported(): boolean {
    return this.hasDisplay;
  }

  show(content: NotificationContent): ReturnType<Notifications["show"]> {
    const events = new Emitter<NotificationEvents>();
    const bridge = this.hasDisplay ? this.liveBridge() : undefined;
    if (!bridge) {
      const reason = this.hasDisplay ? "no window is open" : "there is no display";
      // Put off until the caller has had the chance to add its listeners to the returned object.
      setImmediate(() => events.emit("failed", `The notification can't be shown: ${reason}.`));
      return Object.assign(events, { close() {} });
    }
    const id = ++this.#lastId;
    const hear = (report: Report) => {
      if (report.type !== "notification" || report.id !== id) return;
      if (report.event === "click") events.emit("click");
      else end(report.event);
    };
    // Its page is gone, and no click would reach us any more.
    const onDisconnected = () => end("close");
    // Removes both listeners, so a disconnect after a close emits no second "close". A click
    // doesn't come here, and the notification goes on listening.
    const end = (event: "close" | "failed") => {
      bridge.off("report", hear);
      bridge.off("disconnected", onDisconnected);
      if (event === "close") events.emit("close");
      else events.emit("failed", "The desktop refused the notification.");
    };
    bridge.on("report", hear);
    bridge.on("disconnected", onDisconnected);
    void bridge.call("showNotification", id, content);
    // This only asks the page; the "close" event follows from a report or a disconnect.
    return Object.assign(events, { close: () => void bridge.call("closeNotification", id) });
  }
}
