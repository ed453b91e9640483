import type { ChildProcess } from "node:child_process";
import { createInterface } from "node:readline";
import type { NotificationEvents, Notifications } from "../api/desktop.ts";
import { hasDisplay, hasSessionBus } from "../app/environment.ts";
import { Emitter } from "../Emitter.ts";
import { notifyOverBus } from "./notifyOverBus.ts";
import type { Programs } from "./Programs.ts";
import { oneLine } from "./yadText.ts";

type Content = Parameters<Notifications["show"]>[0];

const SERVICE = "org.freedesktop.Notifications";
const SERVICE_OBJECT = ["--session", `--dest=${SERVICE}`, "--object-path=/org/freedesktop/Notifications"];
const CALL_TIMEOUT_MS = 5_000;
/** What the monitor writes of a notification's end and of a click on it. */
const SIGNAL = /\.(NotificationClosed|ActionInvoked) \(uint32 (\d+)/;

const POPUP_SECONDS = 12;
/** In the upper right corner, below the headers: at the lower edge people write and answer. */
const POPUP = { width: 400, height: 150, gap: 16, fromTop: 96, inColumn: 3 };

/** Notifications under the application's own name and icon. Those of Chromium would name the address of our pages. */
export class SystemNotifications implements Notifications {
  /** By the service's number. */
  readonly #shown = new Map<string, SystemNotification>();
  /** Their places, from the top, then from the right. */
  readonly #popups = new Set<number>();
  #monitor: ChildProcess | undefined;

  constructor(
    private readonly programs: Programs,
    private readonly appName: string,
    private readonly icon: string,
  ) {}

  isSupported(): boolean {
    return hasDisplay(this.programs.env);
  }

  show(content: Content): SystemNotification {
    const notification = new SystemNotification();
    this.#show(notification, content).catch((error) => notification.emit("failed", String(error)));
    return notification;
  }

  async #show(notification: SystemNotification, content: Content): Promise<void> {
    if (!this.isSupported()) throw new Error("The notification can't be shown: there is no display.");
    const id = await this.#handToService(content);
    if (id) this.#follow(id, notification);
    else this.#popUp(notification, content);
  }

  /** Gives nothing where no service shows notifications. */
  async #handToService({ title, body, silent = false }: Content): Promise<string | undefined> {
    if (!hasSessionBus(this.programs.env) || !this.programs.has("gdbus")) return undefined;
    this.#monitor ??= this.#startMonitor();
    const { appName, icon } = this;
    const id = await notifyOverBus(this.programs.env, { appName, icon, title, body: withoutMarkup(body), silent });
    if (!id) this.#stopUnusedMonitor();
    return id?.toString();
  }

  #follow(id: string, notification: SystemNotification): void {
    this.#shown.set(id, notification);
    notification.closeBy(() => void this.#call("CloseNotification", id).catch(() => {}));
  }

  #startMonitor(): ChildProcess {
    const monitor = this.programs.start("gdbus", ["monitor", ...SERVICE_OBJECT]);
    monitor.stderr.resume();
    createInterface({ input: monitor.stdout }).on("line", (line) => {
      const [, signal, id = ""] = SIGNAL.exec(line) ?? [];
      const notification = this.#shown.get(id);
      if (signal === "ActionInvoked") notification?.emit("click");
      if (signal !== "NotificationClosed") return;
      this.#shown.delete(id);
      notification?.emit("close");
      this.#stopUnusedMonitor();
    });
    monitor
      .on("error", () => {})
      .on("exit", () => {
        if (this.#monitor !== monitor) return;
        this.#monitor = undefined;
        for (const notification of this.#shown.values()) notification.emit("close");
        this.#shown.clear();
      });
    return monitor;
  }

  #stopUnusedMonitor(): void {
    if (this.#shown.size === 0) this.#monitor?.kill();
  }

  #call(method: string, ...args: string[]) {
    // What begins with a hyphen would be an option.
    const call = ["call", ...SERVICE_OBJECT, `--method=${SERVICE}.${method}`, "--", ...args];
    return this.programs.run("gdbus", call, { timeoutMs: CALL_TIMEOUT_MS });
  }

  /** A small window in the corner, in the highest place that is free. A long text scrolls in it. */
  #popUp(notification: SystemNotification, { title, body }: Content): void {
    const { width, height, gap, fromTop, inColumn } = POPUP;
    let place = 0;
    while (this.#popups.has(place)) place++;
    const fromRight = gap + Math.floor(place / inColumn) * (width + gap);
    const popup = this.programs.start("yad", [
      `--title=${this.appName}`,
      `--geometry=${width}x${height}-${fromRight}+${fromTop + (place % inColumn) * (height + gap)}`,
      ...["--undecorated", "--on-top", "--sticky", "--skip-taskbar", "--no-focus", "--borders=12"],
      ...(this.icon ? [`--image=${this.icon}`, `--window-icon=${this.icon}`] : []),
      ...["--text-info", "--wrap", "--margins=4", "--fontname=Sans 10"],
      `--timeout=${POPUP_SECONDS}`,
      "--button=gtk-close:1",
      "--button=gtk-open:0",
    ]);
    // Its command line could be read by everybody.
    popup.stdin.end(`${this.appName} · ${oneLine(title)}\n${body}`);
    popup.stdout.resume();
    popup.stderr.resume();
    this.#popups.add(place);
    notification.closeBy(() => popup.kill());
    popup
      .on("error", () => {})
      .on("close", (status) => {
        this.#popups.delete(place);
        if (status === 0) notification.emit("click");
        notification.emit("close");
      });
  }
}

class SystemNotification extends Emitter<NotificationEvents> {
  #close: (() => void) | undefined;
  #isClosed = false;

  closeBy(close: () => void): void {
    this.#close = close;
    if (this.#isClosed) close();
  }

  /** It may still be on its way to the screen. */
  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#close?.();
  }
}

/** Services read a body as markup, a title as it is. */
function withoutMarkup(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}
