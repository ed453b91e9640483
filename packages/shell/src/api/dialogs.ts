import type { AppWindow } from "./windows.ts";

export interface Dialogs {
  message(box: MessageBox): Promise<{ button: number; checked: boolean }>;
  /** Only for the fatal error box. */
  messageSync(box: MessageBox): number;
  /** [] = cancelled. */
  open(
    parent: AppWindow | null,
    o: { pick: "file" | "files" | "folder"; title?: string; filters?: Filter[] },
  ): Promise<string[]>;
  save(
    parent: AppWindow | null,
    o: { title?: string; defaultPath: string; filters?: Filter[] },
  ): Promise<string | null>;
}

export interface MessageBox {
  type: "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  cancelId?: number;
  checkbox?: string;
}

export interface Filter {
  name: string;
  extensions: string[];
}
