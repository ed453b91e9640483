import type { Control } from "../api/control.ts";

export type DesktopState = Required<Parameters<Control["set"]>[0]>;
export type DialogKind = Parameters<Control["answer"]>[0];
export type Recording = Awaited<ReturnType<Control["recorded"]>>[number];

export const FIRST_STATE: DesktopState = {
  online: true,
  locale: "en-US",
  tray: true,
  notifications: true,
  secureStorage: true,
  openError: "",
  loadError: "",
};

/** What a test and the desktop that it scripts tell each other. Synchronous, because `messageSync` is. */
export interface DesktopScript {
  state(): DesktopState;
  set(state: Partial<DesktopState>): void;
  queueAnswer(dialog: DialogKind, reply: unknown): void;
  takeAnswer(dialog: DialogKind): { reply: unknown } | undefined;
  record(recording: Recording): void;
  recorded(): Recording[];
}

/** The members of `Control` that need no running application. */
export function scriptControl(script: DesktopScript): Pick<Control, "set" | "answer" | "recorded"> {
  return {
    set: async (state) => script.set(state),
    answer: async (dialog, reply) => script.queueAnswer(dialog, reply),
    recorded: async () => script.recorded(),
  };
}

/** A key that is given as undefined goes back to its first value. */
export function changedState(state: DesktopState, changes: Partial<DesktopState>): DesktopState {
  const defined = Object.entries({ ...state, ...changes }).filter(([, value]) => value !== undefined);
  return { ...FIRST_STATE, ...Object.fromEntries(defined) };
}
