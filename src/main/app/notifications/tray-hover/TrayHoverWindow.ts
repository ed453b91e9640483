import type { AppWindow, Rect, Sender, Shell } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import { TrayHoverChannels, type TrayHoverUpdate } from "#shared/trayHover.ts";

export interface TrayHoverWindowParts {
  shell: Shell;
  bridge: string;
  log: Logger;
  onOpen(index: unknown, revision: unknown): void;
  /** The user pressed Escape, or the window is gone. */
  onDismissed(): void;
}

/** The hover list's window. Until its page is ready, it only remembers what to show. */
export class TrayHoverWindow {
  private readonly window: AppWindow;
  private content: TrayHoverUpdate | undefined;
  private isReady = false;
  private isWanted = false;

  constructor(private readonly parts: TrayHoverWindowParts) {
    const { shell, bridge, log } = parts;
    this.window = shell.windows.create({
      page: "trayHover.html",
      bridge,
      width: 1,
      height: 1,
      show: false,
      panel: true,
    });
    this.hear(TrayHoverChannels.ready, () => {
      this.isReady = true;
      if (this.content) this.send(this.content);
      if (this.isWanted) this.show();
    });
    this.hear(TrayHoverChannels.open, parts.onOpen);
    this.hear(TrayHoverChannels.close, parts.onDismissed);
    this.window.on("closed", parts.onDismissed);
    this.window.on("failed-loading", (error) => {
      log.warn("[tray] failed to load summaries", error);
      this.destroy();
    });
  }

  isDestroyed(): boolean {
    return this.window.isDestroyed();
  }

  setBounds(bounds: Rect): void {
    this.window.setBounds(bounds);
  }

  send(content: TrayHoverUpdate): void {
    this.content = content;
    if (this.isReady && !this.isDestroyed()) this.window.send(TrayHoverChannels.update, content);
  }

  show(): void {
    this.isWanted = true;
    if (this.isReady) this.window.showInactive();
  }

  hide(): void {
    this.isWanted = false;
    if (!this.isDestroyed()) this.window.hide();
  }

  destroy(): void {
    this.window.destroy();
  }

  /** The registry serves the application's page; these channels serve this window's main frame and nobody else. */
  private hear(channel: string, listener: (first: unknown, second: unknown) => void): void {
    const { channels } = this.parts.shell;
    const guarded = ({ window, isMainFrame }: Sender, first: unknown, second: unknown) => {
      if (window === this.window && isMainFrame) listener(first, second);
    };
    channels.on(channel, guarded);
    this.window.on("closed", () => channels.off(channel, guarded));
  }
}
