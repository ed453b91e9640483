/*
 * Creates the windows and remembers which one last took the focus. Closed windows stay in the list
 * and are filtered out on reading, so creation order is kept and lookups see living windows only.
 */
import { basename } from "node:path";
import type { BridgeScript } from "../../api/bridge.ts";
import type { Platform } from "../../api/platform.ts";
import type { WindowOptions, Windows } from "../../api/windows.ts";
import type { AppEmitter } from "../../app/BaseApp.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import type { DesktopScript } from "../../scripted/DesktopScript.ts";
import { MemoryWindow } from "./MemoryWindow.ts";

interface MemoryWindowsParts {
  app: AppEmitter;
  platform: Platform;
  channels: ChannelTable;
  script: DesktopScript;
  bridges: Record<string, BridgeScript>;
}

export class MemoryWindows implements Windows {
  readonly #created: MemoryWindow[] = [];
  #lastFocused: MemoryWindow | undefined;

  constructor(private readonly parts: MemoryWindowsParts) {}

  create(options: WindowOptions): MemoryWindow {
    const { app, platform, channels, script, bridges } = this.parts;
    // Ids start at 1 and are not reused, since the list keeps destroyed windows too.
    const window: MemoryWindow = new MemoryWindow(this.#created.length + 1, options, {
      platform,
      channels,
      bridge: bridges[options.bridge] ?? bridges[basename(options.bridge)],
      // Looked up at each load, not copied now, so that a reload sees the script's newest state.
      loadError: () => script.state().loadError,
      onFocus: () => {
        this.#lastFocused = window;
      },
    });
    this.#created.push(window);
    // Must wait until the constructor has returned, because `onFocus` reads `window`.
    if (window.isVisible()) window.focus();
    app.emit("window-created", window);
    return window;
  }

  all(): MemoryWindow[] {
    return this.#created.filter((window) => !window.isDestroyed());
  }

  focused(): MemoryWindow | null {
    const window = this.#lastFocused;
    return window?.isVisible() && !window.isMinimized() ? window : null;
  }

  lastUsed(): MemoryWindow | undefined {
    // When the last focused window is gone, or none had the focus, the youngest living one is
    // taken.
    return this.all().find((window) => window === this.#lastFocused) ?? this.all().at(-1);
  }
}
