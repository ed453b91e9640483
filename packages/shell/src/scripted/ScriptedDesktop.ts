/*
 * Plays the parts of a desktop for tests. Tray, notifications, opener and keyring consult the
 * script's state when they are used, so a test can change it while the application runs. Shown
 * notifications and opened items are recorded in the script. Trays and notifications are also kept
 * in lists here, through which a test can reach them and emit events as a user would.
 */
import type { Desktop, NotificationEvents, Notifications, Power, PowerEvents, SecureStorage } from "../api/desktop.ts";
import type { Dialogs } from "../api/dialogs.ts";
import type { Trays } from "../api/trays.ts";
import { KeyedStorage, type Keyring } from "../desktop/KeyedStorage.ts";
import { requireWebAddress } from "../desktop/requireWebAddress.ts";
import { Emitter } from "../Emitter.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import type { DesktopScript } from "./DesktopScript.ts";
import { ScriptedTray } from "./ScriptedTray.ts";
import { scriptedDialogs } from "./scriptedDialogs.ts";

/** The desktop of a test: it shows nothing, answers from the script and records. Both shells use it. */
export class ScriptedDesktop {
  readonly dialogs: Dialogs;
  readonly secureStorage: SecureStorage;
  readonly power = new ScriptedPower();
  /**
   * In the order of showing, so a test can name one by its index. Unsupported notifications take
   * no place in it.
   */
  readonly shownNotifications: ScriptedNotification[] = [];
  readonly #trays: ScriptedTray[] = [];

  readonly trays: Trays = {
    create: async () => {
      // Read at each creation: switching the tray off later leaves existing icons alone.
      if (!this.script.state().tray) return null;
      const tray = new ScriptedTray();
      this.#trays.push(tray);
      return tray;
    },
  };

  readonly notifications: Notifications = {
    isSupported: () => this.script.state().notifications,
    show: (options) => {
      const notification = new ScriptedNotification();
      if (this.notifications.isSupported()) {
        this.shownNotifications.push(notification);
        this.script.record({ kind: "notification", data: options });
      } else {
        // Emitted a microtask later, because the caller can add its "failed" listener only after
        // `show` has returned.
        void Promise.resolve().then(() => notification.emit("failed", "Notifications are not supported here."));
      }
      return notification;
    },
  };

  readonly opener: Omit<Desktop, "copyImage"> = {
    openExternal: async (url) => {
      // Comes before `#open`, so an address that this check throws on is not recorded.
      requireWebAddress(url);
      const failure = this.#open({ url });
      // Here the error text becomes a rejection, whereas `openPath` resolves to the text and
      // `showItemInFolder` drops it.
      if (failure) throw Object.assign(new Error(failure), { code: "OPEN_FAILED" });
    },
    openPath: async (path) => this.#open({ path }),
    showItemInFolder: (path) => void this.#open({ shownInFolder: path }),
  };

  constructor(
    readonly script: DesktopScript,
    keyring: Keyring,
  ) {
    this.dialogs = scriptedDialogs(script);
    this.secureStorage = new KeyedStorage(async () => {
      // Checked when the storage asks for its key, not when the desktop is built.
      if (script.state().secureStorage) return keyring();
      throw new ShellUnavailableError("keyring", "The test has switched the keyring off.");
    });
  }

  /** The icon that is in the tray now. */
  tray(): ScriptedTray | undefined {
    return this.#trays.findLast((tray) => !tray.isDestroyed());
  }

  /** Gives "" or the scripted error text. Only what did open is recorded. */
  #open(data: object): string {
    const { openError } = this.script.state();
    if (!openError) this.script.record({ kind: "opened", data });
    return openError;
  }
}

class ScriptedNotification extends Emitter<NotificationEvents> {
  #isClosed = false;

  close(): void {
    // Closing twice emits "close" once, and only after the first call has returned.
    if (this.#isClosed) return;
    this.#isClosed = true;
    void Promise.resolve().then(() => this.emit("close"));
  }
}

class ScriptedPower extends Emitter<PowerEvents> implements Power {
  readonly #blockers = new Set<number>();
  #lastId = 0;

  startBlocker(): number {
    // Ids start at 1 and are not used again: start, stop and start give 1 and then 2.
    this.#blockers.add(++this.#lastId);
    return this.#lastId;
  }

  isBlocking(id: number): boolean {
    return this.#blockers.has(id);
  }

  stopBlocker(id: number): void {
    this.#blockers.delete(id);
  }
}
