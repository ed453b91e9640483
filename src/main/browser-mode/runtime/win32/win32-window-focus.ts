import { setTimeout as delay } from "node:timers/promises";
import { once } from "es-toolkit";
import type { Logger } from "#shared/logging/Logger.ts";

/** Windows are handles, which fit a number. A `BOOL` is 0 or not. */
export type FocusBindings = Record<keyof typeof USER32 | "GetCurrentThreadId", (...args: unknown[]) => number>;

/** By name, the result's type and then the parameters'. */
const USER32 = {
  EnumWindows: ["int", "EnumWindowsProc *", "intptr_t"],
  GetWindowThreadProcessId: ["uint32_t", "intptr_t", "void *"],
  IsWindowVisible: ["int", "intptr_t"],
  GetParent: ["intptr_t", "intptr_t"],
  GetWindowLongW: ["int32_t", "intptr_t", "int"],
  GetClassNameW: ["int", "intptr_t", "void *", "int"],
  IsIconic: ["int", "intptr_t"],
  SendMessageW: ["intptr_t", "intptr_t", "uint32_t", "uintptr_t", "intptr_t"],
  GetForegroundWindow: ["intptr_t"],
  AttachThreadInput: ["int", "uint32_t", "uint32_t", "int"],
  keybd_event: ["void", "uint8_t", "uint8_t", "uint32_t", "uintptr_t"],
  SetForegroundWindow: ["int", "intptr_t"],
  BringWindowToTop: ["int", "intptr_t"],
  SetActiveWindow: ["intptr_t", "intptr_t"],
  SwitchToThisWindow: ["void", "intptr_t", "int"],
  SetWindowPos: ["int", "intptr_t", "intptr_t", "int", "int", "int", "int", "uint32_t"],
  ShowWindow: ["int", "intptr_t", "int"],
} as const;

const GWL_STYLE = -16;
const GWL_EXSTYLE = -20;
const WS_VISIBLE = 0x10000000;
const WS_EX_TOOLWINDOW = 0x80;
const WM_SYSCOMMAND = 0x0112;
const SC_MINIMIZE = 0xf020;
const SC_RESTORE = 0xf120;
const VK_MENU = 0x12;
const KEYEVENTF_KEYUP = 0x0002;
const SW_SHOW = 5;
const SWP_NOSIZE_NOMOVE_SHOWWINDOW = 0x0043;
const HWND_TOPMOST = -1;
const HWND_NOTOPMOST = -2;
const DIALOG_CLASS = "#32770";

export const loadFocusBindings = once(async (): Promise<FocusBindings> => {
  const { default: koffi } = await import("koffi");
  const [user32, kernel32] = [koffi.load("user32.dll"), koffi.load("kernel32.dll")];
  koffi.proto("int __stdcall EnumWindowsProc(intptr_t, intptr_t)");
  const functions = Object.entries(USER32).map(([name, [result, ...parameters]]) => [
    name,
    user32.func(`${result} __stdcall ${name}(${parameters.join(", ")})`),
  ]);
  return { ...Object.fromEntries(functions), GetCurrentThreadId: kernel32.func("uint32_t GetCurrentThreadId()") };
});

/** Windows gives the foreground only to a program that has the input, hence the joined threads and the Alt key. */
export async function focusWindowByPidWin32(pid: number, system: FocusBindings, log: Logger): Promise<void> {
  const window = findWindow(system, pid, (candidate) => isMainWindow(system, candidate));
  if (!window) return log.warn("[focus] win32 no visible window found for pid", { pid });
  await minimize(system, window);

  const foreground = system.GetForegroundWindow();
  const target = system.GetWindowThreadProcessId(window, null);
  const threads = [foreground && system.GetWindowThreadProcessId(foreground, null), system.GetCurrentThreadId()];
  const attached: number[] = [];
  try {
    for (const thread of threads) {
      if (thread && thread !== target && system.AttachThreadInput(thread, target, 1)) attached.push(thread);
    }
    system.keybd_event(VK_MENU, 0, 0, 0);
    await delay(20);
    system.SendMessageW(window, WM_SYSCOMMAND, SC_RESTORE, 0);
    system.SetForegroundWindow(window);
    system.BringWindowToTop(window);
    system.SetActiveWindow(window);
    system.SwitchToThisWindow(window, 1);
    placeAfter(system, window, HWND_TOPMOST);
    placeAfter(system, window, HWND_NOTOPMOST);
    log.info("[focus] win32 activation sequence completed", { pid });
  } finally {
    system.keybd_event(VK_MENU, 0, KEYEVENTF_KEYUP, 0);
    for (const thread of attached) system.AttachThreadInput(thread, target, 0);
  }
}

/** The process's first dialog stays on top afterwards. */
export function showAndRaiseDialogWindowByPidWin32(pid: number, system: FocusBindings): void {
  const name = Buffer.alloc(256 * 2);
  const isDialog = (window: number) =>
    name.toString("utf16le", 0, system.GetClassNameW(window, name, 256) * 2) === DIALOG_CLASS;
  const dialog = findWindow(system, pid, isDialog);
  if (!dialog) return;
  system.ShowWindow(dialog, SW_SHOW);
  placeAfter(system, dialog, HWND_TOPMOST);
  system.BringWindowToTop(dialog);
}

function findWindow(system: FocusBindings, pid: number, qualifies: (window: number) => boolean): number | undefined {
  const owner = new Uint32Array(1);
  let found: number | undefined;
  system.EnumWindows((window: number) => {
    if (qualifies(window) && system.GetWindowThreadProcessId(window, owner) && owner[0] === pid) found = window;
    return found ? 0 : 1;
  }, 0);
  return found;
}

function isMainWindow(system: FocusBindings, window: number): boolean {
  if (!system.IsWindowVisible(window) || system.GetParent(window)) return false;
  const isToolWindow = system.GetWindowLongW(window, GWL_EXSTYLE) & WS_EX_TOOLWINDOW;
  return Boolean(system.GetWindowLongW(window, GWL_STYLE) & WS_VISIBLE) && !isToolWindow;
}

/** A window that is restored comes to the front where one that is only activated may just flash. */
async function minimize(system: FocusBindings, window: number): Promise<void> {
  if (system.IsIconic(window)) return;
  system.SendMessageW(window, WM_SYSCOMMAND, SC_MINIMIZE, 0);
  for (let look = 0; look < 50 && !system.IsIconic(window); look++) await delay(10);
}

function placeAfter(system: FocusBindings, window: number, insertAfter: number): void {
  system.SetWindowPos(window, insertAfter, 0, 0, 0, 0, SWP_NOSIZE_NOMOVE_SHOWWINDOW);
}
