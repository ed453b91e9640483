import type { AppWindow } from "./windows.ts";

export interface Dialogs {
  message(box: MessageBox): Promise<{ button: number; checked: boolean }>;
  /** Blocks the whole process, so it is only for the fatal error box. */
  messageSync(box: MessageBox): number;
  /** Gives no paths when the user cancels. */
  open(
    parent: AppWindow | null,
    options: { pick: "file" | "files" | "folder"; title?: string; filters?: Filter[] },
  ): Promise<string[]>;
  /** Gives null when the user cancels. */
  save(
    parent: AppWindow | null,
    options: { title?: string; defaultPath: string; filters?: Filter[] },
  ): Promise<string | null>;
}

export interface MessageBox {
  type: "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The index of the button that Enter presses. */
  defaultId?: number;
  /** The index that is answered when the box is closed. */
  cancelId?: number;
  /** The label of a check box below the text. */
  checkbox?: string;
}

export interface Filter {
  name: string;
  /** Without the dot; "*" stands for any file. */
  extensions: string[];
}
