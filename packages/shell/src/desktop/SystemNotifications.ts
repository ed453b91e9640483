import type { NotificationEvents, Notifications } from "../api/desktop.ts";
import { hasDisplay, localeOf } from "../app/environment.ts";
import { Emitter } from "../Emitter.ts";
import { notifyOverBus } from "./notifyOverBus.ts";
import type { Programs } from "./Programs.ts";
import { oneLine } from "./yadText.ts";

type Content = Parameters<Notifications["show"]>[0];

const POPUP_SECONDS = 12;
/** In the upper right corner, below the headers: at the lower edge people write and answer. */
const POPUP = { width: 400, height: 150, gap: 16, fromTop: 96, inColumn: 3 };

/** Notifications under the application's own name and icon. Those of Chromium would name the address of our pages. */
export class SystemNotifications implements Notifications {
  /** Their places, from the top, then from the right. */
  readonly #popups = new Set<number>();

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
    const { title, body, silent = false } = content;
    const { appName, icon } = this;
    const { env } = this.programs;
    const action = localeOf(env).startsWith("zh") ? "打开" : "Open";
    const words = { appName, icon, title, body: withoutMarkup(body), action, silent };
    const takeBack = await notifyOverBus(env, words, (event) => notification.emit(event));
    if (takeBack) notification.closeBy(takeBack);
    else this.#popUp(notification, content);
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
