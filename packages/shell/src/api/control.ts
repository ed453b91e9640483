import type { Sender } from "./channels.ts";

export interface Control {
  set(state: {
    online?: boolean;
    locale?: string;
    tray?: boolean;
    notifications?: boolean;
    secureStorage?: boolean;
    openError?: string;
    loadError?: string;
  }): Promise<void>;
  emit(
    event:
      | "second-instance"
      | "open-url"
      | "activate"
      | "suspend"
      | "resume"
      | "session-end"
      | "update-downloaded"
      | "before-quit-for-update",
    ...args: unknown[]
  ): Promise<void>;
  /** Queued for the next such dialog. */
  answer(dialog: "message" | "open" | "save", reply: unknown): Promise<void>;
  recorded(): Promise<{ kind: "dialog" | "notification" | "opened" | "badge" | "relaunch"; data: any }[]>;
  tray(): Promise<{ toolTip: string; menu: string[] } | null>;
  clickTray(label?: string): Promise<void>;
  notification(index: number, event: "click" | "close" | "failed"): Promise<void>;
  exitHelper(serviceName: string, code: number): Promise<void>;
  /** The next message on it vanishes, with its port. */
  loseNext(channel: string): Promise<void>;
  page(index?: number): TestPage;
}

export interface TestPage {
  /** Call('desktopAPI.dialog.pickFile'). */
  call(member: string, ...args: unknown[]): Promise<any>;
  /** Subscribes on first use, then all payloads so far. */
  heard(member: string): Promise<any[]>;
  /** Close as the user does. */
  close(): Promise<void>;
  crash(): Promise<void>;
  hang(ms: number): Promise<void>;
  reload(): Promise<void>;
  /** Past the bridge, in-memory only. */
  raw(channel: string, args: unknown[], from?: Partial<Sender>): Promise<any>;
  /** From here on real windows only. */
  evaluate<T>(fn: (...args: any[]) => T, ...args: unknown[]): Promise<T>;
  waitFor(selector: string): Promise<void>;
  click(selector: string): Promise<void>;
  type(text: string): Promise<void>;
  press(key: string): Promise<void>;
  drop(selector: string, paths: string[]): Promise<void>;
  screenshot(file: string): Promise<void>;
}
